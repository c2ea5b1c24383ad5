import type { Editor } from '@tiptap/core'
import { useEffect, useState } from 'react'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { listenToScrolls } from '../../ui/scrolling/listenToScrolls.ts'
import { hasHeaderLine, type TableInfo, tableAt } from '../operations/resolveTable.ts'
import { pinnedHeaderBand, visibleBox } from '../view/stickyHeader.ts'

/** One dimension of a line, relative to the table's frame, in px. */
export interface Span {
  start: number
  size: number
}

/** Where a table's lines stand. */
export interface TableLayout {
  /** As much of them as a pinned header doesn't cover. */
  rows: Span[]
  columns: Span[]
  /** The part of the table's width that isn't scrolled out of its box. */
  visible: Span
  /** About the part of the table's height that is in sight: rows elsewhere need no handles. */
  sight: Span
  /** Where the handles of rows begin and the insert buttons behind them end: beside the table, as far as the page reaches. */
  sides: { left: number; right: number }
  /** The right borders of columns, without the parts inside merged cells. */
  borders: { column: number; from: number; to: number }[]
  hasHeaderRow: boolean
  isHeaderPinned: boolean
  hasHeaderColumn: boolean
}

/** The width of the handles of rows and the height of those of columns, in px. */
export const HANDLE_SIZE = 16
/** How far one can scroll, in px, before other rows get handles. */
const SIGHT_STEP = 400

/** The table that a frame shows. */
export function tableOfFrame({ view, state }: Editor, frame: HTMLElement): TableInfo | null {
  const body = frame.querySelector('tbody')
  return body && view.dom.contains(body) ? tableAt(state.doc, view.posAtDOM(body, 0) - 1) : null
}

export function measureTable(editor: Editor, frame: HTMLElement): TableLayout | null {
  const table = tableOfFrame(editor, frame)
  const wrapper = frame.querySelector('.tableWrapper')
  const element = frame.querySelector('table')
  if (!table || !wrapper || !element) return null
  const origin = frame.getBoundingClientRect()
  const box = element.getBoundingClientRect()
  const clip = wrapper.getBoundingClientRect()
  const header = pinnedHeaderBand(element)
  const rows = [...element.querySelector('tbody')!.children].map((row, index) => {
    const { top, bottom } = index === 0 && header ? header : row.getBoundingClientRect()
    const start = index > 0 && header ? Math.max(top, header.bottom) : top
    return { start: start - origin.top, size: Math.max(0, bottom - start) }
  })
  let start = box.left - origin.left
  const columns = columnWidths(element, box.width).map(size => {
    const column = { start, size }
    start += size
    return column
  })
  const left = Math.max(box.left, clip.left)
  const right = Math.min(box.right, clip.right)
  const page = visibleBox(frame)
  return {
    rows,
    columns,
    visible: { start: left - origin.left, size: right - left },
    sight: {
      start: Math.floor((page.top - origin.top) / SIGHT_STEP) * SIGHT_STEP,
      size: Math.ceil((page.bottom - page.top) / SIGHT_STEP + 1) * SIGHT_STEP,
    },
    sides: {
      left: Math.max(left - HANDLE_SIZE, page.left) - origin.left,
      right: Math.min(right + HANDLE_SIZE, page.right) - origin.left,
    },
    borders: bordersOf(table),
    isHeaderPinned: header !== null,
    hasHeaderRow: hasHeaderLine(table, 'row'),
    hasHeaderColumn: hasHeaderLine(table, 'column'),
  }
}

/** WebKit gives `col` elements no box, so their shares of the whole width count. */
function columnWidths(element: HTMLTableElement, whole: number): number[] {
  const columns = [...element.querySelectorAll<HTMLElement>(':scope > colgroup > col')]
  const widths = columns.map(
    column =>
      column.getBoundingClientRect().width || Number.parseFloat(column.style.width || column.style.minWidth),
  )
  const sum = widths.reduce((total, width) => total + width, 0)
  return widths.map(width => (width * whole) / sum)
}

function bordersOf({ map }: TableInfo) {
  const borders: TableLayout['borders'] = []
  for (let column = 0; column < map.width; column++) {
    let from = 0
    for (let row = 0; row <= map.height; row++) {
      const at = row * map.width + column
      const isInside = row < map.height && column < map.width - 1 && map.map[at] === map.map[at + 1]
      if (row < map.height && !isInside) continue
      if (row > from) borders.push({ column, from, to: row })
      from = row + 1
    }
  }
  return borders
}

/** The layout of a table, measured again when it changes its size or structure, or something scrolls. */
export function useTableLayout(editor: Editor, frame: HTMLElement): TableLayout | null {
  const [layout, setLayout] = useState(() => measureTable(editor, frame))
  useEffect(() => {
    let pending = 0
    const measure = () => {
      pending ||= requestAnimationFrame(() => {
        pending = 0
        if (editor.isDestroyed) return
        const next = measureTable(editor, frame)
        setLayout(before => (isEqualJson(before, next) ? before : next))
      })
    }
    let shown = tableOfFrame(editor, frame)?.map
    const follow = () => {
      const now = tableOfFrame(editor, frame)?.map
      if (now !== shown) measure()
      shown = now
    }
    const resizes = new ResizeObserver(measure)
    const table = frame.querySelector('table')
    if (table) resizes.observe(table)
    // In its box, or under a pinned header.
    const endScrolls = listenToScrolls(frame, measure)
    editor.on('update', follow)
    measure()
    return () => {
      cancelAnimationFrame(pending)
      resizes.disconnect()
      endScrolls()
      editor.off('update', follow)
    }
  }, [editor, frame])
  return layout
}

/** The line in sight at a place, or the nearest one, counting from the line `first`. */
export function lineAt(spans: readonly Span[], place: number, first = 0): number {
  const at = spans.findIndex(({ start, size }, line) => line >= first && size > 0 && place < start + size)
  return at < 0 ? spans.length - 1 : at
}
