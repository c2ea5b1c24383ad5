import { requestServer } from '../../shell/services/requestServer.ts'
import { type CommentPage, type CommentThread, SELECT_COMMENT_API } from './commentRecords.ts'
import { readThreads } from './readComments.ts'

const THREAD_PAGE_SIZE = 50
const MAX_THREAD_PAGES = 20

/** The open threads of a memo, in the server's order. Null when a page could not be read. */
export async function fetchAllOpenThreads(memoId: string): Promise<CommentThread[] | null> {
  const threads = new Map<string, CommentThread>()
  let pageCursor: string | null | undefined
  for (let page = 0; page < MAX_THREAD_PAGES; page++) {
    const { data } = await requestServer<CommentPage<unknown> | null>({
      url: SELECT_COMMENT_API.PAGE,
      method: 'POST',
      data: { memoId, resolved: false, pageSize: THREAD_PAGE_SIZE, ...(pageCursor && { pageCursor }) },
    })
    if (!Array.isArray(data?.content)) return null
    for (const thread of readThreads(data.content))
      if (!threads.has(thread.id)) threads.set(thread.id, thread)
    if (!data.hasNext || !data.pageCursor || data.pageCursor === pageCursor) break
    pageCursor = data.pageCursor
  }
  return [...threads.values()]
}
