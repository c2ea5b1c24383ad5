import type { TrackedWrite } from '../actions/writePath.ts'
import { isConfirmed } from '../journal/blocked.ts'
import { effectivePatch } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { StorePatch } from '../model/patch.ts'
import type { TableUpdate } from '../rows/rowCoordinator.ts'

interface Tracked extends TrackedWrite {
  /** The queue's entry as it was last seen; none until it is stored. */
  entry?: JournalEntry
}

/** What the queue says about the writes that people see already. */
export interface QueueVerdict {
  /** Edits that the table holds by now. */
  acknowledged: number[]
  /** Edits that shrank to what is still unsent; null for those that won't reach the server. */
  replacements: Map<number, StorePatch | null>
  refused: JournalEntry[]
}

export type TrackedWrites = ReturnType<typeof createTrackedWrites>

/** The writes that are shown and not settled yet, and the promises that tell how they ended. */
export function createTrackedWrites() {
  const writes = new Map<string, Tracked>()
  const waiters = new Map<string, { promise: Promise<string | null>; resolve(id: string | null): void }>()

  function end(opId: string, id: string | null): Tracked | undefined {
    const write = writes.get(opId)
    writes.delete(opId)
    waiters.get(opId)?.resolve(id)
    waiters.delete(opId)
    return write
  }

  return {
    track(opId: string, write: TrackedWrite) {
      writes.set(opId, write)
      let resolve = (_id: string | null) => {}
      const promise = new Promise<string | null>(settle => {
        resolve = settle
      })
      waiters.set(opId, { promise, resolve })
    },
    stored(entry: JournalEntry) {
      const write = writes.get(entry.opId)
      if (write) write.entry = entry
    },
    get: (opId: string): TrackedWrite | undefined => writes.get(opId),
    size: () => writes.size,
    /** Resolves with the server's id of what the write made, else with null. */
    awaitSettled: (opId: string): Promise<string | null> =>
      waiters.get(opId)?.promise ?? Promise.resolve(null),
    end,

    /** Tells of new rows and columns that have another id at the server, and knows them by it from then on. */
    rename(
      serverId: TableUpdate['serverId'],
      onRename: (what: 'row' | 'field', from: string, to: string) => void,
    ) {
      for (const write of writes.values()) {
        const { localRowId, localFieldId } = write
        if (localRowId !== undefined) {
          write.localRowId = serverId('row', localRowId)
          if (write.localRowId !== localRowId) onRename('row', localRowId, write.localRowId)
        }
        if (localFieldId !== undefined) {
          write.localFieldId = serverId('field', localFieldId)
          if (write.localFieldId !== localFieldId) onRename('field', localFieldId, write.localFieldId)
        }
      }
    },

    /**
     * Compares with the table's queue. A write that left it is settled, by whichever tab. Only what the server answers to a
     * change of views decides by itself how that ends. `isThere` tells whether a row or field exists.
     */
    compare(
      { ops, lastSeq }: Pick<TableUpdate, 'ops' | 'lastSeq'>,
      isSending: (opId: string) => boolean,
      isThere: (id: string) => boolean,
    ): QueueVerdict {
      const verdict: QueueVerdict = { acknowledged: [], replacements: new Map(), refused: [] }
      if (!writes.size) return verdict
      const entries = new Map(ops.map(entry => [entry.opId, entry]))
      for (const [opId, write] of [...writes]) {
        const entry = entries.get(opId)
        if (!entry) {
          if (!write.entry || write.entry.seq > lastSeq) continue
          if (isSending(opId) && write.entry.request.kind.startsWith('view/')) continue
          const madeId = write.localRowId ?? write.localFieldId
          end(opId, madeId !== undefined && isThere(madeId) ? madeId : null)
          verdict.acknowledged.push(write.seq)
        } else if (entry.status === 'blocked' && !isConfirmed(entry)) {
          end(opId, null)
          verdict.replacements.set(write.seq, null)
          verdict.refused.push(entry)
        } else if (entry !== write.entry) {
          const isCut = entry.supersededCells?.length !== write.entry?.supersededCells?.length
          if (isCut) verdict.replacements.set(write.seq, effectivePatch(entry))
          write.entry = entry
        }
      }
      return verdict
    },

    endAll() {
      for (const opId of [...writes.keys()]) end(opId, null)
    },
  }
}
