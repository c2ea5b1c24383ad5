import { createSerialQueue } from '../serialQueue.ts'
import type { HistoryGroup, HistoryRecorder } from './historyRecorder.ts'
import type { ReplayDirection, ReplayResult } from './historyStep.ts'
import type { WriteActions } from './writeActions.ts'

interface GridHistoryOptions {
  recorder: HistoryRecorder
  /** They leave no trace in the history. */
  unrecorded: WriteActions
}

/** Undo and redo. Each step becomes an ordinary new write, so it merges with what others do meanwhile. */
export function createGridHistory({ recorder, unrecorded }: GridHistoryOptions) {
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
      // All writes of the group are stored together, so that a paste is taken back as fast as it was made.
      await unrecorded.batch(group.label, async ({ replay }) => {
        for (const step of direction === 'before' ? steps.reverse() : steps) {
          const { applied, skipped } = await replay(step, direction)
          sum.applied += applied
          sum.skipped += skipped
        }
      })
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
    /** What is done with these actions isn't undone. Whatever the user does meanwhile is. */
    withoutRecording: <Result>(work: (actions: WriteActions) => Promise<Result>) => work(unrecorded),
    peekLabels: recorder.labels,
    subscribe: recorder.subscribe,
    clear: recorder.clear,
  }
}
