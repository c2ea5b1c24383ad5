import type { ReconcileResult } from '../reconcile/reconcile.ts'
import { type Reading, readServer } from './readServer.ts'
import type { SessionParts } from './sessionParts.ts'

const failed = (step: 'schema' | 'baseline', error: string): Reading => ({
  result: { kind: 'failed', step, error },
})

/** Reads what a session missed, one reading at a time. Meanwhile live events wait. */
export function createCatchingUp(
  parts: SessionParts,
  promote: () => Promise<boolean>,
  onDone: (result: ReconcileResult) => void,
) {
  const { options, inbox } = parts
  let running: Promise<ReconcileResult> | undefined
  let isWanted = false
  let isFullWanted = false

  async function read(isFull: boolean): Promise<Reading> {
    if (!parts.isActive()) return failed('schema', 'inactive')
    if (!parts.isOnline()) return failed('schema', 'offline')
    if (options.wireTableId && !options.wireTableId()) return failed('schema', 'provisional')
    if (!(await promote())) return failed('schema', 'promote-failed')
    return readServer(parts, isFull)
  }

  async function run(): Promise<ReconcileResult> {
    let reading = failed('schema', 'inactive')
    try {
      do {
        const isFull = isFullWanted
        isWanted = isFullWanted = false
        reading = await read(isFull).catch(error => failed('baseline', error?.message ?? String(error)))
        if (reading.again) isWanted = true
        if (reading.again === 'full') isFullWanted = true
      } while (isWanted && parts.isActive())
    } finally {
      running = undefined
      inbox.gate('apply')
    }
    onDone(reading.result)
    return reading.result
  }

  return {
    /** A call during a reading makes it look again, and gets its result. */
    catchUp(mode?: 'full'): Promise<ReconcileResult> {
      // From now on events wait, so that none is applied to a state that is about to change.
      inbox.gate('buffer')
      isWanted = true
      if (mode === 'full') isFullWanted = true
      running ??= run()
      return running
    },
    isRunning: () => running !== undefined,
    waitForIdle: async () => void (await running),
  }
}
