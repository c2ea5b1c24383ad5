import { translate } from '../../shell/i18n.ts'
import { widthFor } from './databaseImages.ts'

interface PlacedCell {
  cell: HTMLTableCellElement
  /** The first column that it covers, from 0, and the one after its last. */
  start: number
  end: number
}

type CellGrid = Map<HTMLTableRowElement, PlacedCell[]>

/** Which columns each cell of a table covers. */
export function buildTableCellGrid(table: HTMLTableElement): CellGrid {
  const grid: CellGrid = new Map()
  const groups = new Set([...table.rows].map(row => row.parentElement!))
  for (const group of groups) {
    const rows = [...table.rows].filter(row => row.parentElement === group)
    /** For each column, the row from which it is free again. */
    const freeFrom: number[] = []
    for (const [index, row] of rows.entries()) {
      let column = 0
      grid.set(
        row,
        [...row.cells].map(cell => {
          while (freeFrom[column] > index) column++
          const start = column
          const end = start + Math.max(1, cell.colSpan)
          const free = cell.getAttribute('rowspan') === '0' ? rows.length : index + Math.max(1, cell.rowSpan)
          while (column < end) freeFrom[column++] = free
          return { cell, start, end }
        }),
      )
    }
  }
  return grid
}

/** The width of each column in pixels: as it is drawn, else as it is stored, else a share of the rest. */
export function resolveTableColumnWidths(table: HTMLTableElement): number[] {
  const columns = columnsOf(table)
  const widthOf = (element: Element) => element.getBoundingClientRect().width
  const widths = columns.map(widthOf)
  if (widths.every(width => width > 0)) return widths

  const cells = [...buildTableCellGrid(table).values()].flat()
  const fill = (column: number, width: number) => {
    if (column < widths.length && !(widths[column] > 0) && width > 0) widths[column] = width
  }
  for (const { cell, start, end } of cells) if (end - start === 1) fill(start, widthOf(cell))
  for (const [at, column] of columns.entries()) fill(at, Number.parseFloat(column.style.width))
  for (const { cell, start, end } of cells) {
    const stored = (cell.dataset.colwidth ?? cell.getAttribute('colwidth') ?? '').split(',').map(Number)
    if (stored.length === end - start) for (const [at, width] of stored.entries()) fill(start + at, width)
  }

  const total = widthOf(table)
  const known = sum(widths)
  const missing = widths.filter(width => !(width > 0)).length
  const share = total > known ? Math.max(1, (total - known) / missing) : 100
  const filled = widths.map(width => (width > 0 ? width : share))
  const factor = Math.max(1, total / sum(filled))
  return filled.map(width => width * factor)
}

/** Cuts a table between columns into tables that are no wider than the page. */
export function buildTableSegments(
  table: HTMLTableElement,
  widths: readonly number[],
  availableWidth: number,
): HTMLTableElement[] {
  const limit = Math.max(1, availableWidth)
  const capped = widths.map(width => Math.min(width, limit))
  const ranges: { from: number; to: number; width: number }[] = []
  for (const [column, width] of capped.entries()) {
    const last = ranges.at(-1)
    if (last && last.width + width <= limit) {
      last.to = column + 1
      last.width += width
    } else ranges.push({ from: column, to: column + 1, width })
  }

  const grid = buildTableCellGrid(table)
  const columns = columnsOf(table)
  return ranges.map(({ from, to, width }) => {
    const rebuild = (element: Element): Element => {
      if (element instanceof HTMLTableRowElement) {
        const row = element.cloneNode() as HTMLElement
        row.append(...cutCells(grid.get(element) ?? [], from, to, widths.length))
        return row
      }
      if (element instanceof HTMLTableSectionElement) return copyWith(element, [...element.rows].map(rebuild))
      if (element.tagName !== 'COLGROUP') return element.cloneNode(true) as Element
      const kept = columns.slice(from, to).map((column, at) => {
        const copy = column.cloneNode() as HTMLElement
        Object.assign(copy.style, { width: `${capped[from + at]}px`, minWidth: '' })
        return copy
      })
      return copyWith(element, kept)
    }
    const segment = copyWith(table, [...table.children].map(rebuild)) as HTMLTableElement
    Object.assign(segment.style, { width: `${width}px`, minWidth: '0', tableLayout: 'fixed' })
    return segment
  })
}

function cutCells(cells: readonly PlacedCell[], from: number, to: number, columns: number): Element[] {
  return cells
    .filter(({ start, end }) => start < to && end > from)
    .map(({ cell, start, end }) => {
      const copy = cell.cloneNode(true) as HTMLTableCellElement
      copy.colSpan = Math.min(end, to) - Math.max(start, from)
      copy.removeAttribute('data-colwidth')
      copy.removeAttribute('colwidth')
      copy.style.setProperty('min-width', '0px', 'important')
      if (from > 0 && start <= from) copy.style.borderLeft = '0'
      if (to < columns && end >= to) copy.style.borderRight = '0'
      return copy
    })
}

/** A block above each part of a table that says which one it is. A table in one piece needs none. */
export function createSegmentLabels(
  segments: readonly Element[],
  tableNumber: number,
  availableWidth: number,
  tableLabel: string,
): HTMLElement[] {
  if (segments.length < 2) return []
  return segments.map((_segment, at) => {
    const label = document.createElement('div')
    const part = `${at + 1}/${segments.length}`
    label.dataset.exportTableSegment = `${tableNumber}:${part}`
    label.textContent = `${tableLabel} ${tableNumber} · ${part}`
    label.style.cssText = `box-sizing:border-box;width:${Math.max(1, availableWidth)}px;margin:0 0 6px;padding:4px 8px;border-left:2px solid #94a3b8;background:#f1f5f9;color:#475569;font-size:11px;font-weight:600;line-height:1.4;text-align:left;break-after:avoid`
    return label
  })
}

/** Cuts each table that is wider than the page, or than its column or quote, into parts below each other. */
export function segmentWideTables(clone: Element, pageWidth: number): void {
  for (const [at, table] of [...clone.querySelectorAll('table')].entries()) {
    if (!columnsOf(table).length) continue
    const widths = resolveTableColumnWidths(table)
    const availableWidth = widthFor(table, pageWidth)
    // Browsers add up the widths of columns with tiny errors.
    if (sum(widths) <= availableWidth + 0.5) continue
    const segments = buildTableSegments(table, widths, availableWidth)
    const labels = createSegmentLabels(segments, at + 1, availableWidth, translate('editor.table.label'))
    for (const label of labels.slice(1)) label.style.marginTop = '12px'
    table.replaceWith(...segments.flatMap((segment, part) => [labels[part] ?? '', segment]))
  }
  for (const wrapper of clone.querySelectorAll<HTMLElement>('.tableWrapper')) {
    Object.assign(wrapper.style, { overflow: 'visible', width: '100%', marginLeft: '0', paddingInline: '0' })
  }
}

function columnsOf(table: HTMLTableElement): HTMLElement[] {
  return [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col')]
}

function copyWith(element: Element, children: Element[]): Element {
  const copy = element.cloneNode() as Element
  copy.append(...children)
  return copy
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, each) => total + each, 0)
