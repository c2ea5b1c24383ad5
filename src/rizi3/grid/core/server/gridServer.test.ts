import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { ChangesAnswer, SnapshotAnswer, TableAnswer } from '../model/answer.ts'
import { CODE, GRID_API, type GridOperation } from '../model/contract.ts'
import { normalizeOp } from '../model/realtimeOp.ts'
import { compareRows } from '../model/sortKeys.ts'
import { createGridServer, type GridServerOptions } from './gridServer.ts'
import type { Actor } from './operation.ts'
import { type GridEvent, type LogEntry, replay } from './serverState.ts'

const ada: Actor = { userId: 'ada', rightTo: () => 'edit' }

/** A server with one table, and short ways to use it. */
function serve(manners: GridServerOptions['manners'] = {}) {
  const log: LogEntry[] = []
  const events: GridEvent[] = []
  let time = 0
  let ids = 0
  const server = createGridServer({
    manners,
    now: () => ++time,
    newId: prefix => `${prefix}_new${++ids}`,
    append: entry => log.push(structuredClone(entry)),
    onEvent: event => events.push(event),
  })
  function ask<Data>(name: GridOperation, body: object, actor = ada) {
    const answer = server.request({ url: GRID_API[name], body: { tableId: 'table-1', ...body } }, actor)
    return answer as typeof answer & { data: Data }
  }
  const { fields, views } = ask<TableAnswer>('table/get', {}).data
  const rows = () => ask<SnapshotAnswer>('sync/snapshot', {}).data.rows
  const add = (rowId: string, text?: string) =>
    ask<{ rowId: string; rev: number; sortKey: string }>('row/create', {
      rowId,
      data: text === undefined ? {} : { [name]: text },
      opId: `create ${rowId}`,
    }).data
  const name = fields[0].fieldId
  const set = (rowId: string, value: unknown, opId: string, fieldId = name) =>
    ask('row/update-cells', { changes: [{ rowId, values: { [fieldId]: value } }], opId })
  return { server, log, events, ask, rows, add, set, name, view: views[0].viewId }
}

test('every change of a row is one event with the revision and place that the answer names', () => {
  const { add, set, ask, events, name, rows } = serve()
  const created = add('row-a', 'A')
  expect(created).toMatchObject({ rowId: 'row-a', rev: 1 })
  expect(set('row-a', 'A2', 'op-1').data).toEqual([{ rowId: 'row-a', rev: 2 }])
  expect(set('row-a', 'A2', 'op-2').data).toEqual([{ rowId: 'row-a', rev: 3 }])
  expect(set('row-a', 'x', 'op-3', 'nofield').data).toEqual([])
  expect(ask('row/delete', { rowIds: ['row-a', 'row-a', 'row-b'] }).data).toEqual([
    { rowId: 'row-a', rev: 4 },
  ])
  expect(set('row-a', 'late', 'op-4').data).toEqual([])
  expect(add('row-a').rev).toBe(1)
  expect(events.map(({ type, rev, changes }) => [type, rev, changes])).toEqual([
    ['ROW_CREATE', 1, { [name]: 'A' }],
    ['ROW_UPDATE', 2, { [name]: 'A2' }],
    ['ROW_UPDATE', 3, { [name]: 'A2' }],
    ['ROW_DELETE', 4, undefined],
  ])
  expect(events[0]).toMatchObject({ sortKey: created.sortKey, actorId: 'ada', opId: 'create row-a' })
  expect(rows()).toEqual([])
})

test('a row that comes back under its old id goes on from its revision, at its old place', () => {
  const { add, ask, events, rows } = serve()
  const first = add('row-a')
  add('row-b')
  ask('row/delete', { rowIds: ['row-a'], opId: 'delete' })
  const restored = ask('row/create', { rowId: 'row-a', data: {}, opId: 'again' }).data
  expect(restored).toEqual({ rowId: 'row-a', rev: 3, sortKey: first.sortKey })
  expect(events.at(-1)).toMatchObject({ type: 'RESTORE', rev: 3, sortKey: first.sortKey, changes: {} })
  expect(rows().map(row => row.rowId)).toEqual(['row-a', 'row-b'])
})

