import { holdLock } from '../storage/namedLocks.ts'

const NAME = 'orvik-memo-recording-tab'

let release: (() => void) | null = null
let pending: Promise<boolean> | null = null
/** Rises with each release: a lock that is granted after it is given back at once. */
let releases = 0

/** Only one page of this origin records at a time. The lock is taken if it is free at once, and never waited for. */
export const tabRecordingLock = {
  acquire(): Promise<boolean> {
    if (release) return Promise.resolve(true)
    pending ??= acquire().finally(() => (pending = null))
    return pending
  },
  release() {
    releases++
    release?.()
    release = null
  },
}

async function acquire(): Promise<boolean> {
  const before = releases
  const granted = await holdLock(NAME, { ifAvailable: true }).catch(() => null)
  if (!granted) return false
  if (before !== releases) {
    granted()
    return false
  }
  release = granted
  return true
}
