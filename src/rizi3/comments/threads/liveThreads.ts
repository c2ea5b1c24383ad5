import type { Editor } from '@tiptap/core'
import { create } from 'zustand'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import type { ThreadPlaces } from '../anchoring/remapAnchors.ts'
import { type CommentHighlight, showHighlights } from '../highlights/commentHighlights.ts'
import type { CommentThread } from './commentRecords.ts'
import { getPendingComments } from './pendingComment.ts'
import { useSelectComments } from './selectComments.ts'

/** A thread whose anchor is found in the memo. */
export interface LiveThread {
  thread: CommentThread
  /** The quote of the anchor as the memo is now. */
  text: string
}

interface LiveThreads {
  /** In document order. */
  live: readonly LiveThread[]
  /** Threads whose content is gone. They come back when it is restored or the thread gets a new anchor. */
  orphan: readonly CommentThread[]
}

export const useLiveThreads = create<LiveThreads>()(() => ({ live: [], orphan: [] }))

let ranges: ReadonlyMap<string, readonly ResolvedRange[]> = new Map()

/** How long a thread without content keeps its card and the reply written there, in ms. */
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
  const before = useLiveThreads.getState()
  const isFound = ({ id }: CommentThread) => Boolean(places.get(id)?.length)
  const isJustLost = ({ id }: CommentThread) => {
    const wasLive = before.live.some(({ thread }) => thread.id === id)
    if (wasLive && isRemote && !lostAt.has(id)) lostAt.set(id, Date.now())
    return wasLive && Date.now() - (lostAt.get(id) ?? 0) < LOST_GRACE
  }
  for (const thread of threads) if (isFound(thread)) lostAt.delete(thread.id)
  const lost = threads.filter(thread => !isFound(thread) && isJustLost(thread))
  // They stay where they were.
  ranges = new Map([...places, ...lost.map(({ id }) => [id, ranges.get(id) ?? []] as const)])

  const texts = new Map(before.live.map(({ thread, text }) => [thread.id, text]))
  const quoteOf = (thread: CommentThread) => {
    const text = texts.get(thread.id)
    const isKnown = text !== undefined && (!isFound(thread) || !changed.has(thread.id))
    return isKnown ? text : getAnchorText(editor.state.doc, places.get(thread.id)!, ' ', thread.anchor)
  }
  const live = threads
    .filter(thread => isFound(thread) || lost.includes(thread))
    .sort((one, other) => (extentOf(one.id)?.from ?? 0) - (extentOf(other.id)?.from ?? 0))
    .map(thread => ({ thread, text: quoteOf(thread) }))
  const orphan = threads.filter(thread => !isFound(thread) && !lost.includes(thread))
  const isSame =
    live.length === before.live.length &&
    orphan.length === before.orphan.length &&
    live.every(
      ({ thread, text }, at) => before.live[at].thread === thread && before.live[at].text === text,
    ) &&
    orphan.every((thread, at) => before.orphan[at] === thread)
  if (!isSame) useLiveThreads.setState({ live, orphan })

  const { commentsHidden } = useCommentViewStore.getState()
  const shown = commentsHidden ? [] : threads.filter(isFound).map(({ id }) => id)
  shown.push(...getPendingComments().map(({ id }) => id))
  const highlights = shown
    .flatMap<CommentHighlight>(commentId =>
      (places.get(commentId) ?? []).map(range => ({ commentId, ...range })),
    )
    .sort((one, other) => one.from - other.from)
  showHighlights(editor.view, highlights)
  return lost.length > 0
}
