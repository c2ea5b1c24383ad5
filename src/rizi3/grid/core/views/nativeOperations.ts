/*
 * Passes view operations to the native app's queue and takes its reports back. On the way out,
 * `handOffOperations` picks the queue entries that the app can carry out and returns those that
 * the workspace handed off, together with the exported state. On the way back,
 * `settleNativeOutcomes` finds the operation of a report by its write id, shows the result here
 * and then confirms or fails it. A report counts only while its queue entry has the status
 * `handedOff`, so the hand-off has to come first.
 */
import { CODE, isTerminalCode } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridView } from '../model/view.ts'
import type { ViewOperation, ViewOperationError } from '../model/viewIntent.ts'
import { toViewConfigWrite } from './configChanges.ts'
import { type DraftContext, hasDeferredGrouping } from './draftContext.ts'
import { needsThisPage } from './dueOperations.ts'
import { commandOf } from './runOperation.ts'
import { changedView, showCommand, viewOf } from './viewCommands.ts'
import { ViewDraftError } from './viewErrors.ts'
import { makesView } from './viewWork.ts'

/** What the native app reports of an operation that it was given. */
export interface NativeOutcome {
  opId: string
  outcome: 'success' | 'failed'
  data?: unknown
  code?: number
  error?: { code: string; retryable: boolean }
}

/** Gives view operations to the native app's queue, with the state that they need there. */
export async function handOffOperations(context: DraftContext, ordered: boolean): Promise<JournalEntry[]> {
  const { workspace, session } = context
  if (!context.available || !context.canWrite()) return []
  const queue = await session.journal.listAll()
  // What is held back here stays in this page's queue, to be sent from here.
  const candidates = queue.filter(
    entry => entry.view && !needsThisPage(entry, queue) && !hasDeferredGrouping(context, entry.view),
  )
  const writeIds = await workspace.handOff(
    ordered,
    candidates.map(entry => entry.opId),
  )
  // Exported after the hand-off, so that the state given along already reflects it.
  const viewState = await workspace.exportState()
  await context.refresh()
  // Listed again because the entries read above are from before the hand-off.
  const handedOff = (await session.journal.listAll()).filter(entry => writeIds.includes(entry.opId))
  return handedOff.map(entry => ({ ...entry, viewState }))
}

/** Takes over what the native app did with operations that it was given. */
export async function settleNativeOutcomes(
  context: DraftContext,
  outcomes: readonly NativeOutcome[],
): Promise<void> {
  const queue = await context.session.journal.listAll()
  // An unknown id gets the place behind the last entry. With three entries that is 3, where
  // `queue` holds nothing, so the report is skipped below.
  const placeOf = ({ opId }: NativeOutcome) => {
    const place = queue.findIndex(entry => entry.opId === opId)
    return place < 0 ? queue.length : place
  }
  // Settled in queue order, whatever order the reports came in, since a later operation may need
  // the id of a view that an earlier one made.
  for (const outcome of [...outcomes].sort((a, b) => placeOf(a) - placeOf(b))) {
    const entry = queue[placeOf(outcome)]
    if (!entry?.view || entry.status !== 'handedOff') continue
    // Read again for each report, because settling the one before changes the operations.
    const { operations } = await context.workspace.read()
    const operation = operations.find(each => each.writeId === outcome.opId)
    if (operation) await settle(context, operation, outcome)
  }
  await context.changed()
  context.requestFlush()
}

async function settle(
  context: DraftContext,
  operation: ViewOperation,
  outcome: NativeOutcome,
): Promise<void> {
  const { workspace } = context
  const { operationId, writeId, intent } = operation
  const fail = (error: ViewOperationError) => workspace.fail(operationId, writeId, error)
  if (outcome.outcome !== 'success') {
    return void (await fail({ ...nativeError(operation, outcome), nextRetryAt: context.now() + 1000 }))
  }
  const view = (outcome.data as { view?: GridView } | null | undefined)?.view ?? null
  const isNamed = typeof view?.viewId === 'string' && view.viewId.trim() && typeof view.name === 'string'
  // Without an id there is no view of the server that the draft could become, and trying again
  // wouldn't bring one.
  if (makesView(intent) && !isNamed) return void (await fail({ code: 'MISSING_VIEW_ID', retryable: false }))
  try {
    // Comes before the confirmation, so that an operation whose result can't be taken over is
    // failed below and not confirmed.
    await takeOver(context, operation, view)
    await workspace.confirm(operationId, writeId, makesView(intent) ? view?.viewId : undefined)
  } catch (error) {
    // One report that makes no sense here must not keep the others from being heard.
    if (!(error instanceof ViewDraftError)) throw error
    const code = error.code === 'DEPENDENCY_PENDING' ? 'DEPENDENCY_FAILED' : error.code
    await fail({ code, retryable: false })
  }
}

/** Shows what the native app did to a view. */
async function takeOver(
  context: DraftContext,
  operation: ViewOperation,
  view: GridView | null,
): Promise<void> {
  const { workspace, session, clientId } = context
  const { operationId, writeId, intent, target } = operation
  if (intent.kind === 'saveConfig') {
    const { viewId } = await workspace.resolve(target)
    if (!viewId) throw new ViewDraftError('DEPENDENCY_PENDING')
    await session.views.acknowledge(toViewConfigWrite(operation, viewId, clientId))
    return
  }
  const command = await commandOf(context, operation)
  // Kept before anything is shown: `manage` takes a recorded result over without sending the
  // command again.
  if (makesView(command)) await workspace.recordResult(operationId, writeId, { view })
  const meta = await session.persistence.meta.get(session.tableId)
  await showCommand(context, command, changedView(command, viewOf(command, meta), view))
}

function nativeError({ intent }: ViewOperation, { code, error }: NativeOutcome): ViewOperationError {
  // The refusal may come as a number in `code` or as text in `error.code`, so both are compared.
  const isUnsaved =
    intent.kind === 'saveConfig' && (code === CODE.refused || error?.code === String(CODE.refused))
  // The app's own error code wins over the number; a report with neither counts as a network
  // failure.
  return {
    code: isUnsaved ? 'CONFIG_UNSAVED' : (error?.code ?? (code === undefined ? 'NETWORK' : String(code))),
    retryable: error?.retryable ?? !isTerminalCode(code),
  }
}
