import { sharedWindow } from './hostWindow.ts'

const KEY = 'memo.desktopUpdate.lastDownloadAt'
const PAUSE_MS = 5 * 60_000

/** Whether an update was downloaded so recently that nobody has to hear of another one. */
export function getDownloadThrottle(): { throttled: boolean; lastAt: number; remainingMs: number } {
  const lastAt = readRecord()
  const remainingMs = lastAt ? Math.max(0, PAUSE_MS - (Date.now() - lastAt)) : 0
  return { throttled: remainingMs > 0, lastAt, remainingMs }
}

export function recordDownload(): void {
  try {
    sharedWindow().localStorage.setItem(KEY, String(Date.now()))
  } catch {
    // Then the next download counts as the first.
  }
}

function readRecord(): number {
  try {
    const time = Number(sharedWindow().localStorage.getItem(KEY))
    return Number.isFinite(time) ? time : 0
  } catch {
    return 0
  }
}
