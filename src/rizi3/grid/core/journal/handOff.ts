import { isFrozenElsewhere } from '../flush/dispatchLedger.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { viewWritesOverlap } from '../query/viewWrites.ts'
import type { TableContents } from '../storage/persistence.ts'
import { isOpen } from './blocked.ts'
import { isAttemptBound, isCellWrite, requestToSend } from './cellWrites.ts'
import { OpenRequests } from './order.ts'
import { fieldIdsOf } from './remapRequest.ts'

/**
 * The entries that the native app may upload now. It sends them as they are and knows nothing of columns that are still
 * being made, so without `ordered` nothing behind a field write goes, but for view writes that don't name its field.
 */
export function entriesToHandOff(
  { ops, commands }: Pick<TableContents, 'ops' | 'commands'>,
  ordered: boolean,
): JournalEntry[] {
  // The page and the app send without knowing of each other, so nothing goes that has to follow a write which stays.
  const staying = new OpenRequests()
  const withApp = new OpenRequests()
  return ops.filter((entry, place) => {
    if (!isOpen(entry)) return false
    const earlier = ops.slice(0, place)
    const request = requestToSend(entry)
    const mayGo =
      entry.status === 'pending' &&
      !staying.holdBack(request) &&
      !isFrozenElsewhere(commands, entry.opId, new Set([entry.opId])) &&
      (ordered || !waitsForFields(entry, earlier)) &&
      (!isCellWrite(entry) || (isWhole(entry) && !withApp.holdBack(request))) &&
      !followsOpenViewWrite(entry, earlier)
    if (entry.status === 'handedOff') withApp.add(request)
    else if (!mayGo) staying.add(request)
    return mayGo
  })
}

function waitsForFields(entry: JournalEntry, earlier: readonly JournalEntry[]): boolean {
  const isFieldWrite = ({ request }: JournalEntry) => request.kind.startsWith('field/')
  if (isFieldWrite(entry)) return true
  const changed = earlier.filter(isFieldWrite).flatMap(each => fieldIdsOf(each.request))
  if (!changed.length) return false
  return entry.request.kind !== 'view/config' || fieldIdsOf(entry.request).some(id => changed.includes(id))
}

/** Never sent, and with all of its cells. */
const isWhole = (entry: JournalEntry) => !entry.supersededCells?.length && !isAttemptBound(entry)

function followsOpenViewWrite({ request }: JournalEntry, earlier: readonly JournalEntry[]): boolean {
  if (request.kind !== 'view/config') return false
  return earlier.some(
    each =>
      each.request.kind === 'view/config' &&
      each.status !== 'pending' &&
      viewWritesOverlap(each.request.body, request.body),
  )
}
