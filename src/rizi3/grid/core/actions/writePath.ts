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

export interface WritePath {
  /** Resolves once the write has lasted. It shows before. */
  write(write: NewWrite, tracked?: Omit<TrackedWrite, 'seq'>): Promise<void>
}

/** The one road of every change: shown at once, then stored for good, then sent. */
export function createWritePath(options: WritePathOptions): WritePath {
  const { store, journal, requestFlush, track, untrack } = options
  return {
    async write(write, tracked = {}) {
      if (options.canWrite?.() === false) throw new Error('DATABASE_SUSPENDED')
      const seq = store.optimistic(write.step, write.patch)
      track(write.opId, { seq, ...tracked })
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
 * Lets a function write without waiting for the storage each time, so that everything is stored together. Resolves once all
 * of it has lasted.
 */
export async function writeTogether<Result>(
  path: WritePath,
  work: (path: WritePath) => Promise<Result> | Result,
): Promise<Result> {
  const writes: Promise<void>[] = []
  const result = await work({
    async write(write, tracked) {
      const stored = path.write(write, tracked)
      stored.catch(() => {})
      writes.push(stored)
    },
  })
  await Promise.all(writes)
  return result
}
