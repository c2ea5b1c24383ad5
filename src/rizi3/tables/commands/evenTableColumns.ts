import type { Editor } from '@tiptap/core'
import { resolveTable } from '../operations/resolveTable.ts'

/** The least width of a column, in px. */
export const MIN_COLUMN_WIDTH = 50

/** Shares the table's width out among its columns. */
export function evenTableColumns(editor: Editor, tablePos?: number | null): boolean {
  const table = editor.isEditable ? resolveTable(editor, tablePos) : null
  if (!table) return false
  const { node, start, map, pos } = table
  const stored: number[] = node
    .firstChild!.content.content.flatMap(cell => (cell.attrs.colwidth ?? []) as number[])
    .filter(width => width > 0)
  const total =
    stored.length === map.width ? stored.reduce((sum, width) => sum + width) : renderedWidth(editor, pos)
  if (!(total > 0)) return false
  const width = Math.max(MIN_COLUMN_WIDTH, Math.floor(total / map.width))
  const { tr } = editor.state
  for (const cell of new Set(map.map)) {
    const { colspan, colwidth } = node.nodeAt(cell)!.attrs
    const even = Array.from({ length: colspan }, () => width)
    if (String(colwidth) !== String(even)) tr.setNodeAttribute(start + cell, 'colwidth', even)
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return true
}

function renderedWidth(editor: Editor, pos: number): number {
  const dom = editor.view.nodeDOM(pos)
  return dom instanceof Element ? (dom.querySelector('table')?.getBoundingClientRect().width ?? 0) : 0
}
