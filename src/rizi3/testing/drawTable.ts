import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'

/** Draws the first table of a document as `openTable` reads it. '?' stands where no cell is. */
export function drawTable(doc: Node): string {
  let table: Node | undefined
  doc.descendants(node => {
    if (node.type.name === 'table') table ??= node
    return !table
  })
  if (!table) return ''
  const { map, width } = TableMap.get(table)
  const letters = map.map(cell => {
    const node = cell ? table!.nodeAt(cell)! : null
    if (!node) return '?'
    const text = node.textContent || '.'
    return node.type.name === 'tableHeader' ? (text === '.' ? '#' : text.toUpperCase()) : text
  })
  const rows = Array.from({ length: table.childCount }, (_, row) =>
    letters.slice(row * width, (row + 1) * width).join(''),
  )
  return rows.join('/')
}
