import type { NewWrite, OpJournal } from '../journal/opJournal.ts'
import type { SessionParts } from './sessionParts.ts'

/** A stopped session: everything that was typed is stored, and nothing is sent until `resume`. */
export interface Freeze {
  ready: Promise<void>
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
) {
  const { options, flusher, coordinator, drafts } = parts
  const owns = () => options.recoverySource?.owns() !== false
  let isTransferred = false

  async function waitForRecoveryIdle(): Promise<void> {
    await edits.waitForIdle()
    await drafts.waitForAdmissions()
    await waitForCatchingUp()
    await flusher.waitForIdle()
    await coordinator.drain()
  }

  return {
    owns,
    waitForRecoveryIdle,
    /** The host has the table's writes: this copy of them holds nobody up. */
    markRecoveryTransferred() {
      isTransferred = true
    },
    canReleaseRecoveryCopy: () => isTransferred,

    freezeForRecovery(isEditFinished?: () => boolean): Freeze {
      if (!parts.isActive()) throw new Error('Grid source does not own recovery')
      const before = edits.count()
      const endPause = flusher.pause(true)
      let isResumed = false

      function assertOwned() {
        if (isResumed || !parts.isActive() || !owns()) throw new Error('Grid source lost recovery ownership')
      }
      async function freeze() {
        if (isEditFinished?.() === false) throw new Error('Unfinished Grid cell edit')
        await drafts.waitForAdmissions()
        assertOwned()
        await waitForRecoveryIdle()
        if (edits.count() !== before) throw new Error('Grid edit did not reach durable storage')
        assertOwned()
      }
      return {
        ready: freeze(),
        resume() {
          if (isResumed) return
          isResumed = true
          endPause()
          parts.requestFlush()
        },
      }
    },
  }
}
