/*
 * Carries one view operation to the server and settles it in the workspace. Management operations
 * are turned into a command, while configuration changes go out as a write with a mask of the
 * settings it touches. Either way the answer is taken over here first, then the confirmation is
 * recorded, the operation confirmed and the ledger entry finished, with the write id as the key
 * throughout. Failures leave as exceptions, from which `errorOf` makes the code and retry time to
 * keep with the operation.
 */
import type { ServerAnswer } from '../flush/dispatchLedger.ts'
import { CODE, isTerminalCode, MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { RequestOf } from '../model/request.ts'
import type { GridView, PartialViewWrite } from '../model/view.ts'
import type { ViewOperation, ViewOperationError, ViewTarget } from '../model/viewIntent.ts'
import { partialViewWrite } from '../query/viewWrites.ts'
import { toViewConfigWrite } from './configChanges.ts'
import { type DraftContext, hasDeferredGrouping, type ViewConfirmation } from './draftContext.ts'
import type { ViewManagement } from './viewCatalog.ts'
import { answeredView, carryOut, refusalOf, viewOf } from './viewCommands.ts'
import { ViewCommandError, ViewDraftError } from './viewErrors.ts'
import { findDraft, makesView } from './viewWork.ts'

/** Brings one operation to the server and takes its answer over. Throws when that fails; it can be run again then. */
export async function runOperation(context: DraftContext, operation: ViewOperation): Promise<void> {
  // Counted from the creation and not from the last attempt, so retries don't prolong an
  // operation's life.
  if (context.now() - operation.createdAt > MAX_OPERATION_AGE_MS) throw new ViewDraftError('OPERATION_STATE')
  if (operation.intent.kind === 'saveConfig') return saveConfig(context, operation)
  const { operationId, writeId } = operation
  const command = await commandOf(context, operation)
  const view = await manage(context, operation, command)
  // Only a command that makes a view passes one on, so that `confirm` gets an id just where a
  // draft has become a view.
  const made = makesView(command) ? view : null
  await record(context, operation, 'success', made)
  await context.workspace.confirm(operationId, writeId, made?.viewId)
  // Finished last: if a step before it throws, the ledger entry is still open for the next run.
  await context.dispatchLedger?.finish({ lane: 'view-management', id: writeId })
}

/** What to remember of an operation that failed. */
export function errorOf(error: unknown, operation: ViewOperation, now: number): ViewOperationError {
  // The wait doubles with the attempts: 1 s at 0, 8 s at 3, and from 6 on 64 s, which is cut to 60
  // s.
  const nextRetryAt = now + Math.min(60_000, 1000 * 2 ** Math.min(operation.attempts, 6))
  // Draft errors come from the state kept here, so they aren't retried as they stand, though a
  // time is noted.
  if (error instanceof ViewDraftError) return { code: error.code, retryable: false, nextRetryAt }
  // Whatever isn't one of the two known error classes, such as a failed request, counts as a
  // network failure and is tried again.
  if (!(error instanceof ViewCommandError)) return { code: 'NETWORK', retryable: true, nextRetryAt }
  const isUnsaved = error.code === CODE.refused && operation.intent.kind === 'saveConfig'
  // These reasons are final whatever the code says; for the others the code decides.
  const isFinal = ['invalidName', 'defaultView', 'missing', 'expired'].includes(error.reason)
  return {
    code: isUnsaved ? 'CONFIG_UNSAVED' : error.reason,
    retryable: !isFinal && !isTerminalCode(error.code),
    nextRetryAt,
  }
}

/** The command of a management operation, with the server's names of the views. */
export async function commandOf(
  { workspace }: { workspace: Pick<DraftContext['workspace'], 'resolve'> },
  { intent, target }: Pick<ViewOperation, 'intent' | 'target'>,
): Promise<ViewManagement> {
  // Throws while a view has no id on the server, so that no command goes out without one.
  const serverId = async (of: ViewTarget) => {
    const { viewId } = await workspace.resolve(of)
    if (!viewId) throw new ViewDraftError('DEPENDENCY_PENDING')
    return viewId
  }
  switch (intent.kind) {
    case 'create':
      return { kind: 'create', name: intent.name }
    case 'duplicate':
      return { kind: 'duplicate', viewId: await serverId(intent.source), name: intent.name }
    case 'rename':
      return { kind: 'rename', viewId: await serverId(target), name: intent.name }
    case 'delete':
      return { kind: 'delete', viewId: await serverId(target) }
    case 'reorder': {
      // Unlike `serverId`, this leaves out views without an id: targets that resolve to `a`,
      // nothing and `b` give `['a', 'b']`.
      const targets = await Promise.all(intent.targets.map(each => workspace.resolve(each)))
      // A view that was deleted or refused before it came to the server has no place there.
      return { kind: 'reorder', viewIds: targets.flatMap(each => each.viewId ?? []) }
    }
    case 'saveConfig':
      throw new Error('Not a management operation')
  }
}

/** Sends a management command, once however often it has to be tried, and takes its consequences over. */
async function manage(
  context: DraftContext,
  operation: ViewOperation,
  command: ViewManagement,
): Promise<GridView | null> {
  const { persistence, tableId } = context.session
  if (!context.canWrite() || !context.isOnline() || !context.sendManagement)
    throw new ViewDraftError('PERMISSION_DENIED')
  const meta = await persistence.meta.get(tableId)
  if (!meta) throw new ViewDraftError('VIEW_NOT_FOUND')
  const { operationId, writeId, result } = operation
  // An earlier run got the answer but didn't reach the confirmation. The recorded view is taken
  // over without sending again, also when it is null, as the result is an object around it. This
  // has to come before the refusal check, which could find a view missing that this very command
  // has deleted.
  if (result) return carryOut(context, command, async () => result.view)
  const refusal = refusalOf(command, meta)
  if (refusal) throw new ViewDraftError(refusal === 'missing' ? 'VIEW_NOT_FOUND' : 'DEFAULT_VIEW')

  return carryOut(context, command, async () => {
    const answer = await sendCommand(context, operation, command)
    // The right to write may have been lost while the answer was awaited; then nothing of it is
    // taken over.
    if (!context.canWrite()) throw new ViewDraftError('PERMISSION_DENIED')
    const view = answeredView(command, viewOf(command, meta), answer)
    // Recorded as soon as the answer is understood, so that a failure in a later step leads to the
    // shortcut above and not to a second command.
    await context.workspace.recordResult(operationId, writeId, { view })
    return view
  })
}

async function sendCommand(
  context: DraftContext,
  operation: ViewOperation,
  command: ViewManagement,
): Promise<ServerAnswer> {
  const { session, dispatchLedger, sendManagement, wireTableId } = context
  const { writeId, createdAt } = operation
  // The write id serves as the `opId` and stays the same over all attempts, so a repeated command
  // can be recognised as the same one.
  const sent = { ...command, opId: writeId, createdAt, clientId: await clientOf(context, operation) }
  if (!dispatchLedger) return sendManagement!(sent, session.tableId)
  const serverTableId = wireTableId?.() ?? session.tableId
  // What goes out is the command and table id that the ledger hands to the callback, not the
  // values built above.
  return dispatchLedger.send(
    { lane: 'view-management', id: writeId, covers: [writeId], command: sent, serverTableId },
    frozen => sendManagement!(frozen.command, frozen.serverTableId),
  )
}

async function saveConfig(context: DraftContext, operation: ViewOperation): Promise<void> {
  const { workspace, session, dispatchLedger } = context
  const { operationId, writeId, target } = operation
  const { viewId } = await workspace.resolve(target)
  if (!viewId) throw new ViewDraftError('DEPENDENCY_PENDING')
  if (session.views.isDeleted(viewId)) throw new ViewDraftError('VIEW_NOT_FOUND')
  const isDeferred = hasDeferredGrouping(context, operation)
  // Where confirmations are recorded, a change with a deferred grouping fails as a whole.
  // Elsewhere the grouping is split off and kept on this device, and the rest is sent.
  if (isDeferred && context.recordConfirmation) throw new ViewDraftError('CONFIG_UNSAVED')

  // If the ledger already holds a request for this write, its body is used again, even if the
  // operation's changes would give another one now.
  const frozen = await dispatchLedger?.get('view-config', writeId)
  const write = frozen
    ? partialViewWrite(frozen.request.body)
    : withoutGrouping(toViewConfigWrite(operation, viewId, await clientOf(context, operation)), isDeferred)
  // A deferred grouping that was the only change leaves an empty mask. Nothing is sent then and
  // the outcome is `cancelled`, but the operation is still confirmed.
  const isSent = write.updateMask.length > 0
  if (isSent) {
    const { code } = await sendConfig(context, writeId, { kind: 'view/config', body: write })
    // Thrown before the acknowledgement, so that a refused write never counts as taken by the
    // server.
    if (code !== CODE.ok) throw new ViewCommandError('failed', code)
    await session.views.acknowledge(write)
  }
  if (isDeferred) await keepGroupingHere(context, target, viewId)
  await record(context, operation, isSent ? 'success' : 'cancelled', null)
  await workspace.confirm(operationId, writeId)
  await dispatchLedger?.finish({ lane: 'view-config', id: writeId })
}

async function sendConfig(
  { dispatchLedger, outboundRequest, sendConfig: send }: DraftContext,
  id: string,
  request: RequestOf<'view/config'>,
): Promise<ServerAnswer> {
  if (!dispatchLedger) return send(request)
  const outbound = outboundRequest?.(request) ?? request
  return dispatchLedger.send({ lane: 'view-config', id, covers: [id], request: outbound }, frozen =>
    send(frozen.request),
  )
}

/**
 * The setting has to leave the mask as well as the body, because the mask tells which settings are
 * written: `['sorts', 'grouping']` becomes `['sorts']`.
 */
function withoutGrouping(write: PartialViewWrite, isDeferred: boolean): PartialViewWrite {
  if (!isDeferred) return write
  const { grouping: _, ...rest } = write
  return { ...rest, updateMask: write.updateMask.filter(setting => setting !== 'grouping') }
}

/**
 * Stores the draft's whole configuration, or what was stored before if there is no draft, and
 * marks the grouping as deferred.
 */
async function keepGroupingHere(context: DraftContext, target: ViewTarget, viewId: string): Promise<void> {
  const { persistence, tableId } = context.session
  const draft = findDraft(await context.workspace.read(), target)
  await persistence.viewConfig.update(tableId, viewId, stored => ({
    ...stored,
    tableId,
    viewId,
    config: draft?.config ?? stored?.config ?? {},
    columns: draft?.columns ?? stored?.columns,
    deferredGrouping: true,
    updatedAt: context.now(),
  }))
}

/** Whoever queued the operation sends it, also from another page. */
async function clientOf({ session, dispatchLedger, clientId }: DraftContext, { writeId }: ViewOperation) {
  if (!dispatchLedger) return clientId
  const entries = await session.journal.listAll()
  // Falls back to this page's client when the entry is no longer in the journal.
  return entries.find(entry => entry.opId === writeId)?.clientId ?? clientId
}

async function record(
  context: DraftContext,
  { writeId }: ViewOperation,
  outcome: ViewConfirmation['outcome'],
  view: GridView | null,
): Promise<void> {
  // Only these four members of a view are passed on; without a view the confirmation has no `view`
  // member at all.
  const known = view && { viewId: view.viewId, name: view.name, type: view.type, tableId: view.tableId }
  await context.recordConfirmation?.({ opIds: [writeId], outcome, ...(known && { view: known }) })
}
