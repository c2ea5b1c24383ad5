import type { CommandProps } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { TextSelection } from '@tiptap/pm/state'

/**
 * Puts the caret behind the selection, so that a new block comes there and doesn't replace what is selected. Code is left as
 * a whole: the block would divide it.
 */
export function leaveSelection({ tr }: Pick<CommandProps, 'tr'>): boolean {
  const { $to } = tr.selection
  const $end = $to.parent.type.spec.code ? tr.doc.resolve($to.after()) : $to
  tr.setSelection($end.parent.inlineContent ? new TextSelection($end) : new GapCursor($end))
  return true
}
