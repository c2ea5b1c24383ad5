import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'

/**
 * Puts an inline atom, such as a mention, in place of a range, with a no-break space behind it and the caret after that.
 * Answers false and changes nothing in code, which holds plain text only.
 */
export function insertChip(
  transaction: Transaction,
  chip: Node,
  { from, to }: { from: number; to: number } = transaction.selection,
): boolean {
  const edges = [transaction.doc.resolve(from), transaction.doc.resolve(to)]
  if (edges.some(({ parent }) => parent.type.spec.code)) return false
  const content = Fragment.from([chip, chip.type.schema.text('\u00a0')])
  const earlier = transaction.steps.length
  transaction.replaceRange(from, to, new Slice(content, 0, 0))
  const end = transaction.mapping.slice(earlier).map(to)
  transaction.setSelection(Selection.near(transaction.doc.resolve(end), -1)).scrollIntoView()
  return true
}
