import { Fragment, type Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { unmatchedRuns } from '../../../common/unmatchedRuns.ts'
import { stepMapsBetween } from '../../editing/content/stepMapsBetween.ts'

/** Makes the transaction's document the same as `next`. It replaces only what differs, so that carets stay on their words. */
export function replaceDifferences(tr: Transaction, next: Node): Transaction {
  /** How much longer the ranges before are now. From the first on, what stands before a range is as in `next`. */
  let shift = 0
  for (const map of stepMapsBetween(tr.doc, next).reverse())
    map.forEach((oldStart, oldEnd, newStart, newEnd) => {
      const start = oldStart + shift
      shift += newEnd - newStart - (oldEnd - oldStart)
      const older = partsIn(tr.doc.slice(start, start + oldEnd - oldStart).content)
      const newer = partsIn(next.slice(start, start + newEnd - newStart).content)
      // A line may differ before and after the word in which the caret is.
      for (const { fromA, toA, fromB, toB } of unmatchedRuns(older, newer, PARTS)) {
        const from = start + Fragment.from(newer.slice(0, fromB)).size
        replaceRange(
          tr,
          next,
          from,
          Fragment.from(older.slice(fromA, toA)),
          Fragment.from(newer.slice(fromB, toB)),
        )
      }
    })
  // Step maps say nothing of attributes.
  next.descendants((node, pos) => {
    if (!node.isText && !tr.doc.nodeAt(pos)!.sameMarkup(node)) tr.setNodeMarkup(pos, undefined, node.attrs)
  })
  return tr
}

const PARTS = {
  isSame: (one: Node, other: Node) => one.eq(other),
  keyOf: (part: Node) => part.textContent || part.type.name,
}

/** Blocks, or the words of a line. */
const partsIn = ({ content }: Fragment): Node[] =>
  content.flatMap(node =>
    node.isText
      ? Array.from(node.text!.matchAll(/\w+|\W/gu), ({ 0: word, index }) =>
          node.cut(index, index + word.length),
        )
      : [node],
  )

function replaceRange(tr: Transaction, next: Node, from: number, older: Fragment, newer: Fragment) {
  const start = older.findDiffStart(newer)
  if (start === null) return
  const { a, b } = older.findDiffEnd(newer)!
  const overlap = Math.max(0, start - Math.min(a, b))
  tr.replace(from + start, from + a + overlap, next.slice(from + start, from + b + overlap))
}
