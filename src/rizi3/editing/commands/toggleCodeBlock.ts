import type { Command } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { copiedText } from '../content/leafText.ts'
import { liftOutOfLists } from './liftOutOfLists.ts'

/**
 * Turns the selected lines into one code block, and a code block back into text. An item leaves its list for it. With
 * `takesWholeBlocks`, the list or quote around the lines becomes code as a whole. The table cell or column around them
 * stays, and so does whatever holds more than text.
 */
export const toggleCodeBlock =
  (takesWholeBlocks: boolean): Command =>
  props => {
    const { tr, state, dispatch, commands } = props
    const { codeBlock } = state.schema.nodes
    if (tr.selection.$from.parent.type === codeBlock) return commands.setNode('paragraph')

    if (!takesWholeBlocks) liftOutOfLists(props)
    const { $from, $to } = tr.selection
    const isOuter = (parent: Node) => parent === tr.doc || Boolean(parent.type.spec.isolating)
    const range = $from.blockRange($to, takesWholeBlocks ? isOuter : undefined)
    if (!range) return false
    const { parent, startIndex, endIndex, start, end } = range
    if (!parent.children.slice(startIndex, endIndex).every(holdsOnlyText)) return false
    if (!parent.canReplaceWith(startIndex, endIndex, codeBlock)) return false
    if (!dispatch) return true

    const text = copiedText(tr.doc.slice(start, end).content)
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
