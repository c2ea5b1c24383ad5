import { repairDocument } from '../../editing/yjs/repairDocument.ts'

/** Takes marks off mentions, dates and formulas: y-tiptap stores those of text alone, and nobody else would see them. */
export const plainAtoms = () =>
  repairDocument('plainAtoms', ({ doc, tr: transaction }, change) => {
    for (const { newRange } of change?.ranges ?? [])
      doc.nodesBetween(newRange.from, newRange.to, (node, position) => {
        const isMarked = node.isInline && node.type.spec.atom && node.marks.length > 0
        if (isMarked) transaction.removeMark(position, position + node.nodeSize)
      })
    return transaction
  })
