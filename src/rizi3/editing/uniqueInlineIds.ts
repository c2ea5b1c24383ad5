import type { NodeType } from '@tiptap/pm/model'
import { createBlockId } from './blockIds.ts'
import { repairDocument } from './yjs/repairDocument.ts'

/** Gives copies of an inline node a new id, so that changing a copy leaves the original alone. */
export function uniqueInlineIds(type: NodeType) {
  return repairDocument(`unique-${type.name}`, (state, change) => {
    // Whoever makes a copy gives it its id.
    if (!change) return null
    const written: { id: string; position: number }[] = []
    for (const { newRange } of change.ranges)
      state.doc.nodesBetween(newRange.from, newRange.to, (node, position) => {
        const isNew = position >= newRange.from && position < newRange.to
        if (isNew && node.type === type) written.push({ id: node.attrs.id, position })
      })
    if (!written.length) return null

    const taken = new Set<string>()
    state.doc.descendants((node, position) => {
      if (node.type === type && !written.some(copy => copy.position === position)) taken.add(node.attrs.id)
    })
    const transaction = state.tr
    for (const { id, position } of written) {
      if (!id || taken.has(id)) transaction.setNodeAttribute(position, 'id', createBlockId())
      else taken.add(id)
    }
    return transaction
  })
}