test.each<[string, object, string]>([
  ['behind a row', { rowId: 'row-a', beforeRowId: 'row-b', afterRowId: 'row-c' }, 'bacd'],
  ['before a row', { rowId: 'row-d', afterRowId: 'row-b' }, 'adbc'],
  ['to the end, as nobody is named', { rowId: 'row-a' }, 'bcda'],
  ['where it is', { rowId: 'row-b', beforeRowId: 'row-a' }, 'abcd'],
])('a row moves %s, by an event about nothing else', (_name, body, order) => {
  const { add, ask, events, rows } = serve()
  for (const id of 'abcd') add(`row-${id}`)
  const { rev, sortKey } = ask<{ rev: number; sortKey: string }>('row/reorder', {
    ...body,
    opId: 'move',
  }).data
  expect(
    rows()
      .map(row => row.rowId.slice(-1))
      .join(''),
  ).toBe(order)
  const told = events.slice(4).map(event => [event.type, event.rev, event.changes])
  expect(told).toEqual(order === 'abcd' ? [] : [['ROW_UPDATE', rev, { __sortKey: sortKey }]])
})

test('rows that share a key make room, and a page may place a row by a key that it knows', () => {
  const { add, ask, rows } = serve()
  const keys = [...'abcd'].map(id => add(`row-${id}`).sortKey)
  const place = (rowId: string, more: object) => ask('row/reorder', { rowId, ...more })
  place('row-c', { sortKey: keys[1] })
  expect(rows().map(row => row.rowId)).toEqual(['row-a', 'row-c', 'row-b', 'row-d'])
  place('row-c', { sortKey: keys[2] })
  expect(rows().map(row => row.rowId)).toEqual(['row-a', 'row-b', 'row-c', 'row-d'])
  expect(new Set(rows().map(row => row.sortKey)).size).toBe(4)
})

test('a repeated write gets its recorded answer; one that failed runs again', () => {
  const { set, add, rows, server } = serve()
  expect(set('row-a', 'x', 'op-1')).toMatchObject({ code: 0, data: [] })
  add('row-a')
  expect(set('row-a', 'x', 'op-2').data).toEqual([{ rowId: 'row-a', rev: 2 }])
  expect(set('row-a', 'x', 'op-2').data).toEqual([{ rowId: 'row-a', rev: 2 }])
  expect(rows()[0].rev).toBe(2)
  server.manners.bareReplays = true
  expect(set('row-a', 'x', 'op-2')).toMatchObject({ code: 0, data: null })

  const view = serve()
  const config = { viewId: 'vw_new9', updateMask: ['sorts'], sorts: [], opId: 'op-3' }
  expect(view.ask('view/config', config).code).toBe(CODE.notFound)
  expect(view.ask('view/config', { ...config, viewId: view.view }).code).toBe(0)
})

test('ids of the page are kept when they are free and fit, and never when the server names things itself', () => {
  const { add, ask, server } = serve()
  expect(add('row-a').rowId).toBe('row-a')
  for (const rowId of ['row-a', 'x', 'sortKey', 'constructor', '../etc/passwd']) {
    expect(ask('row/create', { rowId, data: {} }).data).toMatchObject({
      rowId: expect.stringMatching(/^row_new/),
    })
  }
  const field = { name: 'N', uidt: 'NUMBER' }
  expect(ask('field/create', { ...field, fieldId: 'field-a' }).data).toMatchObject({ fieldId: 'field-a' })
  expect(ask('field/create', { ...field, fieldId: 'lfld_abc' }).data).toMatchObject({
    fieldId: expect.stringMatching(/^fld_new/),
  })
  server.manners.mintsIds = true
  expect(add('row-b').rowId).toMatch(/^row_new/)
})

