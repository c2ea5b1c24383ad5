/*
 * Drives the page's own grid server through `handleGridMock`, with fake timers and a map in place
 * of the local storage. Each `openPage` loads the server module anew, so only what was written to
 * the map passes from one page to the next; that is how the tests play a reload or plant a stored
 * text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ApiEnvelope, SnapshotAnswer, TableAnswer } from '../model/answer.ts'
import { demoFields, demoRows } from './demoTable.ts'

const KEY = 'orvik:standalone:gridMockStore'
const storage = new Map<string, string>()

beforeEach(() => {
  vi.useFakeTimers()
  storage.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A freshly loaded page, asking as the grid does. */
async function openPage(search = '') {
  // The module keeps its server in a variable, so without the reset a second page would go on with
  // the first one's memory and never read the storage. The address is read when the first request
  // starts the server, so it has to be stubbed by then.
  vi.resetModules()
  vi.stubGlobal('location', { search })
  const { handleGridMock } = await import('./standaloneServer.ts')
  return async <Data>(path: string, body: Record<string, unknown> = {}) => {
    const answer = handleGridMock(`/note/auth/grid/${path}?v=1`, body)
    // The answer waits on a faked timer of 30 ms. Awaiting it before moving the clock would hang,
    // so the promise is only kept until the time has passed.
    await vi.advanceTimersByTimeAsync(30)
    return (await answer) as ApiEnvelope<Data>
  }
}

test('an unknown table begins with the demo, whose formula names the fields by their ids', async () => {
  const ask = await openPage()
  const { fields, views } = (await ask<TableAnswer>('table/get', { tableId: 'block' })).data
  expect(fields.map(field => field.name)).toEqual(demoFields.map(field => field.name))
  expect(fields.at(-1)?.colConfig?.formula).toBe(
    `ROUND({${fields[7].fieldId}} * (1 - {${fields[6].fieldId}}), 2)`,
  )
  expect(views).toMatchObject([{ name: 'Grid view', type: 'GRID' }])
  const { rows } = (await ask<SnapshotAnswer>('sync/snapshot', { tableId: 'block' })).data
  expect(rows.map(row => row.data[fields[0].fieldId])).toEqual(demoRows.map(row => row[0]))
  // Asking for a snapshot doesn't make a table, as `table/get` did for `block`.
  expect(await ask('sync/snapshot', { tableId: 'other' })).toMatchObject({
    code: 40400,
    msg: 'table not found',
  })
})

test('tables survive a reload, also with what was deleted from them', async () => {
  const first = await openPage('?seed=0')
  const { fields } = (await first<TableAnswer>('table/get', { tableId: 't' })).data
  expect(fields).toMatchObject([{ name: 'Name', isPrimary: true }])
  const field = (
    await first<{ fieldId: string }>('field/create', { tableId: 't', uidt: 'NUMBER', fieldId: 'mine' })
  ).data
  // This server gives its own ids, so the `mine` that was asked for is not kept.
  expect(field.fieldId).toMatch(/^fld_[0-9a-f]{12}$/)
  const data = { [field.fieldId]: 5 }
  const { rowId } = (await first<{ rowId: string }>('row/create', { tableId: 't', data, opId: 'op' })).data
  await first('field/delete', { fieldId: field.fieldId, opId: 'op-2' })

  const ask = await openPage('?seed=0')
  // The op id was stored with the first page's answer, so the write is only acknowledged, without
  // its data. The single row in the snapshot below shows that it didn't run again.
  expect(await ask('row/create', { tableId: 't', data, opId: 'op' })).toMatchObject({ code: 0, data: null })
  // The request names no table. The new page finds it because the ids of deleted fields are given
  // their owners again on reading.
  await ask('field/restore', { fieldId: field.fieldId })
  const snapshot = (await ask<SnapshotAnswer>('sync/snapshot', { tableId: 't' })).data
  // The cell is back and the revision is still 1: deleting and restoring a column doesn't count as
  // a change of its rows.
  expect(snapshot.rows).toMatchObject([{ rowId, rev: 1, data }])
  expect(snapshot.syncCursor).toBe('2')
})

