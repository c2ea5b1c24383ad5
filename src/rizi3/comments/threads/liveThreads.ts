import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { create } from 'zustand'
import { isSameList } from '../../../common/isSameList.ts'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import { mapThroughDifference } from '../anchoring/mapThroughDifference.ts'
import type { ThreadPlaces } from '../anchoring/remapAnchors.ts'
import { type CommentHighlight, showHighlights } from '../highlights/commentHighlights.ts'
import { commentDrafts } from './commentDrafts.ts'
import type { CommentThread } from './commentRecords.ts'
import { getPendingComments } from './pendingComment.ts'
import { useSelectComments } from './selectComments.ts'

/** A thread that has a card. */
export interface LiveThread {
  thread: CommentThread
  /** The quote of the anchor as the memo is now. */
  text: string
  /**
   * What has gone meanwhile: the thread, which somebody resolved or deleted, or its text. The card only stays for what the
   * user was writing there, until they cancel it.
   */
  lost?: 'thread' | 'text'
}

interface LiveThreads {
  /** In document order. */
  live: readonly LiveThread[]
  /** Threads whose content is gone. They come back when it is restored or the thread gets a new anchor. */
  orphan: readonly CommentThread[]
}

export const useLiveThreads = create<LiveThreads>()(() => ({ live: [], orphan: [] }))

type Ranges = ReadonlyMap<string, readonly ResolvedRange[]>
let ranges: Ranges = new Map()
/** The document in which the ranges are. */
let rangesDoc: Node | undefined

/** How long a thread without content is taken for one that gets a new anchor in a moment, in ms. */
export const LOST_GRACE = 5000

const lostAt = new Map<string, number>()

/** Where the content of a thread begins and ends now. Positions change with every key, so no component keeps them. */
export function extentOf(commentId: string): ResolvedRange | null {
  const all = ranges.get(commentId)
  return all?.length ? { from: all[0].from, to: all.at(-1)!.to } : null
}

/**
 * Shows the threads where their content is, and tells the components when a thread or its quote has changed. A thread
 * that lost its content to a colleague's change keeps its card for a moment: it usually gets a new anchor. Answers whether
 * there is one.
 */
export function publishLiveThreads(
  editor: Editor,
  { ranges: places, changed, isRemote }: ThreadPlaces,
): boolean {
  const { threads } = useSelectComments.getState()
  const before = new Map(useLiveThreads.getState().live.map(each => [each.thread.id, each]))
  const isFound = ({ id }: CommentThread) => Boolean(places.get(id)?.length)

  const live: LiveThread[] = []
  const orphan: CommentThread[] = []
  let isAnyJustLost = false
  for (const thread of threads) {
    const { id } = thread
    const known = before.get(id)
    if (isFound(thread)) {
      lostAt.delete(id)
      const isSameText = known && !known.lost && !changed.has(id)
      const text = isSameText
        ? known.text
        : getAnchorText(editor.state.doc, places.get(id)!, ' ', thread.anchor)
      live.push({ thread, text })
      continue
    }
    if (known && isRemote && !lostAt.has(id)) lostAt.set(id, Date.now())
    const isJustLost = known && Date.now() - (lostAt.get(id) ?? 0) < LOST_GRACE
    if (isJustLost) live.push({ thread, text: known.text })
    else if (known && isUnfinished(thread)) live.push({ thread, text: known.text, lost: 'text' })
    else orphan.push(thread)
    isAnyJustLost ||= Boolean(isJustLost)
  }
  const open = new Set(threads.map(({ id }) => id))
  for (const each of before.values())
    if (!open.has(each.thread.id) && isUnfinished(each.thread)) live.push({ ...each, lost: 'thread' })

  const pending = getPendingComments()
  ranges = withLost([...live.map(({ thread }) => thread), ...pending], places, editor.state.doc)
  rangesDoc = editor.state.doc
  const startOf = ({ thread }: LiveThread) => extentOf(thread.id)?.from ?? 0
  live.sort((one, other) => startOf(one) - startOf(other))
  publish({ live, orphan })

  const { commentsHidden } = useCommentViewStore.getState()
  const shown = [...(commentsHidden ? [] : threads), ...pending]
  const highlights = shown
    .flatMap<CommentHighlight>(({ id: commentId }) =>
      (places.get(commentId) ?? []).map(range => ({ commentId, ...range })),
    )
    .sort((one, other) => one.from - other.from)
  showHighlights(editor.view, highlights)
  return isAnyJustLost
}

/** Takes away the cards that only stood for what the user has now sent or cancelled. */
export function dropFinished() {
  const { live, orphan } = useLiveThreads.getState()
  publish({ live: live.filter(({ thread, lost }) => !lost || isUnfinished(thread)), orphan })
}

/** Forgets the threads of a memo that is closed. */
export function endLiveThreads() {
  ranges = new Map()
  rangesDoc = undefined
  lostAt.clear()
  publish({ live: [], orphan: [] })
}

/** Whether the user has begun a reply or a change in the thread. */
const isUnfinished = ({ id, comments }: CommentThread): boolean =>
  commentDrafts.has(id) || comments.some(comment => commentDrafts.has(comment.id))

/** The places, and for what has none the one where its content last was. */
function withLost(shown: readonly { id: string }[], places: Ranges, doc: Node): Ranges {
  const lost = shown.filter(({ id }) => !places.get(id)?.length && ranges.get(id)?.length)
  if (!lost.length) return places
  const map = mapThroughDifference(rangesDoc ?? doc, doc)
  const follow = ({ from, to }: ResolvedRange) => ({ from: map(from, 1), to: map(to, 1) })
  return new Map([...places, ...lost.map(({ id }) => [id, ranges.get(id)!.map(follow)] as const)])
}

/** Keeps what hasn't changed as it is, so that only the rest is drawn again. */
function publish(next: LiveThreads) {
  const before = useLiveThreads.getState()
  const known = new Map(before.live.map(each => [each.thread.id, each]))
  const live = next.live.map(each => {
    const old = known.get(each.thread.id)
    return old?.thread === each.thread && old.text === each.text && old.lost === each.lost ? old : each
  })
  if (!isSameList(live, before.live) || !isSameList(next.orphan, before.orphan))
    useLiveThreads.setState({ live, orphan: next.orphan })
}
