import { createEmitter } from '../../../../common/createEmitter.ts'
import { type HistoryStep, type ReplayDirection, remapStepField, remapStepRow } from './historyStep.ts'

/** What one action of a person changed; it is undone as a whole. */
export interface HistoryGroup {
  label: string
  /** In the order in which they were made. */
  steps: readonly HistoryStep[]
  /** The writes behind the steps. */
  opIds: readonly string[]
  /** Later groups have higher numbers. */
  number: number
}

export interface HistoryEntry {
  label: string
  opId: string
  step: HistoryStep
}

/** What the write actions need of the history. */
export interface StepRecorder {
  record(entry: HistoryEntry): void
  /** What is recorded with the recorder that `work` gets is one group. Whatever else happens meanwhile stays out of it. */
  batch<Result>(label: string, work: (own: StepRecorder) => Promise<Result>): Promise<Result>
}

/** Leaves no trace. */
export const NO_HISTORY: StepRecorder = { record() {}, batch: (_label, work) => work(NO_HISTORY) }

export type HistoryRecorder = ReturnType<typeof createHistoryRecorder>

/** Remembers what people did to one table, for undo and redo. */
export function createHistoryRecorder({ limit = 100 }: { limit?: number } = {}) {
  let undo: HistoryGroup[] = []
  let redo: HistoryGroup[] = []
  const rows = new Map<string, string>()
  const fields = new Map<string, string>()
  const changes = createEmitter()
  let count = 0

  function push(label: string, entries: readonly HistoryEntry[]) {
    const [steps, opIds] = [entries.map(entry => entry.step), entries.map(entry => entry.opId)]
    undo = [...undo, { label, steps, opIds, number: ++count }].slice(-limit)
    redo = []
    changes.emit()
  }

  const steps: StepRecorder = {
    record: entry => push(entry.label, [entry]),
    async batch(label, work) {
      const entries: HistoryEntry[] = []
      // An inner batch joins the outer one.
      const own: StepRecorder = {
        record: entry => void entries.push(entry),
        batch: (_label, inner) => inner(own),
      }
      try {
        return await work(own)
      } finally {
        if (entries.length) push(label, entries)
      }
    },
  }

  return {
    ...steps,
    /** A write never happened after all: nothing is undone around it. */
    forget(opId: string) {
      const isKept = (group: HistoryGroup) => !group.opIds.includes(opId)
      if (undo.every(isKept) && redo.every(isKept)) return
      undo = undo.filter(isKept)
      redo = redo.filter(isKept)
      changes.emit()
    },
    remapRow: (from: string, to: string) => remap(rows, from, to),
    remapField: (from: string, to: string) => remap(fields, from, to),
    canUndo: () => undo.length > 0,
    canRedo: () => redo.length > 0,
    /** Moves the newest group that can be undone to those that can be done again, or the other way round, and gives it. */
    move(direction: ReplayDirection): HistoryGroup | undefined {
      const [from, to] = direction === 'before' ? [undo, redo] : [redo, undo]
      const group = from.pop()
      if (!group) return undefined
      to.push(group)
      changes.emit()
      return group
    },
    /** The group couldn't be undone or done again after all: it goes back to its place. */
    moveBack(group: HistoryGroup, direction: ReplayDirection) {
      const others = (stack: HistoryGroup[]) => stack.filter(each => each !== group)
      const isReplaced = !undo.includes(group) && !redo.includes(group)
      undo = others(undo)
      redo = others(redo)
      if (direction === 'before') undo = [...undo, group].sort((a, b) => a.number - b.number)
      // What was done since took the place of everything that could be done again.
      else if (!isReplaced && !undo.some(each => each.number > group.number)) redo.push(group)
      changes.emit()
    },
    /** What the next undo and redo would take back or do again. */
    labels: () => ({
      ...(undo.length && { undo: undo.at(-1)!.label }),
      ...(redo.length && { redo: redo.at(-1)!.label }),
    }),
    /** The group's steps with the ids that rows and fields have now. */
    materialize: ({ steps }: HistoryGroup): HistoryStep[] =>
      steps.map(step =>
        remapStepField(
          remapStepRow(step, id => rows.get(id) ?? id),
          id => fields.get(id) ?? id,
        ),
      ),
    subscribe: changes.subscribe,
    clear() {
      undo = []
      redo = []
      rows.clear()
      changes.emit()
    },
  }
}

/** Older names of the same thing lead to the newest one. */
function remap(ids: Map<string, string>, from: string, to: string) {
  if (from === to) return
  for (const [older, now] of ids) if (now === from) ids.set(older, to)
  ids.set(from, to)
}
