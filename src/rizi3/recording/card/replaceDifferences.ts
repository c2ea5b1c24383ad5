import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { stepMapsBetween } from '../../editing/content/stepMapsBetween.ts'

/** Makes the transaction's document the same as `next`. It replaces only what differs, so that carets stay on their words. */
export function replaceDifferences(tr: Transaction, next: Node): Transaction {
  /** How much longer the ranges before are now. From the first on, what stands before a range is as in `next`. */
  let shift = 0
  for (const map of stepMapsBetween(tr.doc, next).reverse())
    map.forEach((oldStart, oldEnd, newStart, newEnd) => {
      const from = oldStart + shift
      shift += newEnd - newStart - (oldEnd - oldStart)
      const older = tr.doc.slice(from, from + oldEnd - oldStart).content
      const newer = next.slice(from, from + newEnd - newStart).content
      const start = older.findDiffStart(newer)
      if (start === null) return
      const { a, b } = older.findDiffEnd(newer)!
      const overlap = Math.max(0, start - Math.min(a, b))
      tr.replace(from + start, from + a + overlap, next.slice(from + start, from + b + overlap))
    })
  // Step maps say nothing of attributes.
  next.descendants((node, pos) => {
    if (!node.isText && !tr.doc.nodeAt(pos)!.sameMarkup(node)) tr.setNodeMarkup(pos, undefined, node.attrs)
  })
  return tr
}
