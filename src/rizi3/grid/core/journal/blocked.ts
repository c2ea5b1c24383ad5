import type { JournalEntry } from '../model/journalEntry.ts'

/** Why a write is blocked whose row or columns are gone. */
export const TARGET_REMOVED = 'TARGET_REMOVED'
/** Why a write is blocked that only a newer build can send. */
export const UNKNOWN_KIND = 'UNKNOWN_KIND'
/** The server has this write, but its answer didn't say what came of it: reading the changes since will tell. */
export const CONFIRMED = 'CONFIRMED'

export function blocked(entry: JournalEntry, reason: string): JournalEntry {
  const { nextRetryAt: _, ...others } = entry
  return { ...others, status: 'blocked', lastError: reason }
}

export const isConfirmed = (entry: JournalEntry) =>
  entry.status === 'blocked' && entry.lastError === CONFIRMED

/** Whether later writes have to wait for this one: it isn't settled, or made something that we can't name yet. */
export function isOpen(entry: JournalEntry): boolean {
  if (entry.view) return false
  return entry.status !== 'blocked' || (isConfirmed(entry) && entry.request.kind.endsWith('/create'))
}
