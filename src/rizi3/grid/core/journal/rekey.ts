import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'

/** The entry as a new write: what it says changed, so the server must not take it for a repetition. */
export function rekeyed(entry: JournalEntry, opId: string): JournalEntry {
  const { nextRetryAt: _, ...others } = entry
  const request = { ...entry.request, body: { ...entry.request.body, opId } } as GridRequest
  return { ...others, opId, request, status: 'pending', attempts: 0 }
}
