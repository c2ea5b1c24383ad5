import type { CommandProps, Range } from '@tiptap/core'
import { liftListItem } from '@tiptap/pm/schema-list'
import { EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isListItem } from './listItemAround.ts'

/**
 * Takes the selected items out of every list around them, an item with its first line; the items below stay a list. Tiptap's
 * own command fails where such items exist. Anywhere else it does nothing, and the chain goes on.
 */
export function liftOutOfLists({ tr }: CommandProps): boolean {
  let steps: number
  // The items below may be selected, too, and stand in lists of their own now.
  do {
    steps = tr.steps.length
    // From the last one up, which leaves the places of the others.
    for (const part of selectedParts(tr)) liftItems(tr, part)
  } while (tr.steps.length > steps)
  return true
}

/** What is selected in each of the outermost lists, the last one first. Selected cells are ranges of their own. */
function selectedParts({ doc, selection }: Transaction): Range[] {
  const parts: Range[] = []
  for (const { $from, $to } of selection.ranges)
    doc.nodesBetween($from.pos, $to.pos, (node, position) => {
      const isList = node.type.isInGroup('list')
      if (isList)
        parts.push({
          from: Math.max(position + 1, $from.pos),
          to: Math.min(position + node.nodeSize - 1, $to.pos),
        })
      return !isList
    })
  return parts.sort((one, other) => other.from - one.from)
}

function liftItems(tr: Transaction, { from, to }: Range) {
  const { selection } = tr
  if (from === selection.from && to === selection.to) return liftSelectedItems(tr)
  const earlier = tr.mapping.maps.length
  liftSelectedItems(tr.setSelection(TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(to))))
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
