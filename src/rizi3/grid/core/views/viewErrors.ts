/** A view intent or operation was refused. */
export class ViewDraftError extends Error {
  override readonly name = 'ViewDraftError'

  constructor(readonly code: ViewDraftCode) {
    super(code)
  }
}

export type ViewDraftCode =
  | 'INVALID_INTENT'
  | 'VIEW_NOT_FOUND'
  | 'PERMISSION_DENIED'
  | 'OPERATION_CONFLICT'
  | 'OPERATION_STATE'
  | 'DEPENDENCY_PENDING'
  | 'STORAGE_UNAVAILABLE'
  | 'WORKSPACE_INVALID'
  | 'DEFAULT_VIEW'
  | 'CONFIG_UNSAVED'
  | 'OFFLINE'

/** A view command or a write of a view's configuration failed. */
export class ViewCommandError extends Error {
  override readonly name = 'ViewCommandError'

  constructor(
    readonly reason: ViewCommandReason,
    /** The server's code. */
    readonly code?: number,
  ) {
    super(code === undefined ? reason : `${reason}: ${code}`)
  }
}

type ViewCommandReason =
  | 'failed'
  | 'uncertain'
  | 'busy'
  | 'offline'
  | 'unsaved'
  | 'invalidName'
  | 'defaultView'
  | 'missing'
  | 'expired'
