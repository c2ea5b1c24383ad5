import type { TrackedWrite } from '../actions/writePath.ts'
import { isConfirmed } from '../journal/blocked.ts'
import { effectivePatch } from '../journal/cellWrites.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { StorePatch } from '../model/patch.ts'
import { writesOptions } from '../rows/mergeOptions.ts'
import type { TableUpdate } from '../rows/rowCoordinator.ts'

interface Tracked extends TrackedWrite {
  /** The queue's entry as it was last seen; none until it is stored. */
  entry?: JournalEntry
}

/** What the queue says about the writes that people see already. */
interface QueueVerdict {
  /** Edits that the table holds by now. */
  acknowledged: number[]
  /** Edits as they wait in the queue by now; null for those that won't reach the server. */
  replacements: Map<number, StorePatch | null>
  /** Writes that won't reach the server, and of which nobody has told the person. */
  refused: JournalEntry[]
  /** Writes of other tabs and of earlier visits, which aren't shown yet. */
  unseen: JournalEntry[]
}

export type TrackedWrites = ReturnType<typeof createTrackedWrites>

/** The writes that are shown and not settled yet, and the promises that tell how they ended. */
export function createTrackedWrites() {
  const writes = new Map<string, Tracked>()
  const waiters = new Map<string, { promise: Promise<string | null>; resolve(id: string | null): void }>()
  /** Writes that ended here while the queue may still list them. */
  const ended = new Set<string>()

  function end(opId: string, id: string | null): Tracked | undefined {
    const write = writes.get(opId)
    writes.delete(opId)
    ended.add(opId)
    waiters.get(opId)?.resolve(id)
    waiters.delete(opId)
    return write
  }

  function compareEntry(entry: JournalEntry, { replacements, refused, unseen }: QueueVerdict) {
    const { opId } = entry
    const write = writes.get(opId)
    if (entry.status === 'blocked' && !isConfirmed(entry)) {
      end(opId, null)
      if (write) replacements.set(write.seq, null)
      if (write || !entry.isTold) refused.push(entry)
    } else if (!write) unseen.push(entry)
    else if (entry !== write.entry) {
      const isCut = entry.supersededCells?.length !== write.entry?.supersededCells?.length
      // Options that others made meanwhile have joined ours.
      if (isCut || writesOptions(entry)) replacements.set(write.seq, effectivePatch(entry))
      write.entry = entry
    }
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
     * Compares with the table's queue. A write that left it is settled, and goes on being shown while the rows lack it.
     * `isThere` tells whether a row or field exists.
     */
    compare(
      { ops, lastSeq, missed }: Pick<TableUpdate, 'ops' | 'lastSeq' | 'missed'>,
      isThere: (id: string) => boolean,
    ) {
      const verdict: QueueVerdict = { acknowledged: [], replacements: new Map(), refused: [], unseen: [] }
      const queued = new Set(ops.map(entry => entry.opId))
      for (const opId of ended) if (!queued.has(opId)) ended.delete(opId)
      for (const [opId, write] of [...writes]) {
        if (missed || queued.has(opId) || !write.entry || write.entry.seq > lastSeq) continue
        const madeId = write.localRowId ?? write.localFieldId
        end(opId, madeId !== undefined && isThere(madeId) ? madeId : null)
        verdict.acknowledged.push(write.seq)
      }
      for (const entry of ops) if (!entry.view && !ended.has(entry.opId)) compareEntry(entry, verdict)
      return verdict
    },

    endAll() {
      for (const opId of [...writes.keys()]) end(opId, null)
    },
  }
}
