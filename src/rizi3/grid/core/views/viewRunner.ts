import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { ViewOperation, ViewWorkState } from '../model/viewIntent.ts'
import type { DraftContext } from './draftContext.ts'
import { dueOperations, hasEarlierConfigWrite, waitsForWrites } from './dueOperations.ts'
import { errorOf, runOperation } from './runOperation.ts'
import { resolveTarget } from './viewWork.ts'

/** After so long a page that died while it ran one is out of the way. */
export const LEASE_MS = 15_000
const RENEWAL_MS = 5_000

/** Runs view operations one by one, on one page at a time. */
export function createViewRunner(context: DraftContext) {
  const { workspace, now, onError } = context
  let owner: string | undefined

  const lease = () => {
    owner ??= context.newId()
    return workspace.acquireLease(owner, now() + LEASE_MS)
  }
  const mayRun = () => context.available && context.canWrite() && context.isOnline()
  /** Every edit of a cell comes by here, and the lease is a write to the disk. */
  const hasWork = async () =>
    (await context.session.journal.listAll()).some(({ view, status }) => view && status !== 'blocked')

  async function runNext(): Promise<boolean> {
    if (!mayRun() || !(await hasWork()) || !(await lease())) return false
    const renewal = setInterval(() => {
      if (context.canWrite()) lease().catch(onError)
    }, RENEWAL_MS)
    try {
      return await runDue()
    } finally {
      clearInterval(renewal)
      await workspace.releaseLease(owner!)
    }
  }

  /** Runs the first operation that needn't wait for something outside the view operations. */
  async function runDue(): Promise<boolean> {
    const state = await context.refresh()
    const queue = await context.session.journal.listAll()
    for (const operation of dueOperations(state, queue, now())) {
      const recovered = await recoverCreate(context, operation, state)
      if (recovered === 'done') return true
      if (recovered === 'wait' || (await hasToWait(state, operation, queue))) continue
      return run(operation)
    }
    return false
  }

  async function run(operation: ViewOperation): Promise<boolean> {
    const { operationId, writeId } = operation
    try {
      const dispatched = await workspace.markDispatched(operationId, writeId)
      if (dispatched) await runOperation(context, dispatched)
    } catch (error) {
      // Whoever may write again finds the operation as it is.
      if (!context.canWrite()) return false
      await workspace.fail(operationId, writeId, errorOf(error, operation, now()))
      onError(error)
    }
    await context.changed()
    return true
  }

  async function hasToWait(
    state: ViewWorkState,
    operation: ViewOperation,
    queue: readonly JournalEntry[],
  ): Promise<boolean> {
    const { session } = context
    const { intent, sequence } = operation
    if (intent.kind === 'saveConfig') return waitsForWrites(state, operation, queue)
    if (intent.kind !== 'duplicate') return false
    const { viewId } = resolveTarget(state, intent.source)
    if (!viewId || hasEarlierConfigWrite(viewId, sequence, queue)) return true
    const stored = await session.persistence.viewConfig.get(session.tableId, viewId)
    return Boolean(stored?.deferredGrouping || stored?.failedSettings?.length)
  }

  return {
    runNext,
    async stop(): Promise<void> {
      if (owner) await workspace.releaseLease(owner)
    },
  }
}

/**
 * The answer to a view that was made here may be lost. Before the server is asked again, the page looks whether it has a new
 * view of that name. One that never left can't be there: then somebody else has used the name.
 */
async function recoverCreate(
  context: DraftContext,
  operation: ViewOperation,
  { mappings }: ViewWorkState,
): Promise<'run' | 'wait' | 'done'> {
  const { intent, offlineCreateBaseline, dispatched, result, operationId, writeId, createdAt } = operation
  const { readServerViews, workspace, session, now } = context
  const mayExist = intent.kind === 'create' && offlineCreateBaseline && dispatched && !result
  const isRecent = now() - createdAt <= MAX_OPERATION_AGE_MS
  if (!mayExist || !isRecent || context.recordConfirmation || !readServerViews) return 'run'

  const views = await readServerViews().catch(() => null)
  if (!views || !context.isOnline() || !context.canWrite()) return 'wait'
  const name = intent.name.trim()
  const isKnown = (viewId: string) =>
    offlineCreateBaseline.includes(viewId) || mappings.some(mapping => mapping.viewId === viewId)
  const found = views.filter(
    view => view.name === name && view.type === 'GRID' && view.viewId?.trim() && !isKnown(view.viewId),
  )
  // Where it stays unclear the server tells: it doesn't do the same operation twice.
  if (found.length !== 1) return 'run'
  const [view] = found
  try {
    await session.views.refresh(view.viewId, true)
    if (!(await workspace.confirmRecoveredCreate(operationId, writeId, view))) return 'run'
  } catch {
    return 'wait'
  }
  await session.views.confirmed({ kind: 'create', name: intent.name }, view)
  await context.dispatchLedger?.finish({ lane: 'view-management', id: writeId })
  await context.changed()
  return 'done'
}
