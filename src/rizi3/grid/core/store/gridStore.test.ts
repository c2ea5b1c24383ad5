import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { GridField } from '../model/field.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRecord } from '../model/row.ts'
import type { ViewQuery } from '../model/view.ts'
import { executeView } from '../query/executeView.ts'
import { cellOfRecord } from '../query/matchFilter.ts'
import { applyStorePatch, type TableState } from './applyPatch.ts'
import { createGridStore } from './gridStore.ts'
import { createViewStore } from './viewStore.ts'

const fields: GridField[] = ['f', 'g', 'h'].map(fieldId => ({
  fieldId,
  tableId: 't',
  name: fieldId,
  uidt: fieldId === 'f' ? 'NUMBER' : 'SINGLE_LINE_TEXT',
}))
const set = (rowId: string, values: Record<string, unknown>): StorePatch => ({
  kind: 'setCells',
  rowId,
  values,
})

function storeWith(...records: GridRecord[]) {
  const store = createGridStore('t')
  store.setBase({ kind: 'setFields', fields })
  store.setBase({ kind: 'setRecords', records })
  return store
}
const cellOf = (store: ReturnType<typeof createGridStore>) => store.getRecord('a')?.f

test('a late confirmation never brings an older value back', () => {
  const store = storeWith({ rowId: 'a', rev: 1, f: 0 })
  const older = store.optimistic('row/updateCells', set('a', { f: 1, g: 'x' }))
  const newer = store.optimistic('row/updateCells', set('a', { f: 2 }))
  const newest = store.optimistic('row/updateCells', set('a', { h: 'y' }))
  store.confirm(newer)
  expect(cellOf(store)).toBe(2)
  expect([store.isCellPending('a', 'f'), store.isCellPending('a', 'g')]).toEqual([false, true])
  store.confirm(older)
  expect(cellOf(store)).toBe(2)
  store.fail(newest)
  expect(store.snapshot().allRecords).toEqual([{ rowId: 'a', rev: 1, f: 2, g: 'x' }])
})

test('an edit newer than the acknowledged one stays on top', () => {
  const store = storeWith({ rowId: 'a', rev: 1 })
  const older = store.optimistic('row/updateCells', set('a', { f: 1 }))
  const newer = store.optimistic('row/updateCells', set('a', { f: 2, g: 'x' }))
  store.acknowledgeCells([set('a', { f: 1 })], [older])
  expect(cellOf(store)).toBe(2)
  store.acknowledgeCells([], [], new Map([[newer, set('a', { g: 'x' })]]))
  expect(store.getRecord('a')).toMatchObject({ f: 1, g: 'x' })
  store.replacePendingCells(new Map([[newer, null]]))
  expect([store.getRecord('a')?.g, store.pendingCount()]).toEqual([undefined, 0])
})

test('a row keeps its edits when the server names it, also across a reset the numbers rise', () => {
  const store = storeWith({ rowId: 'a', rev: 1 }, { rowId: 'b', rev: 1 })
  const settled = store.optimistic('row/updateCells', set('a', { f: 1 }))
  const stale = store.optimistic('row/updateCells', set('a', { g: 'old' }))
  store.optimistic('row/reorder', { kind: 'moveRow', rowId: 'a', toIndex: 1 })
  store.confirm(store.optimistic('row/updateCells', set('a', { g: 'new' })))
  store.confirm(settled)
  store.renameRow('a', 'server')
  expect(store.snapshot().records.map(record => record.rowId)).toEqual(['b', 'server'])
  store.confirm(stale)
  expect(store.getRecord('server')).toMatchObject({ f: 1, g: 'new' })
  expect(store.dropRowOps(['server', ''], 99)).toBe(1)
  store.reset()
  expect(store.snapshot()).toMatchObject({ tableId: 't', fields: [], records: [] })
  expect(store.optimistic('row/updateCells', { kind: 'noop' })).toBe(5)
})

test('a deleted row that is back under a new id shows once, also where its deletion is heard of late', () => {
  const store = storeWith({ rowId: 'a', rev: 3 }, { rowId: 'server', rev: 1 })
  store.renameRow('a', 'server')
  expect(store.snapshot().records).toEqual([{ rowId: 'server', rev: 1 }])
})

