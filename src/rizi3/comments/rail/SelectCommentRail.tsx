import type { Editor } from '@tiptap/core'
import { ChevronsRight, MessageSquareText } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { revealFoldedPos } from '../../editing/headings/revealFoldedPos.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { CommentCard } from '../cards/CommentCard.tsx'
import { openHighlight } from '../highlights/commentHighlights.ts'
import { CommentInput, type CommentSendPayload } from '../input/CommentInput.tsx'
import { commentDrafts } from '../threads/commentDrafts.ts'
import type { CommentThread } from '../threads/commentRecords.ts'
import { extentOf, useLiveThreads } from '../threads/liveThreads.ts'
import {
  endPendingComment,
  getPendingComments,
  type PendingComment,
  usePendingComments,
} from '../threads/pendingComment.ts'
import {
  createThread,
  deleteThreadComment,
  replyThread,
  resolveThread,
  toggleThreadLike,
  toSelectCommentItem,
  updateThreadComment,
} from '../threads/selectComments.ts'
import { CommentBubbles } from './CommentBubbles.tsx'
import { layoutCommentCards } from './layoutCommentCards.ts'
import { selectThread, useRailState } from './railState.ts'
import styles from './SelectCommentRail.css?inline'
import { useCommentSlotPositions } from './useCommentSlotPositions.ts'
import { useRailOverscroll } from './useRailOverscroll.ts'

addStyles(styles)

const COLLAPSED_HEIGHT = 168
/** Between two cards, in px. */
const GAP = 12

/** Below this width of the page, the rail covers the text instead of narrowing it. In px. */
const LEAST_WIDTH = 900
/** The rail's header covers so much of the cards below it, in px. */
const HEADER_HEIGHT = 44

/** The comment threads beside the text, each at the height of its content. */
export function SelectCommentRail({ editor, scroller }: Pick<FrameProps, 'editor' | 'scroller'>) {
  const translate = useTranslate()
  const { live } = useLiveThreads()
  const { pending } = usePendingComments()
  const { selectedId, collapsed } = useRailState()
  const isNarrow = useIsNarrow(scroller)
  const isCollapsed = collapsed ?? isNarrow
  const [rail, setRail] = useState<HTMLElement | null>(null)

  const ids = [...live.map(({ thread }) => thread.id), ...pending.map(({ id }) => id)]
  const anchorTops = useCommentSlotPositions(editor, isCollapsed ? [] : ids, rail)
  const activeId = selectedId !== null && ids.includes(selectedId) ? selectedId : null
  const { tops, slotRef, stackTop, stackBottom } = useCardTops(anchorTops, ids, activeId)
  const { offset, reset } = useRailOverscroll(rail, stackTop, stackBottom, !isCollapsed, HEADER_HEIGHT)

  const newestId = pending.at(-1)?.id
  useEffect(() => {
    if (newestId) selectThread(newestId)
  }, [newestId])
  useEffect(() => openHighlight(editor.view, activeId), [editor, activeId])
  // A new comment or a click on commented text must be seen. Afterwards a covered text comes back.
  useEffect(() => {
    reset()
    if (activeId || isNarrow) useRailState.setState({ collapsed: activeId ? false : null })
  }, [activeId, isNarrow, reset])

  if (!ids.length) return null
  const title = translate('memo.comment.select.title')
  const looks = ['memo-comment-rail', isCollapsed && 'is-collapsed', isNarrow && 'is-floating']
  const frame = {
    ref: setRail,
    className: looks.filter(Boolean).join(' '),
    'data-select-comment-rail': '',
    'data-export-exclude': '',
    'aria-label': title,
  }
  if (isCollapsed) {
    return (
      <aside {...frame}>
        <IconButton
          icon={MessageSquareText}
          label={title}
          onClick={() => useRailState.setState({ collapsed: false })}
        />
        <CommentBubbles
          editor={editor}
          layer={rail}
          onOpen={({ threadIds }) => openThread(editor, threadIds[0])}
        />
      </aside>
    )
  }
  const slot = (id: string, children: ReactNode) => (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside are reached by the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      key={id}
      ref={slotRef(id)}
      data-slot-id={id}
      className={`memo-comment-slot ${id === activeId ? 'is-active' : ''}`}
      // Not `visibility: hidden`: a new comment takes the focus, perhaps before its place is known.
      style={{ top: tops.get(id) ?? 0, opacity: tops.has(id) ? undefined : 0 }}
      onClick={() => openThread(editor, id)}
    >
      {children}
    </div>
  )
  return (
    <aside {...frame}>
      <header>
        {title} ({live.length})
        <IconButton
          icon={ChevronsRight}
          label={translate('common.collapse.label')}
          data-size="small"
          onClick={() => {
            selectThread(null)
            useRailState.setState({ collapsed: true })
          }}
        />
      </header>
      <div
        className="memo-comment-track"
        style={{ transform: offset ? `translateY(${-offset}px)` : undefined }}
      >
        {pending.map(comment => slot(comment.id, <NewThread comment={comment} />))}
        {live.map(({ thread, text }) =>
          slot(thread.id, <Thread thread={thread} quote={text} isOpen={thread.id === selectedId} />),
        )}
      </div>
    </aside>
  )
}

function useIsNarrow(scroller: FrameProps['scroller']): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(() => setNarrow(element.clientWidth < LEAST_WIDTH))
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])
  return isNarrow
}

/** Opens a thread and brings its content into sight. */
function openThread(editor: Editor, id: string) {
  if (useRailState.getState().selectedId === id) return
  selectThread(id)
  const extent = extentOf(id)
  if (extent) revealFoldedPos(editor, extent.from)
}

