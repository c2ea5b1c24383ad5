/** Why the durable rows refuse a change. */
export type RefusalCode =
  /** The session is no longer the one that asked. */
  | 'session-changed'
  /** The cache belongs to another account or another table of the server. */
  | 'identity-changed'
  | 'server-table-changed'
  /** The answer was asked for under another account or table, or before the rows were read anew. */
  | 'response-identity-changed'
  | 'response-generation-changed'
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
