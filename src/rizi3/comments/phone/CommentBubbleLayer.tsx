import type { Editor } from '@tiptap/core'
import { useEffect, useRef, useState } from 'react'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { CommentBubbles } from '../rail/CommentBubbles.tsx'
import { extentOf, useLiveThreads } from '../threads/liveThreads.ts'
import { endPendingComments, getPendingComments, usePendingComments } from '../threads/pendingComment.ts'
import {
  closeSelectCommentList,
  noteOwnChange,
  openRequestedList,
  openSelectCommentListFor,
  publishSelectCommentList,
} from './selectCommentList.ts'

/** The numbers of comments beside the text of the native app, which shows the threads and the input itself. */
export function CommentBubbleLayer({ editor }: { editor: Editor }) {
  const [layer, setLayer] = useState<HTMLElement | null>(null)
  const { live } = useLiveThreads()
  const [pending] = usePendingComments(state => state.pending)
  const latest = useRef(live)
  latest.current = live

  useEffect(() => {
    publishSelectCommentList(editor, live)

    // The new thread has arrived.
    const [begun] = getPendingComments()
    const written = begun && extentOf(begun.id)
    const isThere = ({ thread }: (typeof live)[number]) => {
      const extent = extentOf(thread.id)
      return written && extent && extent.from <= written.from && written.to <= extent.to
    }
    if (written && live.some(isThere)) endPendingComments()
  }, [editor, live])

  // The host's input stays open: only its page knows what is written there.
  const isLost = pending?.isLost
  useEffect(() => {
    if (isLost) showHostToast(translate('memo.comment.text.unseen'))
  }, [isLost])

  useEffect(() => {
    const ends = [
      hostBus.on('editor.comment.close.input', () => endPendingComments()),
      hostBus.on('editor.comment.thread.change', noteOwnChange),
      hostBus.on('editor.select.comment.list.close', closeSelectCommentList),
      hostBus.on('editor.select.comment.list.get', request =>
        openRequestedList(editor, latest.current, request),
      ),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [editor])

  return (
    <div ref={setLayer} className="memo-comment-bubbles" data-export-exclude="">
      <CommentBubbles
        editor={editor}
        layer={layer}
        onOpen={({ threadIds }) => openSelectCommentListFor(live, threadIds)}
      />
    </div>
  )
}
