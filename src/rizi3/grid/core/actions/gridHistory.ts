import { createSerialQueue } from '../serialQueue.ts'
import type { HistoryGroup, HistoryRecorder } from './historyRecorder.ts'
import type { HistoryStep } from './historyStep.ts'

export interface ReplayResult {
  /** So many changes were made. */
  applied: number
  /** So many weren't, because somebody has changed the same thing since. */
  skipped: number
}

/** "before" takes a step back, "after" does it again. */
export type ReplayDirection = 'before' | 'after'

export type GridHistory = ReturnType<typeof createGridHistory>

type Replay = (step: HistoryStep, direction: ReplayDirection) => Promise<ReplayResult>

export interface GridHistoryOptions {
  recorder: HistoryRecorder
  replay: Replay
  /** Stores the writes of all steps of a group together, so that a paste is taken back as fast as it was made. */
  batch?(label: string, work: (actions: { replay: Replay }) => Promise<void>): Promise<void>
}

/** Undo and redo. Each step becomes an ordinary new write, so it merges with what others do meanwhile. */
export function createGridHistory(options: GridHistoryOptions) {
  const { recorder, batch = (_label, work) => work(options) } = options
  // A held key asks for the next group while the last one is still being stored.
  const turns = createSerialQueue()

  async function run(
    group: HistoryGroup | undefined,
    direction: ReplayDirection,
    done: (group: HistoryGroup) => void,
    putBack: (group: HistoryGroup) => void,
  ): Promise<ReplayResult> {
    const sum = { applied: 0, skipped: 0 }
    if (!group) return sum
    const steps = recorder.materialize(group)
    try {
      await recorder.suspend(() =>
        batch(group.label, async ({ replay }) => {
          for (const step of direction === 'before' ? steps.reverse() : steps) {
            const { applied, skipped } = await replay(step, direction)
            sum.applied += applied
            sum.skipped += skipped
          }
        }),
      )
    } catch (error) {
      putBack(group)
      throw error
    }
    done(group)
    return sum
  }

  return {
    canUndo: recorder.canUndo,
    canRedo: recorder.canRedo,
    undo: () => turns.run(() => run(recorder.popUndo(), 'before', recorder.pushRedo, recorder.pushUndo)),
    redo: () => turns.run(() => run(recorder.popRedo(), 'after', recorder.pushUndo, recorder.pushRedo)),
    withoutRecording: recorder.suspend,
    peekLabels: recorder.labels,
    subscribe: recorder.subscribe,
    clear: recorder.clear,
  }
}
