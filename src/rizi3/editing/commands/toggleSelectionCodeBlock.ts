import type { CommandProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { leafText } from '../content/leafText.ts'

/**
 * Turns the selected blocks, whole lists and quotes with them, into one code block, and a code block back into text. The
 * table cell around them stays, and so does whatever holds more than text.
 */
export function toggleSelectionCodeBlock({ tr, state, dispatch, commands }: CommandProps): boolean {
  const { codeBlock } = state.schema.nodes
  const { $from, $to } = tr.selection
  if ($from.parent.type === codeBlock) return commands.setNode('paragraph')

  const range = $from.blockRange($to, parent => parent === tr.doc || Boolean(parent.type.spec.isolating))
  if (!range) return false
  const { parent, startIndex, endIndex, start, end } = range
  if (!parent.children.slice(startIndex, endIndex).every(holdsOnlyText)) return false
  if (!parent.canReplaceWith(startIndex, endIndex, codeBlock)) return false
  if (!dispatch) return true

  const text = tr.doc.textBetween(start, end, '\n', leafText)
  const { id } = parent.child(startIndex).attrs
  tr.replaceWith(start, end, codeBlock.create({ id }, text ? state.schema.text(text) : null))
  tr.setSelection(Selection.near(tr.doc.resolve(start + 1 + text.length)))
  return true
}

export function holdsOnlyText(block: Node): boolean {
  return (
    !block.isAtom && !block.type.spec.isolating && (block.isTextblock || block.children.every(holdsOnlyText))
  )
}
