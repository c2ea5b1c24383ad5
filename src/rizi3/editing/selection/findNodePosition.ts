import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'

interface Wanted {
  editor: Editor | null | undefined
  /** This very node, not one that reads the same. */
  node?: Node | null
  nodePos?: number | null
}

/** Where a node stands in the memo, or else what stands at the position. */
export function findNodePosition({ editor, node, nodePos }: Wanted): { pos: number; node: Node } | null {
  const doc = editor?.state.doc
  if (!doc) return null
  let pos: number | undefined
  if (node)
    doc.descendants((each, at) => {
      if (each === node) pos ??= at
      return pos === undefined
    })
  pos ??= nodePos ?? -1
  const found = pos >= 0 && pos < doc.content.size ? doc.nodeAt(pos) : null
  return found && { pos, node: found }
}
