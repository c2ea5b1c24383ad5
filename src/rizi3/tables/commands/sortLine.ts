import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { isMerged } from '../operations/lineCells.ts'
import { type LineOrientation, lineCount, slotsOfLine, tableAt } from '../operations/resolveTable.ts'

const collator = new Intl.Collator(undefined, { sensitivity: 'base' })

const textOf = (cell: Node) => cell.textContent.trim()

/**
 * Sorts the cells of one row or column by their text, and no others with them. Header cells keep their places, and empty
 * cells come last.
 */
export function sortTableLine(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  index: number,
  direction: 'asc' | 'desc' = 'asc',
): boolean {
  const { doc, tr } = editor.state
  const table = editor.isEditable ? tableAt(doc, tablePos) : null
  if (!table || !(index >= 0 && index < lineCount(table, orientation))) return false
  const cells = slotsOfLine(table, { orientation, index }).map(cell => ({
    from: table.start + cell,
    node: table.node.nodeAt(cell)!,
  }))
  const sortable = cells.filter(({ node }) => node.type.spec.tableRole !== 'header_cell')
  if (cells.some(({ node }) => isMerged(node)) || sortable.length < 2) return false

  const sign = direction === 'asc' ? 1 : -1
  const sorted = sortable
    .map(({ node }) => node)
    .sort((one, other) => {
      const [a, b] = [textOf(one), textOf(other)]
      return a && b ? sign * collator.compare(a, b) : Number(!a) - Number(!b)
    })
  // From the last, so that the places of the others hold.
  for (const [at, { from, node }] of [...sortable.entries()].reverse()) {
    const { attrs, content, marks } = sorted[at]
    if (sorted[at] === node) continue
    // The cells stay, and what stands in them moves: colleagues may change rows and columns meanwhile.
    const { id, colwidth } = node.attrs
    tr.replaceWith(from, from + node.nodeSize, node.type.create({ ...attrs, id, colwidth }, content, marks))
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}