/** Places the cards so that none covers another, whatever height each has. */
function useCardTops(
  anchorTops: ReadonlyMap<string, number>,
  ids: readonly string[],
  activeId: string | null,
) {
  const [heights, setHeights] = useState<ReadonlyMap<string, number>>(new Map())
  const elements = useRef(new Map<Element, string>())
  const observer = useRef<ResizeObserver>(undefined)
  observer.current ??= new ResizeObserver(entries => {
    setHeights(before => {
      const after = new Map(before)
      for (const { target } of entries) {
        const id = elements.current.get(target)
        if (id) after.set(id, (target as HTMLElement).offsetHeight)
      }
      return after
    })
  })
  useEffect(() => () => observer.current?.disconnect(), [])

  const refs = useRef(new Map<string, (element: HTMLElement | null) => void>())
  const slotRef = useCallback((id: string) => {
    let ref = refs.current.get(id)
    if (!ref) {
      let current: HTMLElement | null = null
      ref = element => {
        if (current) {
          observer.current!.unobserve(current)
          elements.current.delete(current)
        }
        current = element
        if (!element) return
        elements.current.set(element, id)
        observer.current!.observe(element)
      }
      refs.current.set(id, ref)
    }
    return ref
  }, [])

  const key = ids.join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ids change with their key
  const tops = useMemo(() => {
    const cards = ids.flatMap((id, order) => {
      const anchorY = anchorTops.get(id)
      return anchorY === undefined ? [] : { id, anchorY, height: heights.get(id) ?? 0, order }
    })
    return belowHeader(layoutCommentCards(cards, activeId, GAP), heights)
  }, [anchorTops, heights, activeId, key])
  const stackTop = Math.min(...tops.values())
  const stackBottom = Math.max(...[...tops].map(([id, top]) => top + (heights.get(id) ?? 0)))
  return { tops, slotRef, stackTop, stackBottom }
}

/** Moves down what would lie under the rail's header, and as much of the rest as that needs. */
function belowHeader(tops: ReadonlyMap<string, number>, heights: ReadonlyMap<string, number>) {
  let floor = HEADER_HEIGHT
  const inOrder = [...tops].sort(([, one], [, other]) => one - other)
  return new Map(
    inOrder.map(([id, wanted]) => {
      const top = Math.max(wanted, floor)
      floor = top + (heights.get(id) ?? 0) + GAP
      return [id, top]
    }),
  )
}

/** The input for a comment on something that has none yet. */
function NewThread({ comment: { id, anchorText } }: { comment: PendingComment }) {
  const slot = useRef<HTMLDivElement>(null)
  const draft = commentDrafts.get(id)

  async function send(payload: CommentSendPayload) {
    // The anchor may have moved while it was written.
    const latest = getPendingComments().find(pending => pending.id === id)
    if (latest && (await createThread(payload, latest.anchor, latest.anchorText))) endPendingComment(id)
  }

  /** Only an empty comment is given up when the focus goes elsewhere. */
  function leave({ relatedTarget }: FocusEvent) {
    const isElsewhere = relatedTarget instanceof Element && !slot.current?.contains(relatedTarget)
    if (isElsewhere && !commentDrafts.has(id)) endPendingComment(id)
  }

  return (
    <div ref={slot}>
      {anchorText && <blockquote className="memo-comment-quote">{anchorText}</blockquote>}
      <CommentInput
        initialContent={draft?.content}
        initialAttachments={draft?.attachments}
        uploadKey={draft?.uploadKey}
        autoFocus
        defaultExpanded
        onSend={send}
        onCancel={() => endPendingComment(id)}
        onBlur={leave}
        onDraft={draft => commentDrafts.keep(id, draft)}
      />
    </div>
  )
}

function Thread({ thread, quote, isOpen }: { thread: CommentThread; quote: string; isOpen: boolean }) {
  const { editingId, replyingId } = useRailState()
  const [sent, setSent] = useState(0)
  const { id, comments } = thread

  function endReply() {
    commentDrafts.delete(id)
    useRailState.setState({ replyingId: null })
    setSent(count => count + 1)
  }

  const draft = commentDrafts.get(id)
  return (
    <div className="memo-comment-thread">
      {comments.map((comment, at) => (
        <CommentCard
          key={comment.id}
          comment={toSelectCommentItem(comment, thread, at === 0 && thread.canResolve)}
          active={comment.id === editingId}
          isWeb
          quoteText={at === 0 ? quote || thread.anchorText : undefined}
          collapsedMaxHeight={isOpen ? undefined : COLLAPSED_HEIGHT}
          onActivate={({ id: editingId }) => {
            selectThread(id)
            useRailState.setState({ editingId })
          }}
          onCancel={() => useRailState.setState({ editingId: null })}
          onSend={async (commentId, payload) => {
            const isSent = await updateThreadComment(commentId, payload)
            if (isSent) useRailState.setState({ editingId: null })
            return isSent
          }}
          onDelete={commentId => void deleteThreadComment(thread, commentId)}
          onLike={toggleThreadLike}
          onReply={() => {
            selectThread(id)
            useRailState.setState({ replyingId: id })
          }}
          onResolve={() => void resolveThread(thread)}
        />
      ))}
      {isOpen && !editingId && (
        <CommentInput
          key={`${id} ${sent} ${replyingId === id}`}
          initialContent={draft?.content}
          initialAttachments={draft?.attachments}
          uploadKey={draft?.uploadKey}
          autoFocus={replyingId === id}
          onDraft={reply => commentDrafts.keep(id, reply)}
          onSend={async payload => {
            if (await replyThread(id, payload)) endReply()
          }}
          onCancel={endReply}
        />
      )}
    </div>
  )
}
