import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import { findBlockPosById } from './cardElement.ts'

/** Puts the caret beside a card that is selected, wherever it stands by now. */
export function deselectCard(editor: Editor, id: string, type: string) {
  const position = findBlockPosById(editor, id, type)
  if (position !== null) deselectCardAt(editor, position)
}

/** Puts the caret into the text behind a selected card, else before it. */
export function deselectCardAt(editor: Editor, position: number) {
  const { selection, doc, tr: transaction } = editor.state
  if (!(selection instanceof NodeSelection) || selection.from !== position) return
  const next =
    Selection.findFrom(doc.resolve(selection.to), 1, true) ?? Selection.findFrom(selection.$from, -1, true)
  if (next) editor.view.dispatch(transaction.setSelection(next))
}
