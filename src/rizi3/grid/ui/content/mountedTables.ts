import type { TableView } from '../surface/tableView.ts'
import { buildContent, type ContentFormat } from './buildContent.ts'

interface ShownTable {
  tableId: string
  wireTableId(): string | undefined
  view: TableView
  /** The element that shows it. */
  surface: Element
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
  return table && { contentAs: (format: ContentFormat) => buildContent(table.view.store.snapshot(), format) }
}

/** The table that an element shows; nothing while it is opened. */
export const tableShownIn = (surface: Element) => [...shown].find(each => each.surface === surface)?.view
