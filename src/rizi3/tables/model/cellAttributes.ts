import type { Attributes } from '@tiptap/core'
import { TABLE_MAX_COLUMNS } from './limits.ts'

/** The attributes that clearing with reset puts back to their defaults. */
export const TABLE_CELL_ATTR_RESET = {
  backgroundColor: null,
  nodeVerticalAlign: null,
  nodeTextAlign: null,
}

/** What a cell has beside the `colwidth` that the table extension reads. */
export const CELL_ATTRIBUTES: Attributes = {
  colspan: {
    default: 1,
    validate: checkColspan,
    parseHTML: cell => readColspan(cell as HTMLTableCellElement),
  },
  rowspan: {
    default: 1,
    validate: checkRowspan,
    parseHTML: cell => readRowspan(cell as HTMLTableCellElement),
  },
  backgroundColor: {
    default: null,
    // The browser rewrites colours in a style; the data attribute keeps the chosen one as it is.
    parseHTML: cell => cell.dataset.backgroundColor || cell.style.backgroundColor || null,
    renderHTML: ({ backgroundColor }) =>
      backgroundColor && CSS_COLOR.test(backgroundColor)
        ? {
            'data-background-color': backgroundColor,
            style: `background-color: ${backgroundColor}; --cell-color: ${backgroundColor}`,
          }
        : {},
  },
  nodeTextAlign: alignment('text-align', ['left', 'center', 'right', 'justify']),
  nodeVerticalAlign: alignment('vertical-align', ['top', 'middle', 'bottom']),
}

/** Pasted tables may have more rows than `TABLE_MAX_ROWS`. prosemirror-tables counts up to this number. */
const MAX_ROWSPAN = 1000

function checkColspan(span: unknown) {
  checkSpan(span, TABLE_MAX_COLUMNS)
}

function checkRowspan(span: unknown) {
  checkSpan(span, MAX_ROWSPAN)
}

function checkSpan(span: unknown, most: number) {
  if (!Number.isInteger(span) || Number(span) < 1 || Number(span) > most)
    throw new RangeError(`No span of a cell: ${span}`)
}

/** A colour, and nothing that would end the declaration or load something. */
const CSS_COLOR = /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/a-z]*\)|var\(--[\w-]+\))$/i

function alignment(property: 'text-align' | 'vertical-align', sides: readonly string[]): Attributes[string] {
  const attribute = property === 'text-align' ? 'nodeTextAlign' : 'nodeVerticalAlign'
  const known = (side: string | null) => (side && sides.includes(side) ? side : null)
  return {
    default: null,
    parseHTML: cell =>
      known(cell.style.getPropertyValue(property)) ??
      known(cell.getAttribute(property === 'text-align' ? 'align' : 'valign')),
    renderHTML: ({ [attribute]: side }) => (known(side) ? { style: `${property}: ${side}` } : {}),
  }
}

/**
 * Pages write `colspan="100"` for "all columns". No cell spans more columns than another row of its table has, unless
 * it names a width for each of them, as our own tables do.
 */
function readColspan(cell: HTMLTableCellElement): number {
  const span = cell.colSpan
  if (!(span > 1)) return 1
  const widths = (cell.getAttribute('colwidth') ?? cell.dataset.colwidth)?.split(',').length
  if (widths === span && span <= TABLE_MAX_COLUMNS) return span
  const others = [...(cell.closest('table')?.rows ?? [])].filter(row => row !== cell.parentElement)
  return Math.max(1, Math.min(span, ...[Math.max(0, ...others.map(columnsOf))]))
}

/** A cell alone in its row says nothing about the table's width. */
function columnsOf({ cells }: HTMLTableRowElement): number {
  return cells.length > 1 ? [...cells].reduce((sum, { colSpan }) => sum + colSpan, 0) : 1
}

function readRowspan(cell: HTMLTableCellElement): number {
  if (cell.rowSpan === 1) return 1
  const rows = [...(cell.closest('table')?.rows ?? [])]
  const below = rows.length - rows.indexOf(cell.parentElement as HTMLTableRowElement)
  // 0 means: down to the end.
  return Math.max(1, Math.min(cell.rowSpan || below, below))
}
