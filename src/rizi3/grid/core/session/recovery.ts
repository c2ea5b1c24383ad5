import type { NewWrite, OpJournal } from '../journal/opJournal.ts'
import type { SessionParts } from './sessionParts.ts'

/** A stopped session: everything that was typed is stored, and nothing is written or sent until `resume`. */
export interface Freeze {
  ready: Promise<void>
  /** Lets people write again. What they write is stored; still nothing is sent. */
  thaw(): void
  resume(): void
}

/** A journal that tells how many edits it was given, and when all of them are stored. */
export function countEdits(journal: OpJournal) {
  const storing = new Set<Promise<unknown>>()
  let count = 0
  return {
    journal: {
      ...journal,
      append(write: NewWrite) {
        count++
        const stored = journal.append(write)
        const settled = stored.catch(() => {}).finally(() => storing.delete(settled))
        storing.add(settled)
        return stored
      },
    },
    count: () => count,
    isStoring: () => storing.size > 0,
    async waitForIdle() {
      while (storing.size) await Promise.all(storing)
    },
  }
}

/** Lets the host take a table's writes over without losing one. */
export function createRecovery(
  parts: SessionParts,
  edits: Pick<ReturnType<typeof countEdits>, 'count' | 'waitForIdle'>,
  waitForCatchingUp: () => Promise<void>,
  onFreeze: () => void,
) {
  const { options, flusher, coordinator, drafts } = parts
  const owns = () => options.recoverySource?.owns() !== false
  let freezes = 0
  /** The number of edits when the host took the writes over. */
  let editsAtTransfer: number | undefined

  async function waitForRecoveryIdle(): Promise<void> {
    await edits.waitForIdle()
    await drafts.waitForAdmissions()
    await waitForCatchingUp()
    await flusher.waitForIdle()
    await coordinator.drain()
  }

  function freeze(change: 1 | -1) {
    freezes += change
    onFreeze()
  }

  return {
    owns,
    /** Nobody may write while the table is handed over: the host would get it without that edit. */
    isFrozen: () => freezes > 0,
    waitForRecoveryIdle,
    /** The host has the table's writes: this copy of them holds nobody up. */
    markRecoveryTransferred() {
      editsAtTransfer = edits.count()
    },
    canReleaseRecoveryCopy: () => !owns() && editsAtTransfer === edits.count(),

    freezeForRecovery(isEditFinished?: () => boolean): Freeze {
      if (!parts.isActive()) throw new Error('Grid source does not own recovery')
      // It may write what is being typed, so it comes before everything else.
      const isFinished = isEditFinished?.() !== false
      const endPause = flusher.pause(true)
      let isResumed = false
      let isThawed = false
      freeze(1)

      function thaw() {
        if (!isThawed) freeze(-1)
        isThawed = true
      }

      function assertOwned() {
        if (isResumed || !parts.isActive() || !owns()) throw new Error('Grid source lost recovery ownership')
      }
      async function becomeReady() {
        if (!isFinished) throw new Error('Unfinished Grid cell edit')
        const before = edits.count()
        await drafts.waitForAdmissions()
        assertOwned()
        await waitForRecoveryIdle()
        if (edits.count() !== before) throw new Error('Grid edit did not reach durable storage')
        assertOwned()
      }
      return {
        ready: becomeReady(),
        thaw,
        resume() {
          if (isResumed) return
          isResumed = true
          thaw()
          endPause()
          parts.requestFlush()
        },
      }
    },
  }
}
