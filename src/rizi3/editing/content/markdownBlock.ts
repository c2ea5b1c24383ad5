import type { Node, Schema } from '@tiptap/pm/model'
import type { Nodes } from 'mdast'

/** A part of a Markdown text, as the features get it that may know it for one of their blocks. */
export interface MarkdownBlock {
  node: Nodes
  /** The next two parts beside it. */
  following: readonly Nodes[]
  /** The part as it was written. */
  source: string
  /** The editor's that gets the text. Those of comments and meeting notes lack many blocks. */
  schema: Schema
}

export interface ReadBlock {
  node: Node
  /** How many of the following parts belong to the block, too. */
  consumed?: number
}

/** The words of a part, without any signs. */
export function markdownText(node: Nodes): string {
  if ('value' in node) return node.value
  return 'children' in node ? node.children.map(markdownText).join('') : ''
}

/** An id that was encoded for an address. People also write them by hand. */
export function decodedId(id: string): string {
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}
