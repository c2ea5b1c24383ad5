import { fieldIdsOf } from '../journal/remapRequest.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { ViewOperation, ViewWorkState } from '../model/viewIntent.ts'
import { isLive, isRefused, mayBeSent, resolveTarget, viewKey } from './viewWork.ts'

/** The operations that may be sent now, whatever becomes of the others, in their order. */
export function dueOperations(
  state: ViewWorkState,
  queue: readonly JournalEntry[],
  now: number,
): ViewOperation[] {
  const entries = new Map(queue.map(entry => [entry.opId, entry]))
  return state.operations.filter((operation, place) => {
    const entry = entries.get(operation.writeId)
    const isDue = mayBeSent(state, operation) && (operation.error?.nextRetryAt ?? 0) <= now
    return (
      isDue &&
      entry !== undefined &&
      entry.status !== 'handedOff' &&
      operation.dependencies.every(id => isConfirmed(state, id)) &&
      // What was refused for good changes nothing any more.
      !state.operations
        .slice(0, place)
        .some(earlier => isLive(earlier) && !isRefused(earlier) && areInConflict(state, earlier, operation))
    )
  })
}

function isConfirmed({ operations }: ViewWorkState, operationId: string): boolean {
  return operations.some(each => each.operationId === operationId && each.state === 'confirmed')
}

/** Whether two operations would come out differently in another order. */
function areInConflict(state: ViewWorkState, a: ViewOperation, b: ViewOperation): boolean {
  const kinds = [a.intent.kind, b.intent.kind]
  if (!kinds.includes('reorder')) return viewKey(state, a.target) === viewKey(state, b.target)
  return kinds.every(kind => ['create', 'duplicate', 'delete', 'reorder'].includes(kind))
}

/** Whether a configuration change has to wait for earlier writes of the table: its fields, or the same view. */
export function waitsForWrites(
  state: ViewWorkState,
  { sequence, target }: ViewOperation,
  queue: readonly JournalEntry[],
): boolean {
  const { viewId } = resolveTarget(state, target)
  return earlierWrites(queue, sequence).some(
    ({ request }) =>
      request.kind.startsWith('field/') || (request.kind === 'view/config' && request.body.viewId === viewId),
  )
}

/** Whether a view's configuration is still on its way to the server, from where a copy would take it. */
export function hasEarlierConfigWrite(
  viewId: string,
  sequence: number,
  queue: readonly JournalEntry[],
): boolean {
  return queue.some(
    ({ seq, status, request }) =>
      seq < sequence &&
      status !== 'blocked' &&
      request.kind === 'view/config' &&
      request.body.viewId === viewId,
  )
}

/** Operations that the native app can't carry out as it doesn't know the fields that this page has changed. */
export function needsThisPage(entry: JournalEntry, queue: readonly JournalEntry[]): boolean {
  const hasFieldWrites = earlierWrites(queue, entry.seq).some(({ request }) =>
    request.kind.startsWith('field/'),
  )
  if (!hasFieldWrites) return false
  const { request } = entry
  return (
    request.kind === 'view/duplicate' || (request.kind === 'view/config' && fieldIdsOf(request).length > 0)
  )
}

/** Earlier writes that aren't view operations and that still reach the server. */
function earlierWrites(queue: readonly JournalEntry[], sequence: number): JournalEntry[] {
  return queue.filter(({ seq, view, status }) => seq < sequence && !view && status !== 'blocked')
}
