import type { Editor } from '@tiptap/core'
import { create } from 'zustand'
import { getAnchorText } from '../../collab/anchors/anchorText.ts'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { type CommentHighlight, showHighlights } from '../highlights/commentHighlights.ts'
import type { CommentThread } from './commentRecords.ts'
import { getPendingComment } from './pendingComment.ts'
import { useSelectComments } from './selectComments.ts'

/** The id under which the new comment that is being written has its place and highlight. */
export const PENDING_COMMENT_ID = 'pending-comment'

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

/** Where the content of a thread begins and ends now. Positions change with every key, so no component keeps them. */
export function extentOf(commentId: string): ResolvedRange | null {
  const all = ranges.get(commentId)
  return all?.length ? { from: all[0].from, to: all.at(-1)!.to } : null
}

/** Shows the threads where their content is, and tells the components when a thread or its quote has changed. */
export function publishLiveThreads(editor: Editor, places: ReadonlyMap<string, readonly ResolvedRange[]>) {
  ranges = places
  const { threads } = useSelectComments.getState()
  const isLive = ({ id }: CommentThread) => Boolean(places.get(id)?.length)
  const live = threads
    .filter(isLive)
    .sort((one, other) => extentOf(one.id)!.from - extentOf(other.id)!.from)
    .map(thread => ({
      thread,
      text: getAnchorText(editor.state.doc, places.get(thread.id)!, ' ', thread.anchor),
    }))
  const orphan = threads.filter(thread => !isLive(thread))
  const before = useLiveThreads.getState()
  const isSame =
    live.length === before.live.length &&
    orphan.length === before.orphan.length &&
    live.every(
      ({ thread, text }, at) => before.live[at].thread === thread && before.live[at].text === text,
    ) &&
    orphan.every((thread, at) => before.orphan[at] === thread)
  if (!isSame) useLiveThreads.setState({ live, orphan })

  const shown = [...live.map(({ thread }) => thread.id), ...(getPendingComment() ? [PENDING_COMMENT_ID] : [])]
  const highlights = shown
    .flatMap<CommentHighlight>(commentId =>
      (places.get(commentId) ?? []).map(range => ({ commentId, ...range })),
    )
    .sort((one, other) => one.from - other.from)
  showHighlights(editor.view, highlights)
}
