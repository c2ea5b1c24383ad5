import type { Fragment, Node } from '@tiptap/pm/model'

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
    : content.content.flatMap(linesOf).join('\n')
}

function linesOf(node: Node): string[] {
  if (node.type.spec.tableRole === 'row' && node.childCount > 1) {
    const cells = node.children.map(({ children, attrs }) => {
      const text = children.flatMap(linesOf).join(' ').replaceAll('\n', ' ')
      return text + '\t'.repeat(attrs.colspan - 1)
    })
    return [cells.join('\t')]
  }
  if (node.isTextblock) return [plainText(node.content, copiedLeafText)]
  if (node.isLeaf) return [copiedLeafText(node)].filter(Boolean)
  return node.children.flatMap(linesOf)
}
