import type { CommandProps } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { TextSelection } from '@tiptap/pm/state'

/** Puts the caret behind the selection, so that a new block comes there and doesn't replace what is selected. */
export function leaveSelection({ tr }: CommandProps): boolean {
  const { $to } = tr.selection
  tr.setSelection($to.parent.inlineContent ? new TextSelection($to) : new GapCursor($to))
  return true
}
