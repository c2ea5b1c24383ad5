import type { Editor } from '@tiptap/core'
import { resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import { createSelectionCommentAnchor } from '../../collab/anchors/selectionAnchor.ts'
import { getUngrantedSelectionRange } from '../../editing/focus/editGrant.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { beginPendingComment } from '../threads/pendingComment.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** The host's own button for a comment on the selection asks what that belongs to. */
    'editor.comment.anchor.get': { requestId?: string; anchor?: CommentAnchor }
  }
  interface ToHost {
    'editor.comment.anchor.get': { requestId?: string; anchor: CommentAnchor | null; anchorText: string }
  }
}

/** Tells the host the place of a comment on the selection, and keeps that place until the comment is there. */
export function answerAnchorRequests(editor: Editor): () => void {
  return hostBus.on('editor.comment.anchor.get', (request, messageId) => {
    // The container's bus brings the page its own answers, too.
    if (request && 'anchorText' in request) return
    const { anchor, anchorText } = anchorOfSelection(editor)
    beginPendingComment(anchor && { anchor, anchorText })
    const requestId = request?.requestId ?? messageId
    hostBus.emit('editor.comment.anchor.get', { requestId, anchor, anchorText })
  })
}

function anchorOfSelection(editor: Editor): { anchor: CommentAnchor | null; anchorText: string } {
  const nothing = { anchor: null, anchorText: '' }
  if (editor.isDestroyed) return nothing
  if (!isCommentAvailable(editor)) {
    showHostToast(translate('memo.comment.unable.label'))
    return nothing
  }
  const ungranted = getUngrantedSelectionRange(editor)
  const range = ungranted === null ? editor.state.selection : ungranted
  if (!range || range.from === range.to) return nothing
  const anchor = createSelectionCommentAnchor(editor, range)
  if (!anchor) return nothing
  return { anchor, anchorText: getAnchorText(editor.state.doc, resolveAnchorRanges(editor, anchor), '\n') }
}
