import type { NewWrite, OpJournal } from '../journal/opJournal.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { GridQuotaExceededError } from '../storage/quotaError.ts'
import type { GridStore } from '../store/gridStore.ts'

/** How to settle a write that people see already. */
export interface TrackedWrite {
  /** Its number in the store. */
  seq: number
  /** The id under which a new row or field is shown. */
  localRowId?: string
  localFieldId?: string
}

export interface WritePathOptions {
  store: GridStore
  journal: Pick<OpJournal, 'append'>
  requestFlush(): void
  track(opId: string, write: TrackedWrite): void
  /** Told once the write is in the queue. */
  stored(entry: JournalEntry): void
  untrack(opId: string): void
  /** False while the table is suspended. */
  canWrite?(): boolean
}

/** Gets the write's id. */
export type OnShown = (opId: string) => void

export interface WritePath {
  /** Resolves once the write has lasted. It shows before, and `onShown` is called then. */
  write(write: NewWrite, tracked?: Omit<TrackedWrite, 'seq'>, onShown?: OnShown): Promise<void>
}

/** The one road of every change: shown at once, then stored for good, then sent. */
export function createWritePath(options: WritePathOptions): WritePath {
  const { store, journal, requestFlush, track, untrack } = options
  return {
    async write(write, tracked = {}, onShown = () => {}) {
      if (options.canWrite?.() === false) throw new Error('DATABASE_SUSPENDED')
      const seq = store.optimistic(write.step, write.patch)
      track(write.opId, { seq, ...tracked })
      onShown(write.opId)
      try {
        options.stored(await journal.append(write))
      } catch (error) {
        const step = error instanceof GridQuotaExceededError ? `${write.step}:quota` : write.step
        const message = error instanceof Error ? error.message : String(error)
        store.fail(seq, { kind: 'saveFailed', step, message, detail: error })
        untrack(write.opId)
        throw error
      }
      requestFlush()
    },
  }
}

/**
 * Lets a function write without waiting for the storage each time, so that everything is stored together. `stored` resolves
 * once all of it has lasted.
 */
export async function writeTogether<Result>(
  path: WritePath,
  work: (path: WritePath) => Promise<Result> | Result,
): Promise<{ result: Result; stored: Promise<unknown> }> {
  const writes: Promise<void>[] = []
  const result = await work({
    async write(...write) {
      const stored = path.write(...write)
      stored.catch(() => {})
      writes.push(stored)
    },
  })
  return { result, stored: Promise.all(writes) }
}
