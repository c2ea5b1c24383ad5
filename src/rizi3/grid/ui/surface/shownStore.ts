import { createEmitter } from '../../../../common/createEmitter.ts'
import { isEqualJson } from '../../../../common/isEqualJson.ts'
import {
  type Cells,
  findRow,
  type GridField,
  type GridRecord,
  type GridSnapshot,
  type ViewQuery,
  type ViewStore,
  valueToText,
} from '../../core/index.ts'

export type ShownStore = ReturnType<typeof createShownStore>

/**
 * A view's store as the page shows it: narrowed by what somebody searches for, and with the rows that somebody has just
 * added or is still filling in, also where the view hides them or sorts them elsewhere. Everything on the page reads this one.
 */
export function createShownStore(store: ViewStore) {
  const changes = createEmitter()
  const texts = new WeakMap<GridRecord, { fields: readonly GridField[]; text: string }>()
  let search = ''
  /** The kept rows as they were when somebody began to fill them in. */
  let kept: readonly GridRecord[] = []
  /** The rows as they were shown last. */
  let shown: readonly GridRecord[] = []
  let source: GridSnapshot | null = null
  let current: GridSnapshot | null = null

  function textOf(record: GridRecord, fields: readonly GridField[]): string {
    const known = texts.get(record)
    if (known?.fields === fields) return known.text
    const text = fields
      .map(field => valueToText(record[field.fieldId], field))
      .join('\n')
      .toLowerCase()
    texts.set(record, { fields, text })
    return text
  }

  function changed() {
    current = null
    changes.emit()
  }

  const keptIds = () => new Set(kept.map(({ rowId }) => store.currentId(rowId)))

  /** With the kept rows that aren't found. In a sorted view all rows stay where they were, with new ones at the end. */
  function withKept(found: readonly GridRecord[], all: readonly GridRecord[]): readonly GridRecord[] {
    const hidden = new Set([...keptIds()].filter(rowId => findRow(found, rowId) < 0))
    const isSorted = Boolean(store.getViewConfig()?.sorts?.length)
    if (!hidden.size && !isSorted) return found
    const records = all.filter(({ rowId }) => hidden.has(rowId) || findRow(found, rowId) >= 0)
    if (!isSorted) return records
    const places = new Map(shown.map(({ rowId }, place) => [store.currentId(rowId), place]))
    const placeOf = ({ rowId }: GridRecord) => places.get(rowId) ?? Number.MAX_SAFE_INTEGER
    return records.sort((a, b) => placeOf(a) - placeOf(b))
  }

  return {
    ...store,
    snapshot(): GridSnapshot {
      const next = store.snapshot()
      if (!search && !kept.length) {
        shown = next.records
        return next
      }
      if (current && source === next) return current
      source = next
      const { fields } = next
      const found = search
        ? next.records.filter(record => textOf(record, fields).includes(search))
        : next.records
      shown = kept.length ? withKept(found, next.allRecords) : found
      current = Object.defineProperties({} as GridSnapshot, {
        ...Object.getOwnPropertyDescriptors(next),
        records: { value: shown, enumerable: true },
      })
      return current
    },
    setViewConfig(next: ViewQuery | null) {
      // Whoever filters, sorts or groups the rows means the kept ones, too.
      const placing = (query: ViewQuery | null) => [
        query?.filter ?? null,
        query?.sorts ?? [],
        query?.groups ?? [],
      ]
      if (!isEqualJson(placing(store.getViewConfig()), placing(next))) kept = []
      store.setViewConfig(next)
    },
    /** The kept rows, as they were before. */
    kept: () => kept,
    /**
     * Leaves rows where they are until somebody goes elsewhere: what is typed there may fit the view in the end. `groupValue` is
     * the cell of the group that new rows were added in.
     */
    keepShown(rowIds: readonly string[], groupValue: Cells = {}) {
      const { allRecords } = store.snapshot()
      const known = keptIds()
      const added = rowIds
        .filter(rowId => !known.has(store.currentId(rowId)))
        .flatMap(rowId => allRecords[findRow(allRecords, rowId)] ?? [])
      if (!added.length) return
      kept = [...kept, ...added.map(record => ({ ...record, ...groupValue }))]
      changed()
    },
    /** Somebody went to a row, or out of the table. Whoever goes back to a kept row may still correct it. */
    leaveKept(rowId?: string) {
      if (!kept.length || (rowId && keptIds().has(store.currentId(rowId)))) return
      kept = []
      changed()
    },
    subscribe(listener: () => void): () => void {
      const ends = [store.subscribe(listener), changes.subscribe(listener)]
      return () => {
        for (const end of ends) end()
      }
    },
    getSearch: () => search,
    setSearch(text: string) {
      const next = text.trim().toLowerCase()
      if (next === search) return
      search = next
      kept = []
      changed()
    },
  }
}
