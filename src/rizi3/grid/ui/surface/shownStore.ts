import { createEmitter } from '../../../../common/createEmitter.ts'
import {
  findRow,
  type GridField,
  type GridRecord,
  type GridSnapshot,
  type ViewStore,
  valueToText,
} from '../../core/index.ts'

export type ShownStore = ReturnType<typeof createShownStore>

/**
 * A view's store as the page shows it: narrowed by what somebody searches for, and with the row that was just added, also
 * where the view's filter hides it. Everything on the page reads this one.
 */
export function createShownStore(store: ViewStore) {
  const changes = createEmitter()
  const texts = new WeakMap<GridRecord, { fields: readonly GridField[]; text: string }>()
  let search = ''
  let added: string | null = null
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

  /** The added row, if the view hides it. */
  function hiddenAddition({ records, allRecords }: GridSnapshot): readonly GridRecord[] {
    if (added === null) return []
    const rowId = store.currentId(added)
    return findRow(records, rowId) < 0 ? allRecords.filter(record => record.rowId === rowId) : []
  }

  return {
    ...store,
    snapshot(): GridSnapshot {
      const next = store.snapshot()
      if (!search && added === null) return next
      if (current && source === next) return current
      source = next
      const { fields } = next
      const found = search
        ? next.records.filter(record => textOf(record, fields).includes(search))
        : next.records
      const hidden = hiddenAddition(next)
      current = Object.defineProperties({} as GridSnapshot, {
        ...Object.getOwnPropertyDescriptors(next),
        records: { value: hidden.length ? [...found, ...hidden] : found, enumerable: true },
      })
      return current
    },
    /** Shows a new row until another one is selected: what is typed there may fit the view's filter in the end. */
    showAdded(rowId: string) {
      added = rowId
      changed()
    },
    /** Somebody went to a row. */
    leaveAdded(rowId: string) {
      if (added === null || store.currentId(added) === store.currentId(rowId)) return
      added = null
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
      changed()
    },
  }
}
