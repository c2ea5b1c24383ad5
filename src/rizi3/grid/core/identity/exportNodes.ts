import { getRuntime, t } from '../runtime.ts'

declare module '../runtime.ts' {
  interface GridRuntime {
    /** What an open table shows, as text; nothing when the table isn't on the page. */
    mountedTableContent?(
      tableId: string,
    ): { contentAs(format: 'html' | 'markdown' | 'text'): string | null | undefined } | null | undefined
  }
}

/** What a memo stores of a table in it. */
export interface GridTableNodeAttrs {
  /** The server's id of the table; empty until it has one. */
  tableId: string
  /** The id under which this table began in the memo. */
  localId: string
  tableName: string
  rowCount: number
  fieldCount: number
}

/** A node of a document in its JSON form. */
interface DocumentNode {
  type: string
  attrs?: Readonly<Record<string, unknown>>
  content?: readonly DocumentNode[]
  text?: string
  marks?: readonly { type: string }[]
}

export const tableNameOf = ({ tableName }: Pick<GridTableNodeAttrs, 'tableName'>): string =>
  tableName.trim() || t('memo.database.label')

/** A table in one line, for places that can't show it. */
export function tableSummary(
  attrs: Pick<GridTableNodeAttrs, 'tableName' | 'rowCount' | 'fieldCount'>,
): string {
  const { rowCount, fieldCount } = attrs
  return `${tableNameOf(attrs)} · ${t('memo.database.block.stats', { rows: rowCount, fields: fieldCount })}`
}

/** A table in a memo as plain nodes: its name and its cells, or one line where they aren't at hand. */
export function gridTableToExportNodes(node: { attrs?: Partial<GridTableNodeAttrs> }): DocumentNode[] {
  const attrs = { tableId: '', tableName: '', rowCount: 0, fieldCount: 0, ...node.attrs }
  const rows = attrs.tableId && rowsOnPage(attrs.tableId)
  if (!rows) return [paragraph(tableSummary(attrs))]
  const name = { type: 'text', text: `📊 ${tableNameOf(attrs)}`, marks: [{ type: 'bold' }] }
  return [{ type: 'paragraph', content: [name] }, tableOf(rows)]
}

/** The cells of the first table in an HTML text; null without any. */
export function htmlTableRows(html: string | null | undefined): string[][] | null {
  if (!html || typeof DOMParser === 'undefined') return null
  const table = new DOMParser().parseFromString(html, 'text/html').querySelector('table')
  const rows = [...(table?.rows ?? [])]
    .map(row => [...row.cells].map(cell => cell.textContent.trim()))
    .filter(cells => cells.length)
  return rows.length ? rows : null
}

function rowsOnPage(tableId: string): string[][] | null {
  try {
    return htmlTableRows(getRuntime().mountedTableContent?.(tableId)?.contentAs('html'))
  } catch {
    return null
  }
}

function tableOf(rows: readonly (readonly string[])[]): DocumentNode {
  const width = Math.max(...rows.map(cells => cells.length))
  const rowOf = (cells: readonly string[], place: number): DocumentNode => ({
    type: 'tableRow',
    content: Array.from({ length: width }, (_, column) => ({
      type: place ? 'tableCell' : 'tableHeader',
      content: [paragraph(cells[column])],
    })),
  })
  return { type: 'table', content: rows.map(rowOf) }
}

const paragraph = (text: string | undefined): DocumentNode =>
  text ? { type: 'paragraph', content: [{ type: 'text', text }] } : { type: 'paragraph' }
