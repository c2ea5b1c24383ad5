import { escapeHtml } from '../../../../common/escapeHtml.ts'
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

function toHtmlTable([head, ...rows]: readonly (readonly string[])[]): string {
  const line = (cells: readonly string[], tag: string) =>
    `<tr><${tag}>${cells.map(escapeHtml).join(`</${tag}><${tag}>`)}</${tag}></tr>`
  const body = rows.map(cells => line(cells, 'td')).join('')
  return `<table><thead>${line(head, 'th')}</thead><tbody>${body}</tbody></table>`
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
