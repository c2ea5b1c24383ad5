import type { Fragment, Node } from '@tiptap/pm/model'
import { spreadCells } from './spreadCells.ts'

/** What a leaf inside text reads as: a line break, a name, a date. Each node type says so itself. */
export function leafText(leaf: Node): string {
  return leaf.type.spec.toText?.({ node: leaf }) ?? ''
}

/** What blocks read as without any looks, line by line. */
export function plainText(content: Fragment, textOf = leafText): string {
  return content.textBetween(0, content.size, '\n', textOf)
}

/** In a copy, a formula reads as its source. Quotes and anchors of comments name it only. */
function copiedLeafText(leaf: Node): string {
  return leaf.type.spec.copiedText?.(leaf) || leafText(leaf)
}

/** The text of copied blocks. Cells of a row stand in one line: other programs read columns from the tabs between them. */
export function copiedText(content: Fragment): string {
  return content.firstChild?.isInline
    ? plainText(content, copiedLeafText)
    : linesOf(content.content).join('\n')
}

function linesOf(nodes: readonly Node[]): string[] {
  if (nodes[0]?.type.spec.tableRole === 'row') return linesOfRows(nodes.map(({ children }) => children))
  return nodes.flatMap(node => {
    if (node.isTextblock) return [plainText(node.content, copiedLeafText)]
    return node.isLeaf ? [copiedLeafText(node), node.attrs.desc].filter(Boolean) : linesOf(node.children)
  })
}

function linesOfRows(rows: readonly (readonly Node[])[]): string[] {
  const [cell, ...others] = rows.flat()
  if (cell && !others.length) return linesOf(cell.children)
  return spreadCells(rows).flatMap(cells => {
    const texts = cells.map(cell => (cell ? linesOf(cell.children) : ['']))
    return texts.length > 1
      ? texts.map(lines => lines.join(' ').replaceAll('\n', ' ')).join('\t')
      : texts.flat()
  })
}
