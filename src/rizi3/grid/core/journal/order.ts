import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { RETRY_DELAYS_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { PartialViewWrite } from '../model/view.ts'
import { partialViewWrite } from '../query/viewWrites.ts'
import { isOpen } from './blocked.ts'
import { boundAttempt, requestToSend } from './cellWrites.ts'
import { fieldIdsOfViewWrite } from './remapRequest.ts'

/** How long a request may be under way before another page takes it over. */
export const IN_FLIGHT_MS = 90_000

/** No entry waits longer for its next attempt. */
export const LONGEST_WAIT_MS = Math.max(IN_FLIGHT_MS, ...RETRY_DELAYS_MS)

/** The things that a request touches: true for those that it makes, sets or removes, false for those it only needs. */
type Things = ReadonlyMap<string, boolean>

const known = new WeakMap<GridRequest, Things>()

function touchedBy(request: GridRequest): Things {
  let things = known.get(request)
  if (!things) {
    const { changed, needed } = thingsIn(request)
    things = new Map([
      ...needed.map(thing => [thing, false] as const),
      ...changed.map(thing => [thing, true] as const),
    ])
    known.set(request, things)
  }
  return things
}

/**
 * Requests that aren't settled yet. One that comes later has to wait for them when both touch the same thing and one of
 * them changes it: it would find no row yet, or an older value would overwrite its own.
 */
export class OpenRequests {
  readonly #things = new Map<string, boolean>()

  add(request: GridRequest) {
    for (const [thing, changes] of touchedBy(request)) {
      if (changes || !this.#things.has(thing)) this.#things.set(thing, changes)
    }
  }

  holdBack(request: GridRequest): boolean {
    for (const [thing, changes] of touchedBy(request)) {
      const changedBefore = this.#things.get(thing)
      if (changedBefore || (changes && changedBefore !== undefined)) return true
    }
    return false
  }
}

/** The entries that may be sent now: due, and none of them ahead of an earlier one that it depends on. */
export function sendableEntries(ops: readonly JournalEntry[], time: number): JournalEntry[] {
  const open = new OpenRequests()
  const merged = new Set<string>()
  return ops.filter(entry => {
    if (!isOpen(entry)) return false
    const request = requestToSend(entry)
    if (isDue(entry, time) && (leavesWith(entry, merged) || !open.holdBack(request))) return true
    open.add(request)
    return false
  })
}

/** Whether these entries are still as they were and may be sent now, ahead of every other one. */
export function maySend(
  ops: readonly JournalEntry[],
  entries: readonly JournalEntry[],
  time: number,
): boolean {
  const wanted = new Map(entries.map(entry => [entry.opId, entry]))
  const open = new OpenRequests()
  const merged = new Set<string>()
  for (const entry of ops) {
    const before = wanted.get(entry.opId)
    if (before) {
      if (!isSame(entry, before) || !isDue(entry, time)) return false
      if (!leavesWith(entry, merged) && open.holdBack(requestToSend(entry))) return false
      wanted.delete(entry.opId)
      if (!wanted.size) return true
    } else if (isOpen(entry)) open.add(requestToSend(entry))
  }
  return false
}

/**
 * Whether an earlier entry shares the attempt of this one. A merged attempt has the place of its first entry: what came
 * between its entries waits for it, and must not hold it back.
 */
function leavesWith(entry: JournalEntry, merged: Set<string>): boolean {
  const opId = boundAttempt(entry)?.body.opId
  if (opId === undefined) return false
  const isShared = merged.has(opId)
  merged.add(opId)
  return isShared
}

/** An entry in flight is due again once the page that sent it must be gone. */
function isDue({ status, nextRetryAt = 0 }: JournalEntry, time: number): boolean {
  if (status !== 'pending' && status !== 'inflight') return false
  // A time further away was set by a clock that went wrong.
  return nextRetryAt <= time || nextRetryAt > time + LONGEST_WAIT_MS
}

export function isSame(entry: JournalEntry, before: JournalEntry): boolean {
  return isEqualJson(entry, before)
}

const rowNamed = (rowId: string) => `row ${rowId}`
const placeOf = (rowId: string) => `place of ${rowId}`
const fieldNamed = (fieldId: string) => `field ${fieldId}`

function thingsIn({ kind, body }: GridRequest): { changed: string[]; needed: string[] } {
  switch (kind) {
    case 'row/create':
      // The server puts a new row at the end, so new rows stand in the order in which they arrive.
      return {
        changed: [rowNamed(body.rowId), 'the end of the table'],
        needed: Object.keys(body.data).map(fieldNamed),
      }
    case 'row/update-cells': {
      const cells = body.changes.flatMap(change =>
        Object.keys(change.values).map(fieldId => ({ rowId: change.rowId, fieldId })),
      )
      return {
        changed: cells.map(cell => `cell ${cell.rowId} ${cell.fieldId}`),
        needed: cells.flatMap(cell => [rowNamed(cell.rowId), fieldNamed(cell.fieldId)]),
      }
    }
    case 'row/delete':
      return { changed: body.rowIds.map(rowNamed), needed: [] }
    case 'row/reorder': {
      const neighbours = [body.beforeRowId, body.afterRowId].filter(rowId => rowId !== undefined)
      return {
        changed: [placeOf(body.rowId)],
        needed: [...[body.rowId, ...neighbours].map(rowNamed), ...neighbours.map(placeOf)],
      }
    }
    case 'field/create':
      // New columns stand in the order in which they arrive, too.
      return { changed: [fieldNamed(body.fieldId), 'the last column'], needed: [] }
    case 'field/update':
    case 'field/delete':
    case 'field/convert':
    case 'field/restore':
      return { changed: [fieldNamed(body.fieldId)], needed: [] }
    case 'view/config': {
      const write = partialViewWrite(body)
      return {
        changed: settingsOf(write).map(setting => `${setting} of ${write.viewId}`),
        needed: [...fieldIdsOfViewWrite(write).map(fieldNamed), `columns of ${write.viewId}`],
      }
    }
    default:
      // The view drafts keep an order of their own.
      return { changed: [], needed: [] }
  }
}

function settingsOf({ updateMask, columns }: PartialViewWrite): string[] {
  return updateMask.flatMap(setting => {
    if (setting !== 'columns' || !columns) return setting
    return columns.flatMap(({ fieldId, width, show }) => [
      ...(width === undefined ? [] : `width ${fieldId}`),
      ...(show === undefined ? [] : `show ${fieldId}`),
    ])
  })
}
