import { writtenCells } from '../journal/cellWrites.ts'
import type { LateCell } from '../journal/removals.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import { lostCells, refusedWrite } from './refusedWrite.ts'
import type { LostColumn } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'

/** Tells the user of edits that won't reach the server: once for each cell, and once for a column that takes many along. */
export function createLostWrites(
  parts: Pick<SessionParts, 'options' | 'journal' | 'recorder' | 'drafts' | 'coordinator'>,
) {
  const { options, journal, recorder, drafts, coordinator } = parts
  /** Cells that were told of together with their column, by write and field. */
  const told = new Set<string>()
  const keyOf = (opId: string, fieldId: string) => `${opId} ${fieldId}`
  let dropping: Promise<unknown> = Promise.resolve()

  async function dropFromQueue(fieldId: string): Promise<JournalEntry[]> {
    const lost = await journal.dropField(fieldId)
    for (const { opId } of lost) told.add(keyOf(opId, fieldId))
    return lost
  }

  /** Takes a removed column out of everything that waits. Whoever calls it tells what went with it. */
  async function dropField(fieldId: string): Promise<LostColumn> {
    const dropped = dropFromQueue(fieldId)
    dropping = dropped.catch(() => {})
    const lost = await dropped
    await drafts.rejectField(fieldId)
    await coordinator.read()
    const cells = lost.flatMap(writtenCells).filter(cell => cell.fieldId === fieldId)
    return { droppedWrites: lost.length, cells }
  }

  return {
    dropField,

    /** Cells that were typed into a column just as it went. */
    tellLate(cells: readonly LateCell[]) {
      for (const { opId, fieldId } of cells) told.add(keyOf(opId, fieldId))
      options.onError?.(lostCells(cells))
    },

    /** A column that the server won't make takes along what was typed into it. */
    async refuseColumn(request: RequestOf<'field/create'>, error: string): Promise<void> {
      const { cells } = await dropField(request.body.fieldId)
      options.onError?.(refusedWrite({ request, lastError: error }, cells))
    },

    /** Every page that showed the writes tells of them; when none could, the next one does. */
    async tellRefused(entries: readonly JournalEntry[]): Promise<void> {
      await dropping
      for (const entry of entries) {
        recorder.forget(entry.opId)
        const cells = writtenCells(entry)
        const untold = cells.filter(cell => !told.has(keyOf(entry.opId, cell.fieldId)))
        // What later writes replaced is missed by nobody.
        if (entry.request.kind !== 'row/update-cells' || untold.length) {
          options.onError?.(refusedWrite(entry, untold))
        }
      }
      await journal.markTold(entries.map(entry => entry.opId))
    },
  }
}
