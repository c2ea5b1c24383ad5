import type { JournalEntry } from '../model/journalEntry.ts'
import { viewWritesOverlap } from '../views/viewWrites.ts'
import { isAttemptBound, isCellWrite } from './cellWrites.ts'
import { OpenRequests } from './order.ts'
import { fieldIdsOf } from './remapRequest.ts'

/**
 * The entries that the native app may upload now. It sends them as they are and knows nothing of columns that are still
 * being made, so without `ordered` nothing behind a field write goes, but for view writes that don't name its field.
 */
export function entriesToHandOff(ops: readonly JournalEntry[], ordered: boolean): JournalEntry[] {
  return ops.filter((entry, place) => {
    const earlier = ops.slice(0, place)
    return (
      entry.status === 'pending' &&
      !entry.view &&
      (ordered || !waitsForFields(entry, earlier)) &&
      (!isCellWrite(entry) || isWhole(entry, earlier)) &&
      !followsOpenViewWrite(entry, earlier)
    )
  })
}

function waitsForFields(entry: JournalEntry, earlier: readonly JournalEntry[]): boolean {
  const isFieldWrite = ({ request }: JournalEntry) => request.kind.startsWith('field/')
  if (isFieldWrite(entry)) return true
  const changed = earlier.filter(isFieldWrite).flatMap(each => fieldIdsOf(each.request))
  if (!changed.length) return false
  return entry.request.kind !== 'view/config' || fieldIdsOf(entry.request).some(id => changed.includes(id))
}

/** Never sent, complete, and behind no earlier write of its cells that could still arrive. */
function isWhole(entry: JournalEntry, earlier: readonly JournalEntry[]): boolean {
  if (entry.supersededCells?.length || isAttemptBound(entry)) return false
  const open = new OpenRequests()
  for (const each of earlier)
    if (each.status === 'inflight' || each.status === 'handedOff') open.add(each.request)
  return !open.holdBack(entry.request)
}

function followsOpenViewWrite({ request }: JournalEntry, earlier: readonly JournalEntry[]): boolean {
  if (request.kind !== 'view/config') return false
  return earlier.some(
    each =>
      each.request.kind === 'view/config' &&
      each.status !== 'pending' &&
      viewWritesOverlap(each.request.body, request.body),
  )
}
