import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type {
  DraftMapping,
  DraftView,
  StoredViewWork,
  ViewIntent,
  ViewLease,
  ViewOperation,
  ViewTarget,
  ViewWorkState,
} from '../model/viewIntent.ts'
import { toViewConfigWrite } from './configChanges.ts'
import { ViewDraftError } from './viewErrors.ts'

/** The changes to a table's views, while a step works on them. Everything in it belongs to that step. */
export interface ViewWork {
  tableId: string
  stateVersion: number
  views: DraftView[]
  mappings: DraftMapping[]
  operations: ViewOperation[]
  lease?: ViewLease
  active?: ViewTarget
}

/** Puts the stored state and the live operations of the queue together. */
export function readViewWork(tableId: string, stored: unknown, entries: readonly JournalEntry[]): ViewWork {
  const { receipts, ...state } = structuredClone(storedViewWork(tableId, stored))
  const live = entries.filter(entry => entry.view).map(operationOf)
  return {
    ...state,
    views: [...state.views],
    mappings: [...state.mappings],
    operations: [...receipts, ...live].sort((a, b) => a.sequence - b.sequence),
  }
}

/** A stored value, or the fresh state of a table that has none. Throws for anything else. */
export function storedViewWork(tableId: string, stored: unknown): StoredViewWork {
  if (stored === undefined || stored === null) {
    return { tableId, stateVersion: 0, views: [], mappings: [], receipts: [] }
  }
  const { tableId: owner, stateVersion, views, mappings, receipts } = stored as Partial<StoredViewWork>
  const isWhole = owner === tableId && Number.isSafeInteger(stateVersion)
  if (!isWhole || ![views, mappings, receipts].every(Array.isArray))
    throw new ViewDraftError('WORKSPACE_INVALID')
  return stored as StoredViewWork
}

/** The stored form. Old receipts go, as no repetition of them is accepted any more; those that drafts came from stay. */
export function storeViewWork({ operations, ...state }: ViewWork, now: number): StoredViewWork {
  const origins = new Set(state.views.map(view => view.createdBy))
  const receipts = operations.filter(
    operation =>
      !isLive(operation) &&
      (operation.createdAt >= now - MAX_OPERATION_AGE_MS || origins.has(operation.operationId)),
  )
  return { ...state, receipts }
}

/** Whether an intent or command gives the table one more view. */
export function makesView({ kind }: Pick<ViewIntent, 'kind'>): boolean {
  return kind === 'create' || kind === 'duplicate'
}

/** Whether the operation still has to reach the server. */
export function isLive({ state }: ViewOperation): boolean {
  return state === 'pending' || state === 'failed'
}

/** Whether the operation has failed for good. It stays, so that people can see what wasn't done. */
export function isRefused({ state, error }: ViewOperation): boolean {
  return state === 'failed' && !error?.retryable
}

/** Whether the operation may still leave. One that waits for a refused one never will. */
export function mayBeSent(
  { operations }: Pick<ViewWorkState, 'operations'>,
  operation: ViewOperation,
): boolean {
  const { dependencies } = operation
  const isStuck = operations.some(each => dependencies.includes(each.operationId) && isRefused(each))
  return isLive(operation) && !isRefused(operation) && !isStuck
}

function operationOf(entry: JournalEntry): ViewOperation {
  const { view, opId, seq, status, attempts, createdAt, nextRetryAt, lastError } = entry
  if (!view?.intent) throw new ViewDraftError('WORKSPACE_INVALID')
  const { dependencyWriteIds: _, error, ...record } = structuredClone(view)
  const isBlocked = status === 'blocked'
  const failure =
    error ?? (isBlocked ? { code: lastError ?? 'OPERATION_STATE', retryable: false } : undefined)
  return {
    ...record,
    writeId: opId,
    sequence: seq,
    attempts,
    createdAt,
    state: failure ? 'failed' : 'pending',
    ...(status === 'handedOff' && { delivery: 'handedOff' }),
    ...(failure && { error: { ...failure, ...(nextRetryAt !== undefined && { nextRetryAt }) } }),
  }
}

