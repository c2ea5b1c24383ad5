import type { CommandProps, Range } from '@tiptap/core'
import { liftListItem } from '@tiptap/pm/schema-list'
import { EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isListItem } from './listItemAround.ts'

/**
 * Takes the selected items out of every list around them, an item with its first line; the items below stay a list. The
 * framework's own way fails where such items exist. Anywhere else it does nothing, and the chain goes on.
 */
export function liftOutOfLists({ tr }: CommandProps): boolean {
  let steps: number
  // The items below may be selected, too, and stand in lists of their own now.
  do {
    steps = tr.steps.length
    // From the last one up, which leaves the places of the others.
    for (const list of selectedLists(tr).reverse()) liftItems(tr, list)
  } while (tr.steps.length > steps)
  return true
}

/** The content of the outermost lists. */
function selectedLists({ doc, selection }: Transaction): Range[] {
  const lists: Range[] = []
  doc.nodesBetween(selection.from, selection.to, (node, position) => {
    const isList = node.type.isInGroup('list')
    if (isList) lists.push({ from: position + 1, to: position + node.nodeSize - 1 })
    return !isList
  })
  return lists
}

/** Lifts what is selected within a list. */
function liftItems(tr: Transaction, { from, to }: Range) {
  const { selection } = tr
  if (from <= selection.from && selection.to <= to) return liftSelectedItems(tr)
  const earlier = tr.mapping.maps.length
  const $from = tr.doc.resolve(Math.max(from, selection.from))
  const $to = tr.doc.resolve(Math.min(to, selection.to))
  liftSelectedItems(tr.setSelection(TextSelection.between($from, $to)))
  tr.setSelection(selection.map(tr.doc, tr.mapping.slice(earlier)))
}

function liftSelectedItems(tr: Transaction) {
  const take = ({ steps }: Transaction) => {
    for (const step of steps) tr.step(step)
  }
  for (;;) {
    const { doc, selection } = tr
    const { $from, $to } = selection
    const range = $from.blockRange($to)
    if (!range) return
    const { parent, startIndex } = range
    const { type } = parent.type.isInGroup('list') ? parent.child(startIndex) : parent
    // A state of its own: commands for lists fail behind what the same transaction has changed.
    if (
      !isListItem(type.name) ||
      (type === parent.type && startIndex > 0) ||
      !liftListItem(type)(EditorState.create({ doc, selection }), take)
    )
      return
  }
}
