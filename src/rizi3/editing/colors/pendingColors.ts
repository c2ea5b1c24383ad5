import type { Editor } from '@tiptap/core'
import { MEMO_ACTIONS } from '../actions.ts'
import { selectEnclosingBlockText } from '../selection/selectEnclosingBlockText.ts'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'

/** The colours that a person chose last in an editor. Null takes a colour away; one that is missing was never chosen. */
export interface PendingColors {
  textColor?: string | null
  highlightColor?: string | null
}

const chosen = new WeakMap<Editor, PendingColors>()

/** The record may be written to: it is what `applyPendingColors` applies. */
export function getPendingColors(editor: Editor): PendingColors {
  const colors = chosen.get(editor) ?? {}
  chosen.set(editor, colors)
  return colors
}

/** Colours what is selected as the last time, else the text around the caret. In an empty line, what is typed next. */
export function applyPendingColors(editor: Editor): boolean {
  const { textColor, highlightColor } = getPendingColors(editor)
  if (!editor.isEditable || (textColor === undefined && highlightColor === undefined)) return false
  selectEnclosingBlockText(editor)
  return asOneUndoStep(editor, () => {
    let chain = editor.chain().focus()
    if (textColor !== undefined) chain = MEMO_ACTIONS.textColor.run(chain, textColor ?? undefined)
    if (highlightColor !== undefined) chain = MEMO_ACTIONS.highlight.run(chain, highlightColor ?? undefined)
    return chain.run()
  })
}
