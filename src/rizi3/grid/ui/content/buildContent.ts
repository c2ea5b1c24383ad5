import { type GridSnapshot, valueToText } from '../../core/index.ts'
import { toTabularText } from '../clipboard/tabularText.ts'

export type ContentFormat = 'html' | 'markdown' | 'text'

export const isSupportedContentFormat = (format: unknown): format is ContentFormat =>
  format === 'html' || format === 'markdown' || format === 'text'

/** The names of the shown columns, and below them each shown row as people read it. */
export function buildCsvMatrix({ fields, records }: Pick<GridSnapshot, 'fields' | 'records'>): string[][] {
  return [
    fields.map(field => field.name),
    ...records.map(record => fields.map(field => valueToText(record[field.fieldId], field))),
  ]
}

export function toCsv(matrix: readonly (readonly string[])[]): string {
  const quoted = (cell: string) => (/[",\r\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell)
  return matrix.map(row => row.map(quoted).join(',')).join('\r\n')
}

export function toHtmlTable([head, ...rows]: readonly (readonly string[])[]): string {
  const table = document.createElement('table')
  const header = table.createTHead().insertRow()
  for (const name of head) {
    header.append(Object.assign(document.createElement('th'), { textContent: name }))
  }
  const body = table.createTBody()
  for (const cells of rows) {
    const row = body.insertRow()
    for (const cell of cells) row.insertCell().textContent = cell
  }
  return table.outerHTML
}

function toMarkdownTable([head, ...rows]: readonly (readonly string[])[]): string {
  const escaped = (cell: string) => cell.replace(/[\\|]/g, '\\$&').replace(/\r\n?|\n/g, '<br>')
  const line = (cells: readonly string[]) => `| ${cells.map(escaped).join(' | ')} |`
  return [line(head), `| ${head.map(() => '---').join(' | ')} |`, ...rows.map(line)].join('\n')
}

/** What a table shows, as text. */
export function buildContent(
  snapshot: Pick<GridSnapshot, 'fields' | 'records'>,
  format: ContentFormat,
): string {
  const matrix = buildCsvMatrix(snapshot)
  if (!matrix[0].length) return ''
  if (format === 'html') return toHtmlTable(matrix)
  return format === 'markdown' ? toMarkdownTable(matrix) : toTabularText(matrix)
}
