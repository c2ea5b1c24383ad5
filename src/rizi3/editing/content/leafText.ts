import type { Fragment, Node } from '@tiptap/pm/model'

/** What a leaf inside text reads as: a line break, a name, a date. Each node type says so itself. */
export function leafText(leaf: Node): string {
  return leaf.type.spec.toText?.({ node: leaf }) ?? ''
}

/** What blocks read as without any looks, line by line. */
export function plainText(content: Fragment): string {
  return content.textBetween(0, content.size, '\n', leafText)
}
