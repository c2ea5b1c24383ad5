import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'

/** Every position in the lines of a memo. */
export function positionsInLines(doc: Node): number[] {
  const positions: number[] = []
  doc.descendants((node, position) => {
    for (let at = 0; node.isTextblock && at <= node.content.size; at++) positions.push(position + 1 + at)
  })
  return positions
}

/** Moves the outermost block around a position between two others, or to an end of the memo. `gap` counts around. */
export function moveBlock({ doc, tr }: EditorState, position: number, gap: number): Transaction {
  const $position = doc.resolve(position)
  tr.delete($position.before(1), $position.after(1))
  const gaps = [0]
  tr.doc.forEach((child, at) => void gaps.push(at + child.nodeSize))
  return tr.insert(gaps[gap % gaps.length], $position.node(1))
}
