import { create } from 'zustand'
import { randomId } from '../../../common/randomId.ts'
import { withoutNulls } from '../../../common/withoutNulls.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { onOtherUser } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { requestServer, type ServerRequest } from '../../shell/services/requestServer.ts'
import { createLikeToggle } from '../cards/likeToggle.ts'
import { type CommentItem, type CommentPage, DOCUMENT_COMMENT_API } from '../threads/commentRecords.ts'
import { readComment, readComments } from '../threads/readComments.ts'
import { refetchOnResume } from '../threads/refetchOnResume.ts'
import { bodyOf, buildOptimisticComment, type CommentDraft } from '../threads/selectComments.ts'
import { withLikesOf } from '../threads/threadNotices.ts'

const MAX_COMMENT_PAGES = 20

interface DocumentComments {
  /** The comments on the memo as a whole, oldest first. */
  comments: CommentItem[]
  hasMore: boolean
  /** The first load for the memo has ended. */
  listLoaded: boolean
}

const EMPTY: DocumentComments = { comments: [], hasMore: false, listLoaded: false }

export const useComments = create<DocumentComments>()(() => EMPTY)

let pageCursor: string | null | undefined
let latestLoad = 0
let runningLoads = 0

const post = (url: ServerRequest['url'], data: object) =>
  requestServer<Partial<CommentItem> | null>({ url, method: 'POST', data })

async function fetchPage(cursor?: string | null): Promise<CommentPage<CommentItem> | null> {
  const { data } = await requestServer<CommentPage<unknown> | null>({
    url: DOCUMENT_COMMENT_API.PAGE,
    method: 'POST',
    data: { memoId: getCurrentMemoId(), ...(cursor && { pageCursor: cursor }) },
  })
  return Array.isArray(data?.content) ? { ...data, content: readComments(data.content) } : null
}

/** All comments on the memo, each once, as one page. Null when a page could not be read. */
export async function fetchAllDocumentComments(): Promise<CommentPage<CommentItem> | null> {
  const first = await fetchPage()
  if (!first) return null
  let page: CommentPage<CommentItem> = first
  const { total } = first
  const comments = new Map(page.content.map(comment => [comment.id, comment]))
  for (let pages = 1; pages < MAX_COMMENT_PAGES && page.hasNext && page.pageCursor; pages++) {
    const cursor: string = page.pageCursor
    const next: typeof page | null = await fetchPage(cursor)
    if (!next) return null
    for (const comment of next.content) if (!comments.has(comment.id)) comments.set(comment.id, comment)
    page = { ...next, hasNext: next.hasNext && next.pageCursor !== cursor }
  }
  return { ...page, content: [...comments.values()], total }
}

const byTime = (one: CommentItem, other: CommentItem) => Number(one.createTime) - Number(other.createTime)

function setComments(change: (comments: CommentItem[]) => CommentItem[]) {
  const { comments } = useComments.getState()
  const changed = change(comments)
  useComments.setState({ comments: changed })
  const { commentCount, setCommentCount } = useEditorStore.getState()
  if (changed.length !== comments.length)
    setCommentCount(Math.max(0, commentCount + changed.length - comments.length))
  // What is being loaded may be older than this change.
  if (runningLoads) void load()
}

function takePage({ hasNext, pageCursor: cursor, total }: CommentPage<CommentItem>) {
  pageCursor = cursor
  useComments.setState({ hasMore: hasNext })
  if (typeof total === 'number') useEditorStore.getState().setCommentCount(total)
}

async function load(): Promise<boolean> {
  const number = ++latestLoad
  runningLoads++
  const page = await fetchAllDocumentComments().finally(() => runningLoads--)
  if (number !== latestLoad) return true
  useComments.setState({ listLoaded: true })
  if (!page) return false
  const { comments } = useComments.getState()
  const loaded = withLikesOf(page.content, comments, likes.pendingIds())
  useComments.setState({ comments: loaded.sort(byTime) })
  takePage(page)
  return true
}

/** Keeps the comments of the open memo while they are shown. Returns what ends it. */
export function followDocumentComments(): () => void {
  let loadedFor = ''
  async function loadMemo() {
    const memoId = getCurrentMemoId()
    if (!memoId || memoId === loadedFor) return
    loadedFor = memoId
    useComments.setState(EMPTY)
    useEditorStore.getState().setCommentCount(0)
    if (!(await load()) && loadedFor === memoId) loadedFor = ''
  }
  void loadMemo()
  const ends = [
    useEditorStore.subscribe((now, before) => {
      if (now.documentId !== before.documentId) void loadMemo()
    }),
    refetchOnResume(load, 'allComment'),
    onOtherUser(() => {
      loadedFor = ''
      void loadMemo()
    }),
    // The native app's input has sent something.
    hostBus.on('editor.comment.close.input', () => void load()),
    likes.end,
  ]
  return () => {
    for (const end of ends) end()
    latestLoad++
    useComments.setState(EMPTY)
  }
}

export async function loadMore() {
  if (!useComments.getState().hasMore) return
  const page = await fetchPage(pageCursor)
  if (!page) return
  useComments.setState(({ comments }) => ({ comments: [...comments, ...page.content] }))
  takePage(page)
}

export async function addComment(draft: CommentDraft): Promise<boolean> {
  const { code, data } = await post(DOCUMENT_COMMENT_API.CREATE, {
    memoId: getCurrentMemoId(),
    ...bodyOf(draft),
  })
  if (code !== 0) return refuse('memo.comment.send.failed')
  const comment =
    data &&
    readComment({ ...buildOptimisticComment({ ...draft, id: `c-${randomId()}` }), ...withoutNulls(data) })
  if (comment) upsertSorted(comment)
  return true
}

export async function updateComment(commentId: string, draft: CommentDraft): Promise<boolean> {
  const change = bodyOf(draft)
  const { code } = await post(DOCUMENT_COMMENT_API.UPDATE, { commentId, ...change })
  if (code !== 0) return refuse('memo.comment.send.failed')
  changeComment(commentId, { ...change, edited: true, updateTime: Date.now() })
  return true
}

export async function removeComment(commentId: string) {
  const { code } = await post(DOCUMENT_COMMENT_API.DELETE, { commentId })
  if (code === 0) removeLocal(commentId)
  else refuse('memo.comment.action.failed')
}

export async function resolveComment(commentId: string) {
  const { code } = await post(DOCUMENT_COMMENT_API.RESOLVE, { commentId, resolved: true })
  if (code === 0) removeLocal(commentId)
  else refuse('memo.comment.action.failed')
}

const removeLocal = (id: string) => setComments(comments => comments.filter(comment => comment.id !== id))

const upsertSorted = (item: CommentItem) =>
  setComments(comments => [...comments.filter(({ id }) => id !== item.id), item].sort(byTime))

const changeComment = (id: string, change: Partial<CommentItem>) =>
  setComments(comments => comments.map(each => (each.id === id ? { ...each, ...change } : each)))

function refuse(text: 'memo.comment.send.failed' | 'memo.comment.action.failed'): false {
  showHostToast(translate(text), ToastType.ERROR)
  return false
}

const likes = createLikeToggle({
  getLikeState(id) {
    const comment = useComments.getState().comments.find(each => each.id === id)
    return comment && { liked: comment.liked, count: comment.likeCount }
  },
  setLikeState: (id, liked, likeCount) => changeComment(id, { liked, likeCount }),
  requestLike: async commentId => (await post(DOCUMENT_COMMENT_API.LIKE, { commentId })).code === 0,
})

export const toggleLike = likes.toggle
