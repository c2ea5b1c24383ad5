import type { Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { withClientId } from './withClientId.ts'

/** Nearly all client ids are greater: they are random numbers below 2 ** 32. */
export const SMALL_IDS = 2 ** 24

const earlyIds = new WeakMap<Y.Doc, number>()

/**
 * Writes cells into the Y.Doc that became header cells, or plain ones. Yjs can't rename elements, so they are written anew:
 * each right behind its old one, where a column that a colleague adds meanwhile stays between the same cells. Left to
 * itself, y-tiptap writes all of them before the first. Returns whether there were any.
 */
export function keepCellPlaces(binding: ProsemirrorBinding, changed: Y.XmlFragment, shown: Node): boolean {
  const children = changed.toArray() as Y.XmlElement[]
  if (shown.inlineContent || children.length !== shown.childCount) return false
  let isRenamed = false
  for (const [at, child] of children.entries()) {
    const node = shown.child(at)
    if (binding.mapping.get(child) === node) continue
    if (child.nodeName === node.type.name) {
      if (keepCellPlaces(binding, child, node)) isRenamed = true
    } else if (shown.type.spec.tableRole === 'row' && child.getAttribute('id') === node.attrs.id) {
      const renamed = new Y.XmlElement(node.type.name)
      writeFirst(binding.doc, () => changed.insert(at + 1, [renamed]))
      binding.mapping.delete(child)
      changed.delete(at, 1)
      updateYFragment(binding.doc, renamed, node, binding)
      isRenamed = true
    }
  }
  // y-tiptap would find the element as it is shown, and go on with the nodes that it knew inside.
  if (isRenamed) binding.mapping.delete(changed)
  return isRenamed
}

/** Writes before what others insert in the same place. */
function writeFirst(yDoc: Y.Doc, write: () => void) {
  const early = earlyIds.get(yDoc) ?? Math.floor(Math.random() * SMALL_IDS)
  earlyIds.set(yDoc, early)
  withClientId(yDoc, Math.min(yDoc.clientID, early), write)
}
