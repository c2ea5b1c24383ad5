import type { Editor } from '@tiptap/core'
import { startComment } from '../../collab/anchors/commentServices.ts'
import { createSelectionCommentAnchor } from '../../collab/anchors/selectionAnchor.ts'
import { leafText } from '../../editing/content/leafText.ts'
import { selectedPart } from '../../editing/content/selectedPart.ts'
import { collapseSelection } from '../../editing/focus/clearEditorSelection.ts'

/** Begins a comment on what is selected, for readers too. */
export function commentOnSelection(editor: Editor) {
  const part = selectedPart(editor)
  const anchor = part && createSelectionCommentAnchor(editor, part)
  if (!anchor) return
  startComment(editor, anchor, editor.state.doc.textBetween(part.from, part.to, ' ', leafText))
  collapseSelection(editor)
}
