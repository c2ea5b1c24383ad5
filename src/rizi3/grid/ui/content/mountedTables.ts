import type { ShownStore } from '../surface/shownStore.ts'
import { buildContent, type ContentFormat } from './buildContent.ts'

interface ShownTable {
  tableId: string
  wireTableId(): string | undefined
  store: ShownStore
}

const shown = new Set<ShownTable>()

/** Lets others read what a table shows, until the returned function is called. */
export function offerTableContent(table: ShownTable): () => void {
  shown.add(table)
  return () => void shown.delete(table)
}

/** The content of a table that the page shows, by either of its ids; nothing for any other. */
export function mountedTableContent(tableId: string) {
  const table = [...shown].find(each => each.tableId === tableId || each.wireTableId() === tableId)
  return table && { contentAs: (format: ContentFormat) => buildContent(table.store.snapshot(), format) }
}
