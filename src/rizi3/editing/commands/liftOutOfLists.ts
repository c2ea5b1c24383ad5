import type { CommandProps } from '@tiptap/core'
import { liftListItem } from '@tiptap/pm/schema-list'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import { isListItem } from './listItemAround.ts'

/**
 * Takes the item whose first line holds the selection out of every list around it; the items below it stay a list. The
 * framework's own way fails where such items exist. Anywhere else it does nothing, and the chain goes on.
 */
export function liftOutOfLists({ tr }: CommandProps): boolean {
  const take = ({ steps }: Transaction) => {
    for (const step of steps) tr.step(step)
  }
  for (;;) {
    const { doc, selection } = tr
    const { $from, $to } = selection
    if (!$from.parent.isTextblock || !$from.sameParent($to) || $from.index(-1) > 0) return true
    const { type } = $from.node(-1)
    // A state of its own: commands for lists fail behind what the same transaction has changed.
    if (!isListItem(type.name) || !liftListItem(type)(EditorState.create({ doc, selection }), take))
      return true
  }
}
