import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { placeCaretBehind } from '../keyboard/gapCursor.ts'
import { pageSelection } from '../selection/pageSelection.ts'

/** Drops what is selected, in the editor and in the page. The focus stays where it is, and the caret of whoever is writing. */
export function clearEditorSelection(editor: Editor | null | undefined) {
  if (!editor || editor.isDestroyed) return
  const { view } = editor
  collapseSelection(view)
  // Without a caret, the browser would put the next letter at the top of the memo.
  const isWriting = view.hasFocus() && view.dom.isContentEditable
  if (!isWriting && view.dom.contains(pageSelection(view)?.anchorNode ?? null))
    view.dom.ownerDocument.getSelection()?.removeAllRanges()
}

/** Leaves a caret at the end of what was selected. */
export function collapseSelection(view: EditorView) {
  const { selection, tr: transaction } = view.state
  if (selection.empty) return
  const last = selection instanceof NodeSelection ? selection : Selection.near(selection.$to, -1)
  if (last instanceof NodeSelection) placeCaretBehind(transaction, last.from)
  else transaction.setSelection(last)
  view.dispatch(transaction.setMeta('addToHistory', false))
}
