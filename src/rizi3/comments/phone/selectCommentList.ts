import type { Editor } from '@tiptap/core'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { BUBBLE_GROUP_DISTANCE } from '../rail/CommentBubbles.tsx'
import { type CommentPushEvent, CommentPushType, type CommentThread } from '../threads/commentRecords.ts'
import { extentOf, type LiveThread } from '../threads/liveThreads.ts'

/** The threads that the host shows in its list. */
export interface SelectCommentList {
  /** In document order, with their quotes as the memo is now. */
  threads: CommentThread[]
  /** The one to begin with. */
  focusedId?: string
}

/** The threads at a place in the memo, or one thread. */
interface ListRequest {
  anchor?: CommentAnchor
  threadId?: string
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.select.comment.list.open': SelectCommentList
    /** Without any thread, the host closes its list. */
    'editor.select.comment.list.change': SelectCommentList
  }
  interface ToPage {
    /** For the page of the list. */
    'editor.select.comment.list': SelectCommentList
    'editor.select.comment.list.close': Record<string, never>
    /** Asks a memo for the list, such as for a comment that the user was notified of. */
    'editor.select.comment.list.get': ListRequest
  }
}

type Live = readonly LiveThread[]

/** What the open list shows: some threads and those that come to stand beside them, or whatever is at a place. */
let opened: { threadIds: ReadonlySet<string>; seen: ReadonlySet<string> } | { anchor: CommentAnchor } | null =
  null
let sent: CommentThread[] | null = null
/** What the host has asked for and isn't there yet: the threads may still be loading. */
let wanted: ListRequest | null = null
/** The user has just closed a thread or deleted a comment on another page of this device. */
let isOwnChange = false

/** Has the host open its list for some threads. */
export function openSelectCommentListFor(live: Live, threadIds: readonly string[], focusedId?: string) {
  opened = { threadIds: new Set(threadIds), seen: idsOf(live) }
  open(live.filter(isIn(opened.threadIds)), focusedId)
}

/** Does so for what the host asks for, as soon as it is there. */
export function openRequestedList(editor: Editor, live: Live, request: ListRequest) {
  const { anchor, threadId } = request
  wanted = null
  if (threadId && idsOf(live).has(threadId)) return openSelectCommentListFor(live, [threadId], threadId)
  const threads = anchor ? threadsAt(editor, live, anchor) : []
  if (threads.length) {
    opened = { anchor: anchor! }
    open(threads)
  } else wanted = request
}

function open(live: Live, focusedId?: string) {
  sent = listed(live)
  hostBus.emit('editor.select.comment.list.open', { threads: sent, ...(focusedId && { focusedId }) })
}

/** Keeps the open list in line with the memo. Without any thread, it closes. */
export function publishSelectCommentList(editor: Editor, live: Live) {
  const isOwn = isOwnChange
  isOwnChange = false
  if (wanted) return openRequestedList(editor, live, wanted)
  if (!opened) return
  if ('seen' in opened) opened = withNewNeighbours(editor, live, opened)
  const threads = listed(
    'anchor' in opened ? threadsAt(editor, live, opened.anchor) : live.filter(isIn(opened.threadIds)),
  )
  if (isEqualJson(threads, sent)) return
  sent = threads
  hostBus.emit('editor.select.comment.list.change', { threads })
  if (threads.length) return
  closeSelectCommentList()
  if (isOwn) hostBus.emit('editor.comment.close.input', {})
  // The input stays open for what the user may be writing there.
  else showHostToast(translate('memo.comment.list.gone'))
}

/** Hears what the user does on other pages of this device. */
export function noteOwnChange({ type }: CommentPushEvent) {
  const { THREAD_RESOLVED, COMMENT_DELETED } = CommentPushType
  isOwnChange = type === THREAD_RESOLVED || type === COMMENT_DELETED
}

export function closeSelectCommentList() {
  opened = null
  sent = null
  wanted = null
}

const idsOf = (live: Live): ReadonlySet<string> => new Set(live.map(({ thread }) => thread.id))

const isIn =
  (ids: ReadonlySet<string>) =>
  ({ thread }: LiveThread) =>
    ids.has(thread.id)

const listed = (live: Live): CommentThread[] =>
  live.map(({ thread, text }) => (text ? { ...thread, anchorText: text } : thread))

function threadsAt(editor: Editor, live: Live, anchor: CommentAnchor): Live {
  const [place] = resolveAnchorRanges(editor, anchor)
  return live.filter(({ thread }) => {
    const extent = place && extentOf(thread.id)
    return extent && extent.from <= place.from && place.from <= extent.to
  })
}

/** A thread that was just begun at the same height joins the listed ones. */
function withNewNeighbours(
  editor: Editor,
  live: Live,
  { threadIds, seen }: Extract<NonNullable<typeof opened>, { seen: unknown }>,
) {
  const topOf = ({ thread }: LiveThread) => editor.view.coordsAtPos(extentOf(thread.id)?.from ?? 0).top
  const first = live.find(isIn(threadIds))
  const added = live.filter(each => !seen.has(each.thread.id) && !threadIds.has(each.thread.id))
  const near = first ? added.filter(each => Math.abs(topOf(each) - topOf(first)) < BUBBLE_GROUP_DISTANCE) : []
  return { threadIds: new Set([...threadIds, ...idsOf(near)]), seen: idsOf(live) }
}
