/** Reconnects allowed after close code 4500. */
export const TRANSCRIPT_RETRY_LIMITED_MAX = 3
/** How long reconnects go on after close code 4503, in ms. */
export const TRANSCRIPT_SERVER_RETRY_WINDOW_MS = 120_000

type ClosePolicy = 'ignore' | 'stop' | 'refresh-token' | 'retry-limited' | 'retry'

const POLICIES: Record<number, ClosePolicy> = {
  4001: 'ignore',
  4002: 'ignore',
  4400: 'stop',
  4401: 'refresh-token',
  4500: 'retry-limited',
}

/** What to do when the transcript service closes the socket with this code. */
export function classifyCloseCode(code: number): ClosePolicy {
  return POLICIES[code] ?? 'retry'
}

/** How often something happened, by close code or by a word such as "handshake_timeout". */
export type CloseCounts = Record<string, number>

const COUNTED_ALONE = [1006, 4400, 4401, 4500, 4503]

export function countCloseCode(counts: CloseCounts, key: number | string): void {
  const bucket = typeof key === 'string' || COUNTED_ALONE.includes(key) ? String(key) : 'other'
  counts[bucket] = (counts[bucket] ?? 0) + 1
}