test('a refused edit is reported, and readers hear only of changes', () => {
  const onError = vi.fn()
  const store = createGridStore('t', { onError })
  const listener = vi.fn()
  const unsubscribe = store.subscribe(listener)
  store.setBase({ kind: 'setMeta', loading: true })
  const before = store.snapshot()
  store.setBase({ kind: 'setMeta', loading: true })
  store.confirm(99)
  store.setViewConfig(null)
  expect(listener).toHaveBeenCalledTimes(1)
  expect(store.snapshot()).toBe(before)
  const report = { kind: 'saveFailed', message: 'no' } as const
  store.fail(99, report)
  expect(onError).toHaveBeenCalledWith(report)
  unsubscribe()
  store.optimistic('x', { kind: 'noop' })
  expect(listener).toHaveBeenCalledTimes(1)
})

test('a view shows its own rows and columns of the table', () => {
  const store = storeWith({ rowId: 'a', rev: 1, f: 1 }, { rowId: 'b', rev: 1, f: 2 })
  const view = createViewStore(store, { viewId: 'v' })
  const listener = vi.fn()
  view.subscribe(listener)
  view.setColumns([{ fieldId: 'g' }, { fieldId: 'f', show: false }])
  view.setViewConfig({ sorts: [{ fieldId: 'f', direction: 'desc' }] })
  const snapshot = view.snapshot()
  expect(snapshot.viewId).toBe('v')
  expect(snapshot.fields.map(field => field.fieldId)).toEqual(['g', 'h'])
  expect(snapshot.allFields?.map(field => field.fieldId)).toEqual(['g', 'f', 'h'])
  expect(snapshot.records.map(record => record.rowId)).toEqual(['b', 'a'])
  expect(store.snapshot().records.map(record => record.rowId)).toEqual(['a', 'b'])

  store.optimistic('row/updateCells', set('a', { f: 3 }))
  expect(view.snapshot().fields).toBe(snapshot.fields)
  expect(view.snapshot().records.map(record => record.rowId)).toEqual(['a', 'b'])
  expect(view.snapshot().pendingCells.size).toBe(1)
  expect(listener).toHaveBeenCalledTimes(3)
  view.dispose()
  store.setBase({ kind: 'setMeta', name: 'T' })
  expect(listener).toHaveBeenCalledTimes(3)
})

test('names that are known later put the rows in order with the next change, and none is lost', () => {
  const names: Record<string, string> = {}
  const store = createGridStore('t', { textOf: (_field, value) => names[String(value)] })
  store.setBase({ kind: 'setFields', fields })
  const records = ['u1', 'u2', 'u3', 'u4'].map(user => ({ rowId: user, rev: 1, g: user }))
  store.setBase({ kind: 'setRecords', records })
  store.setViewConfig({ sorts: [{ fieldId: 'g', direction: 'asc' }] })
  store.snapshot()
  Object.assign(names, { u1: 'Zoe', u2: 'Yan', u3: 'Ada', u4: 'Bob' })
  store.optimistic('row/updateCells', set('u1', { h: 'x' }))
  expect(store.snapshot().records.map(record => record.rowId)).toEqual(['u3', 'u4', 'u2', 'u1'])
})

