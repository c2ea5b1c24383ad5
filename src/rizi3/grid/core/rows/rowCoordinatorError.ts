/** The answer builds on a state that is gone: another tab was faster, or a column of ours was settled. Ask again. */
export const OUTDATED = 'outdated-answer'

/** Why the durable rows refuse a change. */
type RefusalCode =
  /** The session is no longer the one that asked. */
  | 'session-changed'
  /** The cache belongs to another account or another table of the server. */
  | 'identity-changed'
  | 'server-table-changed'
  /** The answer was asked for under another account or table. */
  | 'response-identity-changed'
  | typeof OUTDATED
  /** The change doesn't fit the cached rows: something before it is missing. */
  | 'revision-gap'
  | 'update-unknown-row'
  | 'update-deleted-row'
  | 'unproven-creation'
  /** The server said something that can't be. */
  | 'invalid-row-event'
  | 'invalid-sort-key'
  | 'conflicting-sort-key'
  | 'ambiguous-empty-update'
  | 'truncated-snapshot'
  | 'snapshot-missing-sort-key'
  | 'missing-sort-key'

/** Refuses a change of the durable rows that would part them from the server's. Nothing of it was written. */
export class RowCoordinatorError extends Error {
  readonly code: RefusalCode

  constructor(code: RefusalCode) {
    super(code)
    this.name = 'RowCoordinatorError'
    this.code = code
  }
}

const MISSING_BEFORE: readonly RefusalCode[] = [
  'revision-gap',
  'update-unknown-row',
  'update-deleted-row',
  'unproven-creation',
]

/** Whether something is missing that happened before: reading the server's log mends it. */
export function isMissingBefore(error: unknown): boolean {
  return error instanceof RowCoordinatorError && MISSING_BEFORE.includes(error.code)
}
