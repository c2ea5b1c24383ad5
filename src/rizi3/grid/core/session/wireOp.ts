/*
 * Turns journal entries into the records that the host's upload queue takes. toWireOp copies the
 * entry, narrows its status and lays the request's body out as params; toServerWireOp first puts
 * the server's name for the table into the requests and then takes the same path. References to
 * views become one string each on the way.
 */
import { outboundRequest } from '../flush/gridApi.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { ViewTarget } from '../model/viewIntent.ts'

/** A queued write in the form that the host's upload queue takes. */
export interface WireOp
  extends Pick<
    JournalEntry,
    | 'opId'
    | 'seq'
    | 'createdAt'
    | 'step'
    | 'request'
    | 'patch'
    | 'attempts'
    | 'supersededCells'
    | 'cellAttempt'
    | 'mergedAttempt'
    | 'cellRolledBack'
    | 'view'
    | 'viewState'
  > {
  kind: string
  params: Readonly<Record<string, unknown>>
  status: 'pending' | 'handedOff' | 'blocked'
  viewId?: string
  /** The opIds that have to be uploaded first. */
  dependencies?: readonly string[]
}

export function toWireOp(entry: JournalEntry): WireOp {
  const { opId, seq, createdAt, step, request, patch, attempts, status, view, viewState } = entry
  const { supersededCells, cellAttempt, mergedAttempt, cellRolledBack } = entry
  // The optional members at the end are left out when they are unset, rather than passed on as
  // undefined. A status other than blocked and handedOff becomes pending, so an inflight entry
  // goes out as pending.
  return {
    opId,
    seq,
    createdAt,
    step,
    request,
    patch,
    attempts,
    kind: request.kind,
    params: { ...hostBody(entry), opId },
    status: status === 'blocked' || status === 'handedOff' ? status : 'pending',
    ...(supersededCells && { supersededCells }),
    ...(cellAttempt && { cellAttempt }),
    ...(mergedAttempt && { mergedAttempt }),
    ...(cellRolledBack && { cellRolledBack }),
    ...(view && { viewId: referenceTo(view.target), dependencies: view.dependencyWriteIds, view }),
    ...(view && viewState && { viewState }),
  }
}

/** The same with the request as the server reads it: it doesn't know the name that the table has on this device. */
export function toServerWireOp(
  entry: JournalEntry,
  { tableId, wireTableId }: { tableId: string; wireTableId?(): string | undefined },
): WireOp {
  // Writes to views go out without a change of the table's name.
  if (entry.view) return toWireOp(entry)
  const outbound = <Request extends GridRequest>(request: Request) =>
    outboundRequest(request, wireTableId?.() ?? tableId) as Request
  // The attempts are requests of their own and need the same renaming. The params follow by
  // themselves, as hostBody reads the rewritten request.
  const { request, cellAttempt, mergedAttempt } = entry
  return toWireOp({
    ...entry,
    request: outbound(request),
    cellAttempt: cellAttempt && outbound(cellAttempt),
    mergedAttempt: mergedAttempt && outbound(mergedAttempt),
  })
}

/** The host names views by one id each. */
function hostBody({ request }: JournalEntry): object {
  switch (request.kind) {
    case 'view/rename':
    case 'view/delete': {
      const { target, ...body } = request.body
      return { ...body, viewId: referenceTo(target) }
    }
    case 'view/duplicate': {
      const { source, ...body } = request.body
      return { ...body, viewId: referenceTo(source) }
    }
    case 'view/reorder': {
      const { targets, ...body } = request.body
      return { ...body, viewIds: targets.map(referenceTo) }
    }
    default:
      return request.body
  }
}

/**
 * A view that has no viewId yet is named by its draft: the draftId d1 gives local:d1.
 */
const referenceTo = ({ viewId, draftId }: ViewTarget): string => viewId ?? `local:${draftId}`
