import type { Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

/** Writes a node's content in the place of some of an element's children. */
export function writeBetween(
  binding: ProsemirrorBinding,
  parent: Y.XmlFragment,
  from: number,
  to: number,
  node: Node,
) {
  const children = childrenBetween(parent, from, to)
  updateYFragment(binding.doc, children, node, binding)
  binding.mapping.delete(children)
}

/** Some of an element's children, with the methods by which y-tiptap reads and writes them. */
export function childrenBetween(parent: Y.XmlFragment, from: number, to: number): Y.XmlFragment {
  const isPart: boolean = !(parent instanceof Y.XmlFragment)
  /** The last deletion, in whose place the next insertion belongs. */
  let deleted: { index: number; before: Y.Item | null } | undefined
  const part: Partial<Y.XmlFragment> = {
    toArray: () => parent.slice(from, to),
    get: index => parent.get(from + index),
    slice: (start = 0, end = to - from) => parent.slice(from + start, from + end),
    insert(index, content) {
      // Yjs would insert it before deleted blocks that stood above, and undo would bring those back below it.
      const before = deleted?.index === index ? deleted.before : lastBefore(parent, from + index)
      if (isPart) parent.insert(from + index, content)
      else parent.insertAfter(before, content)
      deleted = undefined
      to += content.length
    },
    delete(index, length = 1) {
      deleted = { index, before: (parent.get(from + index) as Y.XmlElement)._item!.left }
      parent.delete(from + index, length)
      to -= length
    },
  }
  return part as Y.XmlFragment
}

/** What stands directly before a child: what was deleted there, too. */
function lastBefore(parent: Y.XmlFragment, index: number): Y.Item | null {
  let before = index ? (parent.get(index - 1) as Y.XmlElement)._item : null
  let next = before ? before.right : parent._start
  while (next?.deleted) {
    before = next
    next = next.right
  }
  return before
}
