import type { JournalEntry } from '../model/journalEntry.ts'
import { isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'
import { toServerWireOp } from './wireOp.ts'

const REPORT_DELAY_MS = 50

/** Tells the host what waits, once for all that happens within a moment: most writes are at the server by then. */
export function createQueueReports(
  { options, journal, drafts, isActive }: SessionParts,
  onError: (error: unknown) => void,
) {
  const { clientId, onQueueChange } = options
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastReport = Promise.resolve()
  let seen: readonly JournalEntry[] = []

  async function report() {
    const entries = await journal.peek()
    const viewState = entries.some(entry => entry.view) ? await drafts.exportState() : undefined
    if (!isActive()) return
    const ops = entries.map(entry => toServerWireOp({ ...entry, viewState }, options))
    onQueueChange?.({ clientId, pending: entries.filter(isUnsent).length, ops })
  }

  function changed() {
    if (!onQueueChange) return
    timer ??= setTimeout(() => {
      timer = undefined
      lastReport = lastReport.then(report).catch(onError)
    }, REPORT_DELAY_MS)
  }
  drafts.subscribe(changed)

  return {
    changed,
    /** Events, the server's log and other tabs change the queue, too. */
    follow(ops: readonly JournalEntry[]) {
      if (ops.length !== seen.length || ops.some((entry, place) => entry !== seen[place])) changed()
      seen = ops
    },
    dispose: () => clearTimeout(timer),
  }
}