test('who may do what is decided by the person and the table, not by what a request says', () => {
  const { ask, set, add, name } = serve()
  add('row-a')
  const reader: Actor = { userId: 'eve', rightTo: id => (id === 'table-1' ? 'read' : 'edit') }
  expect(ask('sync/snapshot', {}, reader).code).toBe(0)
  const cells = { changes: [{ rowId: 'row-a', values: { [name]: 'x' } }] }
  expect(ask('row/update-cells', cells, reader).code).toBe(CODE.forbidden)
  const foreign = { fieldId: name, tableId: 'table-2', __databaseTableId: 'table-2', name: 'Mine' }
  expect(ask('field/update', foreign, reader).code).toBe(CODE.forbidden)
  ask('table/get', { tableId: 'table-2' })
  expect(ask('row/update-cells', { ...cells, tableId: 'table-2' }, reader).data).toEqual([])
  expect(set('row-a', 'mine', 'op').code).toBe(0)
})

test('a deleted field comes back with its cells, without new revisions', () => {
  const { ask, add, set, rows, events } = serve()
  ask('field/create', { fieldId: 'field-n', name: 'N', uidt: 'NUMBER' })
  ask('field/create', { fieldId: 'field-o', name: 'O', uidt: 'NUMBER' })
  add('row-a')
  set('row-a', 7, 'op', 'field-n')
  const before = rows()
  expect(ask('field/delete', { fieldId: 'field-n' }).data).toBeNull()
  expect(rows()[0].data).toEqual({})
  expect(set('row-a', 8, 'late', 'field-n').data).toEqual([])
  expect(ask('field/restore', { fieldId: 'field-n' }).data).toMatchObject({ name: 'N' })
  expect(rows()).toEqual(before)
  const { fields } = ask<SnapshotAnswer>('sync/snapshot', {}).data
  expect(fields.map(field => field.name)).toEqual(['Name', 'N', 'O'])
  expect(events.slice(-2).map(event => event.type)).toEqual(['FIELD_DELETE', 'FIELD_RESTORE'])
})

test('a conversion brings the new cells of a column in one event', () => {
  const { ask, add, name, rows, events, set } = serve()
  add('row-a', '7')
  add('row-b', 'x')
  const body = { fieldId: name, targetUidt: 'NUMBER', op: 'CONVERT', convertId: 'c', opId: 'op' }
  const answer = ask('field/convert', { ...body, cells: [{ rowId: 'row-a', value: 7 }] })
  expect(answer.data).toEqual({ field: expect.objectContaining({ fieldId: name, uidt: 'NUMBER' }) })
  // Somebody else's row that the page didn't know yet keeps what was typed.
  expect(rows().map(row => [row.rev, row.data[name]])).toEqual([
    [1, 7],
    [1, 'x'],
  ])
  expect(events.slice(2)).toEqual([
    expect.objectContaining({ type: 'FIELD_CONVERT', changes: { fieldId: name } }),
  ])
  expect(ask('field/delete', { fieldId: name }).code).toBe(CODE.refused)
  set('row-a', 8, 'later')
  const [{ opId, changes }] = ask<{ content: { opId: string; changes: object }[] }>('history/row-timeline', {
    rowId: 'row-a',
  }).data.content
  expect(changes).toEqual({ [name]: { name: 'Name', uidt: 'NUMBER', oldValue: 7, newValue: 8 } })
  ask('history/revert', { rowId: 'row-a', targetOpId: opId })
  expect(rows()[0]).toMatchObject({ rev: 3, data: { [name]: 7 } })
})