/** The same table without any shortcut: every read goes through all edits and all rows again. */
function plainStore() {
  let base: TableState = { tableId: 't', fields, records: [] }
  let pending: { seq: number; patch: StorePatch }[] = []
  const stamps: Record<string, number> = {}
  const fresh = (patch: StorePatch, seq: number): StorePatch[] => {
    if (patch.kind !== 'setCells') return [patch]
    const values = Object.entries(patch.values).filter(([id]) => (stamps[`${patch.rowId} ${id}`] ?? 0) < seq)
    return values.length ? [{ ...patch, values: Object.fromEntries(values) }] : []
  }
  const apply = (state: TableState, patch: StorePatch) => applyStorePatch(structuredClone(state), patch)
  return {
    setBase: (patch: StorePatch) => {
      base = apply(base, patch)
    },
    optimistic: (seq: number, patch: StorePatch) => pending.push({ seq, patch }),
    settle(seq: number, isConfirmed: boolean) {
      const entry = pending.find(each => each.seq === seq)
      pending = pending.filter(each => each !== entry)
      if (!entry || !isConfirmed) return
      for (const patch of fresh(entry.patch, seq)) {
        base = apply(base, patch)
        if (patch.kind !== 'setCells') continue
        for (const id of Object.keys(patch.values)) stamps[`${patch.rowId} ${id}`] = seq
      }
    },
    read: (query: ViewQuery) => {
      const table = pending.flatMap(({ patch, seq }) => fresh(patch, seq)).reduce(apply, base)
      const context = { uidtOf: (id: string) => fields.find(field => field.fieldId === id)?.uidt }
      return { all: table.records, shown: executeView(table.records, query, cellOfRecord, context) }
    },
  }
}

const rowId = fc.constantFrom(...'abcdefgh')
const cells = fc.dictionary(fc.constantFrom('f', 'g', 'h'), fc.integer({ min: 0, max: 3 }), { minKeys: 1 })
const patch: fc.Arbitrary<StorePatch> = fc.oneof(
  { weight: 6, arbitrary: fc.record({ kind: fc.constant('setCells'), rowId, values: cells }) },
  {
    weight: 3,
    arbitrary: fc
      .record({ rowId, values: cells, index: fc.option(fc.nat(9), { nil: undefined }) })
      .map(({ index, ...row }) => ({
        kind: 'insertRow' as const,
        record: { rowId: row.rowId, rev: 1, ...row.values },
        index,
      })),
  },
  fc.record({ kind: fc.constant('removeRows'), rowIds: fc.array(rowId, { maxLength: 2 }) }),
  fc.record({ kind: fc.constant('moveRow'), rowId, toIndex: fc.nat(9) }),
)
const step = fc.oneof(
  fc.record({ do: fc.constant('setBase'), patch }),
  { weight: 2, arbitrary: fc.record({ do: fc.constant('optimistic'), patch }) },
  fc.record({ do: fc.constant('settle'), which: fc.nat(), isConfirmed: fc.boolean() }),
)
const queries: ViewQuery[] = [
  {},
  { sorts: [{ fieldId: 'f', direction: 'desc' }] },
  { filter: { fieldId: 'g', operator: 'gt', value: 1 } },
  {
    filter: { fieldId: 'f', operator: 'notEmpty' },
    sorts: [
      { fieldId: 'g', direction: 'asc' },
      { fieldId: 'h', direction: 'desc' },
    ],
  },
]

test('its shortcuts never show: whatever happens, a store reads like one that works everything out anew', () => {
  fc.assert(
    fc.property(
      fc.array(step, { maxLength: 40, size: 'max' }),
      fc.constantFrom(...queries),
      (steps, query) => {
        const [store, plain] = [storeWith(), plainStore()]
        store.setViewConfig(query)
        const seqs: number[] = []
        let before = store.snapshot()
        for (const each of steps) {
          if (each.do === 'setBase') {
            store.setBase(each.patch)
            plain.setBase(each.patch)
          } else if (each.do === 'optimistic') {
            seqs.push(store.optimistic('step', each.patch))
            plain.optimistic(seqs.at(-1)!, each.patch)
          } else {
            const seq = seqs[each.which % seqs.length]
            if (each.isConfirmed) store.confirm(seq)
            else store.fail(seq)
            plain.settle(seq, each.isConfirmed)
          }
          const now = store.snapshot()
          const expected = plain.read(query)
          expect(now.allRecords).toEqual(expected.all)
          expect(now.records).toEqual(expected.shown)
          for (const id of 'abcdefgh') {
            expect(store.getRecord(id)).toBe(now.records.find(record => record.rowId === id))
          }
          for (const record of now.allRecords) {
            const shown = before.allRecords.find(old => old.rowId === record.rowId)
            if (JSON.stringify(shown) === JSON.stringify(record)) expect(record).toBe(shown)
          }
          before = now
        }
      },
    ),
    randomRuns(200),
  )
})
