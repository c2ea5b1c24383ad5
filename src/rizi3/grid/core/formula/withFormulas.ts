import type { GridField } from '../model/field.ts'
import type { GridRecord } from '../model/row.ts'
import type { GridSnapshot, GridStore } from '../store/gridStore.ts'
import { findRow, sharePlaces } from '../store/rowList.ts'
import { compileFormulas } from './computeFormulas.ts'

/** A table's store whose formula cells hold their values. A record stays the same object while the stored one does. */
export function withFormulas(store: GridStore): GridStore {
  let compiled: { fields: readonly GridField[]; compute: ReturnType<typeof compileFormulas> } | null = null
  let results = new WeakMap<GridRecord, GridRecord>()
  let source: GridSnapshot | null = null
  let current: GridSnapshot | null = null
  const lists: Record<'records' | 'allRecords', { stored: readonly GridRecord[]; shown: GridRecord[] }> = {
    records: { stored: [], shown: [] },
    allRecords: { stored: [], shown: [] },
  }

  function fill(
    kind: keyof typeof lists,
    stored: readonly GridRecord[],
    compute: (of: GridRecord) => GridRecord,
  ) {
    const last = lists[kind]
    if (last.stored === stored) return last.shown
    const shown = stored.map((record, place) => {
      if (last.stored[place] === record) return last.shown[place]
      const known = results.get(record) ?? compute(record)
      results.set(record, known)
      return known
    })
    sharePlaces(stored, shown)
    lists[kind] = { stored, shown }
    return shown
  }

  function snapshot(): GridSnapshot {
    const next = store.snapshot()
    if (current && source === next) return current
    source = next
    if (compiled?.fields !== next.fields) {
      compiled = { fields: next.fields, compute: compileFormulas(next.fields) }
      results = new WeakMap()
      lists.records = lists.allRecords = { stored: [], shown: [] }
    }
    const { compute } = compiled
    if (!compute) {
      current = next
      return next
    }
    const allRecords = fill('allRecords', next.allRecords, compute)
    const own = {
      allRecords,
      records: next.records === next.allRecords ? allRecords : fill('records', next.records, compute),
    }
    // Copied as it is, the set of pending cells is still made only when somebody asks.
    current = Object.defineProperties({} as GridSnapshot, {
      ...Object.getOwnPropertyDescriptors(next),
      ...Object.getOwnPropertyDescriptors(own),
    })
    return current
  }

  return {
    ...store,
    snapshot,
    getRecord(rowId) {
      const { records } = snapshot()
      return records[findRow(records, rowId)]
    },
  }
}
