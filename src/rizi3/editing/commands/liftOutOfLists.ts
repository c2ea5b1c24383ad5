import type { CommandProps } from '@tiptap/core'
import { liftListItem } from '@tiptap/pm/schema-list'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import { isListItem } from './listItemAround.ts'

/**
 * Takes the selected items out of every list around them, an item with its first line; the items below stay a list. The
 * framework's own way fails where such items exist. Anywhere else it does nothing, and the chain goes on.
 */
export function liftOutOfLists({ tr }: CommandProps): boolean {
  const take = ({ steps }: Transaction) => {
    for (const step of steps) tr.step(step)
  }
  for (;;) {
    const { doc, selection } = tr
    const { $from, $to } = selection
    const range = $from.blockRange($to)
    if (!range) return true
    const { parent, startIndex } = range
    const { type } = parent.type.isInGroup('list') ? parent.child(startIndex) : parent
    // A state of its own: commands for lists fail behind what the same transaction has changed.
    if (
      !isListItem(type.name) ||
      (type === parent.type && startIndex > 0) ||
      !liftListItem(type)(EditorState.create({ doc, selection }), take)
    )
      return true
  }
}
