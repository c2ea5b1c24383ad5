import { isConfirmed } from '../journal/blocked.ts'
import { IN_FLIGHT_MS, LONGEST_WAIT_MS } from '../journal/order.ts'
import { RETRY_DELAYS_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { LEASE_MS } from '../views/viewRunner.ts'

/** Timers run a little ahead of the clock at times, and a flush before its time finds nothing to send. */
const TIMER_DRIFT_MS = 500

interface WakeUpOptions {
  /** Sends what is due. */
  flush(): void
  /** Reads what was missed. */
  catchUp(): void
  now?(): number
}

/**
 * Wakes a session when there is something to do: a failed write or a failed reading may be tried again, the device is online
 * again, or the person has come back to the page.
 */
export function createWakeUp({ flush, catchUp, now = Date.now }: WakeUpOptions) {
  let retry: { at: number; timer: ReturnType<typeof setTimeout> } | undefined
  const flushing = createRetry(flush)
  const reading = createRetry(catchUp)

  function setAlarm(at: number | undefined) {
    clearTimeout(retry?.timer)
    retry = at === undefined ? undefined : { at, timer: setTimeout(ring, at - now(), at) }
  }
  function ring(at: number) {
    const left = at - now()
    if (left > 0 && left < TIMER_DRIFT_MS) return setAlarm(at)
    retry = undefined
    flush()
  }

  function onVisible() {
    if (document.visibilityState === 'visible') catchUp()
  }
  if (typeof window !== 'undefined') {
    window.addEventListener('online', catchUp)
    document.addEventListener('visibilitychange', onVisible)
  }

  return {
    /** Sets the alarm to the first retry in the table's queue, or to when another page must be done with what it took. */
    plan(ops: readonly JournalEntry[]) {
      const times = ops.flatMap(entry => {
        const { status, view, nextRetryAt = 0 } = entry
        if (!(status === 'pending' || status === 'inflight' || isConfirmed(entry))) return []
        return nextRetryAt > now() ? nextRetryAt : now() + (view ? LEASE_MS : IN_FLIGHT_MS)
      })
      // A time further away was set by a clock that went wrong.
      const at = times.length ? Math.min(...times, now() + LONGEST_WAIT_MS) : undefined
      // An alarm that is overdue must still ring: its write looks like one that another page has taken.
      if (at !== undefined && retry && retry.at <= at) return
      setAlarm(at)
    },

    /** A flush that failed as a whole, or a failed reading, is tried again after a while, later with every failure. */
    flushed: flushing.ended,
    caughtUp: reading.ended,

    dispose() {
      clearTimeout(retry?.timer)
      flushing.dispose()
      reading.dispose()
      if (typeof window === 'undefined') return
      window.removeEventListener('online', catchUp)
      document.removeEventListener('visibilitychange', onVisible)
    },
  }
}

function createRetry(attempt: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let failures = 0
  return {
    ended(isSuccess: boolean) {
      clearTimeout(timer)
      failures = isSuccess ? 0 : failures + 1
      if (!isSuccess)
        timer = setTimeout(attempt, RETRY_DELAYS_MS[Math.min(failures, RETRY_DELAYS_MS.length) - 1])
    },
    dispose: () => clearTimeout(timer),
  }
}