test('a write that stores nothing still counts here, and no changes are ever told', async () => {
  const ask = await openPage()
  const { fields } = (await ask<TableAnswer>('table/get', { tableId: 't' })).data
  const [{ rowId }] = (await ask<SnapshotAnswer>('sync/snapshot', { tableId: 't' })).data.rows
  // The demo's last field is a formula, whose values nobody may set. The cell is dropped, yet the
  // row still goes from revision 1 to 2.
  const formula = fields.at(-1)!.fieldId
  const body = { tableId: 't', changes: [{ rowId, values: { [formula]: 1 } }], opId: 'op' }
  expect((await ask('row/update-cells', body)).data).toEqual([{ rowId, rev: 2 }])
  const changes = async (sinceCursor: string) =>
    (await ask('sync/changes', { tableId: 't', sinceCursor })).data
  expect(await changes('0')).toEqual({ ops: [], nextCursor: '1', hasMore: false, resync: false })
  // A cursor beyond the last one given out asks the page to load everything again.
  expect(await changes('2')).toMatchObject({ resync: true })
})

test('pages of a view count its rows once', async () => {
  const ask = await openPage()
  const { views } = (await ask<TableAnswer>('table/get', { tableId: 't' })).data
  const page = async (pageCursor?: string) =>
    (await ask<{ page: object }>('row/page', { viewId: views[0].viewId, pageSize: 4, pageCursor })).data.page
  expect(await page()).toMatchObject({ hasNext: true, pageCursor: '4', total: demoRows.length })
  // With pages of four, these two answers hold only while the demo has five to eight rows.
  expect(await page('4')).toMatchObject({ hasNext: false, total: null })
})

test('what older versions stored is read; what nobody can read starts empty', async () => {
  const row = { rowId: 'r', tableId: 't', rev: 3, sortKey: 'k', data: { f: 'x' } }
  const store = {
    tables: [{ tableId: 't', name: 'Old', defaultViewId: 'v' }],
    fields: [{ fieldId: 'f', tableId: 't', name: 'F', uidt: 'SINGLE_LINE_TEXT' }],
    views: [{ viewId: 'v', tableId: 't', name: 'V', type: 'GRID' }],
    rows: [row],
    ops: { done: { code: 0, data: null }, failed: { code: 40400, data: null } },
  }
  storage.set(KEY, JSON.stringify(store))
  const ask = await openPage()
  const body = { tableId: 't', changes: [{ rowId: 'r', values: { f: 'y' } }] }
  expect(await ask('row/update-cells', { ...body, opId: 'done' })).toMatchObject({ code: 0, data: null })
  // Only successful answers are remembered, so the op stored with 40400 runs now. Revision 4
  // rather than 5 also shows that `done` before it wrote nothing.
  expect((await ask('row/update-cells', { ...body, opId: 'failed' })).data).toEqual([{ rowId: 'r', rev: 4 }])
  expect(JSON.parse(storage.get(KEY)!).rows).toMatchObject([{ rev: 4, data: { f: 'y' } }])
  storage.set(KEY, '{broken')
  // A running server doesn't read the storage again, so the broken text needs a new page to be
  // noticed.
  const again = await openPage()
  expect((await again('view/get', { viewId: 'v' })).code).toBe(40400)
})

test('an unknown path is refused at once', async () => {
  await openPage()
  const { handleGridMock } = await import('./standaloneServer.ts')
  // Awaited without moving the clock: if this refusal were delayed like other answers, the test
  // would hang.
  expect(await handleGridMock('/note/auth/grid/row/dance')).toMatchObject({
    code: 50000,
    msg: 'mock has no route for /note/auth/grid/row/dance',
  })
})
