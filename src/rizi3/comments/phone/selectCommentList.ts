import { isEqualJson } from '../../../common/isEqualJson.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { CommentThread } from '../threads/commentRecords.ts'
import type { LiveThread } from '../threads/liveThreads.ts'

/** The threads that the host shows in its list. */
export interface SelectCommentList {
  /** In document order, with their quotes as the memo is now. */
  threads: CommentThread[]
  /** The one to begin with. */
  focusedId?: string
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
    'editor.select.comment.list.close': object
  }
}

let listedIds: ReadonlySet<string> | null = null
let sent: SelectCommentList | null = null

const listOf = (live: readonly LiveThread[], ids: ReadonlySet<string>): CommentThread[] =>
  live
    .filter(({ thread }) => ids.has(thread.id))
    .map(({ thread, text }) => (text ? { ...thread, anchorText: text } : thread))

/** Has the host open its list for some threads. */
export function openSelectCommentListFor(live: readonly LiveThread[], threadIds: readonly string[]) {
  listedIds = new Set(threadIds)
  sent = { threads: listOf(live, listedIds) }
  hostBus.emit('editor.select.comment.list.open', sent)
}

/** Keeps the open list in line with the memo. A new thread at the same place joins it; without any, the list closes. */
export function publishSelectCommentList(
  live: readonly LiveThread[],
  isNew: (thread: CommentThread) => boolean,
) {
  if (!listedIds) return
  const joining = live.filter(({ thread }) => isNew(thread)).map(({ thread }) => thread.id)
  listedIds = new Set([...listedIds, ...joining])
  const threads = listOf(live, listedIds)
  if (!threads.length) {
    closeSelectCommentList()
    hostBus.emit('editor.select.comment.list.change', { threads })
    return hostBus.emit('editor.comment.close.input', {})
  }
  if (isEqualJson(threads, sent?.threads)) return
  sent = { threads }
  hostBus.emit('editor.select.comment.list.change', sent)
}

export function closeSelectCommentList() {
  listedIds = null
  sent = null
}
