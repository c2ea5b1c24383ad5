import { requestServer } from '../../shell/services/requestServer.ts'
import type { AnchorUpdate } from '../anchoring/anchorHistory.ts'
import { SELECT_COMMENT_API } from './commentRecords.ts'

/** How long the next attempt waits after an answer -1, or none, in ms. */
const REANCHOR_RETRY_DELAYS = [1000, 3000, 10_000, 30_000]

/** Gathers the updates of fast typing into one request, in ms. */
const GATHER = 400

/** Sends changed anchors to the server: one request at a time, and for each thread only the newest anchor. */
export function createReanchorQueue(onSettled: (isAccepted: boolean) => void) {
  const pending = new Map<string, AnchorUpdate>()
  let inFlight = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let attempt = 0

  function sendIn(delay: number) {
    clearTimeout(timer)
    timer = setTimeout(send, delay)
  }

  async function send() {
    if (inFlight || !pending.size) return
    clearTimeout(timer)
    const sent = [...pending.values()]
    inFlight = true
    const { code } = await requestServer({
      url: SELECT_COMMENT_API.REANCHOR,
      method: 'POST',
      data: { anchors: sent.map(({ threadId, anchor }) => ({ threadId, anchor })) },
    })
    inFlight = false
    if (code === -1) {
      const delay = REANCHOR_RETRY_DELAYS[attempt++]
      if (delay !== undefined) sendIn(delay)
      return
    }
    attempt = 0
    for (const update of sent) if (pending.get(update.threadId) === update) pending.delete(update.threadId)
    if (code !== 0) {
      const threadIds = sent.map(({ threadId }) => threadId)
      console.warn('[useSelectComments] reanchor rejected', code, threadIds)
    }
    onSettled(code === 0)
    void send()
  }

  return {
    add(updates: readonly AnchorUpdate[]) {
      for (const update of updates) pending.set(update.threadId, update)
      if (attempt === 0) sendIn(GATHER)
      else if (attempt > REANCHOR_RETRY_DELAYS.length) void send()
    },
    /** The anchor that the server doesn't have yet. */
    pendingFor: (threadId: string): AnchorUpdate | undefined => pending.get(threadId),
    /** Sends at once what waits: the connection is back, or the memo or the page may be closing. */
    sendNow() {
      attempt = 0
      void send()
    },
  }
}
