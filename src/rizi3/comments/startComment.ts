import type { Editor } from '@tiptap/core'
import { buildModuleCommentAnchor } from '../blocks/actions/buildModuleCommentAnchor.ts'
import { resolveAnchorRanges } from '../collab/anchors/anchorParts.ts'
import { getAnchorText } from '../collab/anchors/anchorText.ts'
import type { CommentServices } from '../collab/anchors/commentServices.ts'
import { createSelectionCommentAnchor } from '../collab/anchors/selectionAnchor.ts'
import { isFeatureEnabled } from '../shell/config/features.ts'
import { getHostProps } from '../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../shell/config/modes.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { useCommentViewStore } from '../shell/layoutStore.ts'
import { CommentEditorType, openCommentInput } from './input/openCommentInput.ts'
import { beginPendingComment } from './threads/pendingComment.ts'

/** How the rest of the editor comments on things. */
export const commentServices: CommentServices = {
  isCommentAvailable(editor) {
    const { editor: open, compatBlocked } = useEditorStore.getState()
    return (
      editor === open &&
      !compatBlocked &&
      !areCommentsHidden() &&
      isFeatureEnabled('SELECT_COMMENT') &&
      getCurrentMemoId() !== ''
    )
  },
  areCommentsHidden,
  subscribe(changed) {
    const ends = [useEditorStore.subscribe(changed), useCommentViewStore.subscribe(changed)]
    return () => {
      for (const end of ends) end()
    }
  },
  openBlockComment(editor, position, type, cardId) {
    const comment = buildModuleCommentAnchor(editor, position, type, cardId)
    if (comment) commentServices.startComment(editor, comment.anchor, comment.anchorText)
    return comment !== null
  },
  startComment(_editor, anchor, anchorText) {
    beginPendingComment({ anchor, anchorText })
    if (!getHostProps()?.isPC)
      openCommentInput({ type: 'create', editorType: CommentEditorType.SELECT, anchor, anchorText })
  },
}

function areCommentsHidden(): boolean {
  return useCommentViewStore.getState().commentsHidden
}

/** Begins a comment on what is selected. */
export function commentOnSelection(editor: Editor) {
  const { selection, doc } = editor.state
  const anchor = selection.empty ? null : createSelectionCommentAnchor(editor)
  if (!anchor) return
  const anchorText = getAnchorText(doc, resolveAnchorRanges(editor, anchor), ' ', anchor)
  commentServices.startComment(editor, anchor, anchorText)
  editor.commands.setTextSelection(selection.to)
}
