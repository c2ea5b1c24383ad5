import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { requestServer, type ServerRequest } from '../../shell/services/requestServer.ts'
import { createLikeToggle } from '../cards/likeToggle.ts'
import { commentDrafts, withEdited } from './commentDrafts.ts'
import type { CommentItem, CommentPushEvent, CommentThread } from './commentRecords.ts'
import { fetchAllOpenThreads } from './fetchAllOpenThreads.ts'
import { createReanchorQueue } from './reanchorQueue.ts'
import { applyThreadPushEvent } from './threadNotices.ts'

vi.mock('../../shell/services/requestServer.ts')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const place = { item: { client: 1, clock: 0 }, assoc: 0 }

const thread = (id: string, ...comments: string[]) =>
  ({
    id,
    memoId: 'memo',
    anchor: { from: place, to: place },
    resolved: false,
    commentCount: comments.length,
    comments: comments.map(id => ({ id })),
  }) as CommentThread

/** Answers requests in their order; each waits until its answer is given. */
function server() {
  const requests: { body: Record<string, unknown>; answer(code: number, data?: unknown): Promise<void> }[] =
    []
  vi.mocked(requestServer).mockImplementation(
    ({ data }: ServerRequest) =>
      new Promise(answered => {
        requests.push({
          body: data as Record<string, unknown>,
          async answer(code, data = null) {
            answered({ code, msg: '', data } as never)
            await vi.advanceTimersByTimeAsync(0)
          },
        })
      }),
  )
  return requests
}

test('open threads come from all pages, each once, and a repeated cursor ends the list', async () => {
  const requests = server()
  const loading = fetchAllOpenThreads('memo')
  await requests[0].answer(0, {
    content: [thread('a', 'first'), thread('b', 'second'), { ...thread('damaged'), comments: 42 }],
    hasNext: true,
    pageCursor: '2',
  })
  await requests[1].answer(0, {
    content: [thread('a', '1', '2'), thread('c', 'third')],
    hasNext: true,
    pageCursor: '2',
  })
  expect(await loading).toMatchObject([{ id: 'a', commentCount: 1 }, { id: 'b' }, { id: 'c' }])
  expect(requests).toHaveLength(2)
})

const update = (threadId: string, clock: number) => ({
  threadId,
  anchor: { from: { item: { client: 1, clock } } } as CommentAnchor,
  anchorText: '',
})

test('changed anchors are sent until the server has them, only the newest of each thread', async () => {
  const requests = server()
  const onSettled = vi.fn()
  const queue = createReanchorQueue(onSettled)
  queue.add([update('a', 1)])
  queue.add([update('a', 2), update('b', 1)])
  await vi.advanceTimersByTimeAsync(1000)
  expect(requests[0].body.anchors).toMatchObject(
    [update('a', 2), update('b', 1)].map(({ threadId, anchor }) => ({ threadId, anchor })),
  )
  queue.add([update('a', 3)])
  await requests[0].answer(0)
  expect(requests[1].body.anchors).toMatchObject([{ threadId: 'a', anchor: update('a', 3).anchor }])

  for (const [at, delay] of [1000, 3000, 10_000, 30_000].entries()) {
    await requests[at + 1].answer(-1)
    await vi.advanceTimersByTimeAsync(delay - 1)
    expect(requests).toHaveLength(at + 2)
    await vi.advanceTimersByTimeAsync(1)
    expect(requests).toHaveLength(at + 3)
  }
  await requests[5].answer(-1)
  await vi.advanceTimersByTimeAsync(100_000)
  expect(requests).toHaveLength(6)
  queue.sendNow()
  expect(queue.pendingFor('a')).toBeDefined()
  vi.spyOn(console, 'warn').mockReturnValue()
  await requests[6].answer(403)
  expect(onSettled).toHaveBeenLastCalledWith(false)
  expect(queue.pendingFor('a')).toBeUndefined()
})

test.each<[string, CommentPushEvent, string]>([
  ['a resolved thread goes', { type: 'THREAD_RESOLVED', threadId: 'a' }, 'b:3'],
  ['a deleted comment goes', { type: 'COMMENT_DELETED', threadId: 'a', commentId: '1' }, 'a:2 b:3'],
  [
    'a thread goes with its last comment',
    { type: 'COMMENT_DELETED', threadId: 'b', commentId: '3' },
    'a:1,2',
  ],
  ['a changed thread is replaced in place', { type: 'COMMENT_ADDED', threadId: 'a' }, 'a:new b:3'],
  ['a new thread is added', { type: 'THREAD_ADDED', threadId: 'c' }, 'a:1,2 b:3 c:new'],
])('%s', async (_what, event, expected) => {
  let threads = [thread('a', '1', '2'), thread('b', '3')]
  await applyThreadPushEvent(event, {
    setThreads: change => {
      threads = change(threads)
    },
    fetchThread: async id => thread(id, 'new'),
    getMemoId: () => 'memo',
  })
  const list = threads.map(({ id, comments }) => `${id}:${comments.map((each: CommentItem) => each.id)}`)
  expect(list.join(' ')).toBe(expected)
})

test('likes show at once, are sent once the user rests, and go back when refused', async () => {
  let state = { liked: false, count: 2 }
  const answers: ((accepted: boolean) => void)[] = []
  const likes = createLikeToggle({
    getLikeState: () => state,
    setLikeState: (_id, liked, count) => {
      state = { liked, count }
    },
    requestLike: () => new Promise(answered => void answers.push(answered)),
  })
  const rest = () => vi.advanceTimersByTimeAsync(1000)
  likes.toggle('a')
  likes.toggle('a')
  await rest()
  expect(answers).toHaveLength(0)

  likes.toggle('a')
  expect(state).toEqual({ liked: true, count: 3 })
  await rest()
  // Taken back while the server still thinks about the first.
  likes.toggle('a')
  await rest()
  expect(answers).toHaveLength(1)
  answers[0](true)
  await rest()
  expect(answers).toHaveLength(2)
  answers[1](false)
  await rest()
  expect(state).toEqual({ liked: true, count: 3 })
  expect(likes.pendingIds().size).toBe(0)

  likes.toggle('a')
  likes.end()
  expect(answers).toHaveLength(3)
})

test('a comment that somebody deletes stays in its place while its author has unsent changes', () => {
  const [first, second, third] = [1, 2, 3].map(time => ({ id: `${time}`, createTime: time }) as CommentItem)
  const changed = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text: 'new' }] }] }
  commentDrafts.keep(second.id, { content: changed, attachments: [], uploadKey: '' })
  expect(withEdited([first, third], second)).toEqual([first, second, third])
  commentDrafts.delete(second.id)
  expect(withEdited([first, third], second)).toEqual([first, third])
})
