import { createEmitter } from '../../../../common/createEmitter.ts'
import { isEqualJson } from '../../../../common/isEqualJson.ts'
import {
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
 * A view's store as the page shows it: narrowed by what somebody searches for, and with the rows that were just added,
 * also where the view's filter hides them. Everything on the page reads this one.
 */
export function createShownStore(store: ViewStore) {
  const changes = createEmitter()
  const texts = new WeakMap<GridRecord, { fields: readonly GridField[]; text: string }>()
  let search = ''
  let added: readonly string[] = []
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

  /** The added rows that the view hides. */
  function hiddenAdditions({ records, allRecords }: GridSnapshot): readonly GridRecord[] {
    const hidden = added.map(store.currentId).filter(rowId => findRow(records, rowId) < 0)
    return hidden.length ? allRecords.filter(record => hidden.includes(record.rowId)) : []
  }

  return {
    ...store,
    snapshot(): GridSnapshot {
      const next = store.snapshot()
      if (!search && !added.length) return next
      if (current && source === next) return current
      source = next
      const { fields } = next
      const found = search
        ? next.records.filter(record => textOf(record, fields).includes(search))
        : next.records
      const hidden = hiddenAdditions(next)
      current = Object.defineProperties({} as GridSnapshot, {
        ...Object.getOwnPropertyDescriptors(next),
        records: { value: hidden.length ? [...found, ...hidden] : found, enumerable: true },
      })
      return current
    },
    setViewConfig(next: ViewQuery | null) {
      // Whoever sets a filter means the rows that were just added, too.
      if (!isEqualJson(store.getViewConfig()?.filter ?? null, next?.filter ?? null)) added = []
      store.setViewConfig(next)
    },
    /** Shows new rows until an older one is selected: what is typed there may fit the view's filter in the end. */
    showAdded(rowIds: readonly string[]) {
      added = [...added, ...rowIds]
      changed()
    },
    /** Somebody went to a row. */
    leaveAdded(rowId: string) {
      if (!added.length || added.map(store.currentId).includes(store.currentId(rowId))) return
      added = []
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
