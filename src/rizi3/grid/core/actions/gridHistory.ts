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

  async function replayGroup(group: HistoryGroup, direction: ReplayDirection): Promise<ReplayResult> {
    const sum = { applied: 0, skipped: 0 }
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
      recorder.moveBack(group, direction)
      throw error
    }
    return sum
  }

  /** What is taken back is chosen at once: whoever goes on typing while earlier steps are stored keeps what they type. */
  function travel(direction: ReplayDirection): Promise<ReplayResult> {
    const group = recorder.move(direction)
    return group
      ? turns.run(() => replayGroup(group, direction))
      : Promise.resolve({ applied: 0, skipped: 0 })
  }

  return {
    canUndo: recorder.canUndo,
    canRedo: recorder.canRedo,
    undo: () => travel('before'),
    redo: () => travel('after'),
    /** What is done with these actions isn't undone. Whatever the user does meanwhile is. */
    withoutRecording: <Result>(work: (actions: WriteActions) => Promise<Result>) => work(unrecorded),
    peekLabels: recorder.labels,
    subscribe: recorder.subscribe,
    clear: recorder.clear,
  }
}
