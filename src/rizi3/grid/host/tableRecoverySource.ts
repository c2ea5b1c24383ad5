import { getOrAdd } from '../../../common/getOrAdd.ts'
import { createRecoverySource, type GridRecoverySource, type GridSession } from '../core/index.ts'
import { currentBinding, isBoundTo, recoverySources } from './offlineScope.ts'
import { requestHostRecovery } from './recoveryRequests.ts'

const edits = new Map<GridSession, Set<() => boolean>>()

/** The table's part in the hand-over of unsent edits, for a page that belongs to an offline scope. */
export function createTableRecoverySource(localTableId: string): GridRecoverySource | undefined {
  const binding = currentBinding()
  if (!binding) return undefined
  const source = createRecoverySource({
    localTableId,
    binding,
    isBound: () => isBoundTo(binding),
    ask: requestHostRecovery,
    locks: navigator.locks,
    isOnline: () => navigator.onLine,
    finishEdits: session => [...(edits.get(session) ?? [])].every(finish => finish()),
    onEnd: () => void recoverySources.delete(source),
  })
  recoverySources.add(source)
  return source
}

/** Has an open cell editor finish before the host takes the table's edits over, until the returned function is called. */
export function registerRecoveryEdit(session: GridSession, finish: () => boolean): () => void {
  const ofSession = getOrAdd(edits, session, () => new Set())
  ofSession.add(finish)
  return () => {
    ofSession.delete(finish)
    if (!ofSession.size) edits.delete(session)
  }
}