test('views are made, configured, ordered and deleted', () => {
  const { ask, view, name, events } = serve()
  const mine = ask<{ viewId: string }>('view/create', { name: 'Mine' }).data.viewId
  const filters = { logicalOp: 'AND', children: [{ fieldId: name, comparisonOp: 'EMPTY' }] }
  ask('view/config', {
    viewId: mine,
    updateMask: ['filters', 'columns'],
    filters,
    columns: [{ fieldId: name, width: 9 }],
  })
  const copy = ask<{ viewId: string }>('view/duplicate', { viewId: mine, name: 'Copy' }).data.viewId
  expect(ask('view/get', { viewId: copy }).data).toMatchObject({
    view: { name: 'Copy', grouping: null },
    columns: [{ fieldId: name, width: 9 }],
    filters: [{ isGroup: true }, { comparisonOp: 'EMPTY' }],
  })
  ask('view/update', { viewId: copy, name: 'Better' })
  ask('view/reorder', { viewIds: [copy, view] })
  ask('view/delete', { viewId: mine })
  expect(ask('view/delete', { viewId: view }).code).toBe(CODE.badRequest)
  const { views } = ask<TableAnswer>('table/get', {}).data
  expect(views.map(each => each.name)).toEqual(['Better', 'Grid view'])
  expect(events.map(event => event.changes?.action)).toEqual([
    'create',
    'config',
    'create',
    'update',
    'reorder',
    'delete',
  ])
})

const operation = fc.oneof(
  fc.record({ do: fc.constant('add'), row: fc.nat(6) }),
  { weight: 3, arbitrary: fc.record({ do: fc.constant('set'), row: fc.nat(6), value: fc.nat(9) }) },
  fc.record({ do: fc.constant('delete'), row: fc.nat(6) }),
  fc.record({ do: fc.constant('move'), row: fc.nat(6), behind: fc.nat(6) }),
)

test('whoever reads the changes from any place on, ends with the rows of the server, also after it was restarted', () => {
  fc.assert(
    fc.property(fc.array(operation, { maxLength: 40, size: 'max' }), fc.nat(), (steps, cut) => {
      const { ask, add, set, rows, log, server } = serve()
      const readers: {
        cursor: string
        rows: Map<string, { rev: number; sortKey?: string; data: object }>
      }[] = []
      steps.forEach((step, index) => {
        const row = 'row' in step ? `row-${step.row}` : ''
        if (step.do === 'add') ask('row/create', { rowId: row, data: {}, opId: `op ${index}` })
        if (step.do === 'set') set(row, step.value, `op ${index}`)
        if (step.do === 'delete') ask('row/delete', { rowIds: [row] })
        if (step.do === 'move') ask('row/reorder', { rowId: row, beforeRowId: `row-${step.behind}` })
        if (index === cut % steps.length) {
          const { syncCursor: cursor, rows: known } = ask<SnapshotAnswer>('sync/snapshot', {}).data
          readers.push({ cursor, rows: new Map(known.map(({ rowId, ...rest }) => [rowId, rest])) })
        }
      })
      add('row-last')
      for (const reader of readers) {
        for (let hasMore = true; hasMore; ) {
          const page = ask<ChangesAnswer>('sync/changes', { sinceCursor: reader.cursor, pageSize: 3 }).data
          for (const { rowId, rev, type, changes = {} } of page.ops.map(op => normalizeOp(op)!)) {
            const before = reader.rows.get(rowId)
            if (type === 'ROW_UPDATE') expect(rev).toBe(before!.rev + 1)
            const { __sortKey: sortKey = before?.sortKey, ...cells } = changes as Record<string, string>
            const data = type === 'ROW_UPDATE' ? { ...before!.data, ...cells } : cells
            if (type === 'ROW_DELETE') reader.rows.delete(rowId)
            else reader.rows.set(rowId, { rev, sortKey, data })
          }
          reader.cursor = page.nextCursor
          hasMore = page.hasMore
        }
        const known = [...reader.rows].map(([rowId, row]) => ({ rowId, ...row }))
        expect(known.sort(compareRows)).toEqual(rows())
      }
      expect(replay(log)).toEqual(server.state)
    }),
    randomRuns(100),
  )
})

test('a cursor that the log does not know asks for a fresh start', () => {
  const { ask } = serve()
  const resync = (sinceCursor: unknown) => ask<ChangesAnswer>('sync/changes', { sinceCursor }).data.resync
  expect(['0', '1', 'abc', '-1', null, ''].map(resync)).toEqual([false, true, true, true, true, true])
})
