import {
  type GridField,
  type GridRecord,
  type GridSnapshot,
  type ViewStore,
  valueToText,
} from '../../core/index.ts'

export type ShownStore = ReturnType<typeof createShownStore>

/** A view's store as the page shows it: narrowed by what somebody searches for. Everything on the page reads this one. */
export function createShownStore(store: ViewStore) {
  const listeners = new Set<() => void>()
  const texts = new WeakMap<GridRecord, { fields: readonly GridField[]; text: string }>()
  let search = ''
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

  return {
    ...store,
    snapshot(): GridSnapshot {
      const next = store.snapshot()
      if (!search) return next
      if (current && source === next) return current
      source = next
      const { fields, records } = next
      current = Object.defineProperties({} as GridSnapshot, {
        ...Object.getOwnPropertyDescriptors(next),
        records: {
          value: records.filter(record => textOf(record, fields).includes(search)),
          enumerable: true,
        },
      })
      return current
    },
    subscribe(listener: () => void): () => void {
      const end = store.subscribe(listener)
      listeners.add(listener)
      return () => {
        end()
        listeners.delete(listener)
      }
    },
    getSearch: () => search,
    setSearch(text: string) {
      const next = text.trim().toLowerCase()
      if (next === search) return
      search = next
      current = null
      for (const listener of listeners) listener()
    },
  }
}