/** The queue entry of a live operation. */
export function entryOf(
  operation: ViewOperation,
  work: ViewWork,
  before: JournalEntry | undefined,
  ownClientId: string,
): JournalEntry {
  const clientId = before?.clientId ?? ownClientId
  const { operationId, intentKey, intent, target, dependencies, offlineCreateBaseline, acceptedVersion } =
    operation
  const { dispatched, error, result } = operation
  const request = requestOf(operation, work, clientId)
  const { nextRetryAt: _, ...kept } = before ?? {}
  const entry: JournalEntry = {
    ...kept,
    tableId: work.tableId,
    opId: operation.writeId,
    clientId,
    seq: operation.sequence,
    step: request.kind,
    patch: null,
    request,
    status: statusOf(operation),
    attempts: operation.attempts,
    createdAt: operation.createdAt,
    ...(error?.nextRetryAt !== undefined && { nextRetryAt: error.nextRetryAt }),
    view: {
      operationId,
      intentKey,
      intent,
      target,
      dependencies,
      dependencyWriteIds: work.operations
        .filter(each => dependencies.includes(each.operationId))
        .map(each => each.writeId),
      ...(offlineCreateBaseline && { offlineCreateBaseline }),
      acceptedVersion,
      dispatched,
      ...(error && { error: { code: error.code, retryable: error.retryable } }),
      ...(result && { result }),
    },
  }
  return before && isEqualJson(before, entry) ? before : entry
}

function statusOf({ state, error, delivery }: ViewOperation): JournalEntry['status'] {
  if (state === 'failed' && !error?.retryable) return 'blocked'
  return delivery ?? 'pending'
}

/** The operation as it would leave now: with the server's ids as far as they are known. */
export function requestOf(
  operation: Pick<ViewOperation, 'intent' | 'target' | 'writeId'>,
  work: Pick<ViewWork, 'tableId' | 'mappings'>,
  clientId: string,
): GridRequest {
  const { intent, target, writeId: opId } = operation
  const body = { tableId: work.tableId, opId, clientId }
  switch (intent.kind) {
    case 'saveConfig': {
      const { viewId, draftId } = resolveTarget(work, target)
      return {
        kind: 'view/config',
        body: toViewConfigWrite(operation, viewId ?? `local:${draftId}`, clientId),
      }
    }
    case 'create':
      return { kind: 'view/create', body: { ...body, name: intent.name } }
    case 'duplicate':
      return {
        kind: 'view/duplicate',
        body: { ...body, source: resolveTarget(work, intent.source), name: intent.name },
      }
    case 'rename':
      return {
        kind: 'view/rename',
        body: { ...body, target: resolveTarget(work, target), name: intent.name },
      }
    case 'delete':
      return { kind: 'view/delete', body: { ...body, target: resolveTarget(work, target) } }
    case 'reorder':
      return {
        kind: 'view/reorder',
        body: { ...body, targets: intent.targets.map(each => resolveTarget(work, each)) },
      }
  }
}

/** The server's name of a view as soon as it has one. */
export function resolveTarget({ mappings }: Pick<ViewWorkState, 'mappings'>, target: ViewTarget): ViewTarget {
  const mapping = target.draftId && mappings.find(({ draftId }) => draftId === target.draftId)
  return mapping ? { viewId: mapping.viewId } : target
}

/** The same text for every name of one view. */
export function viewKey(work: Pick<ViewWorkState, 'mappings'>, target: ViewTarget): string {
  const { viewId, draftId } = resolveTarget(work, target)
  return viewId === undefined ? `draft:${draftId}` : `view:${viewId}`
}

export function findDraft(
  work: Pick<ViewWorkState, 'mappings' | 'views'>,
  target: ViewTarget,
): DraftView | undefined {
  const key = viewKey(work, target)
  return work.views.find(view => viewKey(work, view.target) === key)
}
