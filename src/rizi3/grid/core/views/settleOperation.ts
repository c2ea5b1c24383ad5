import type { GridView } from '../model/view.ts'
import type { ViewOperation, ViewOperationError } from '../model/viewIntent.ts'
import { cancel } from './admitOperation.ts'
import { changedSettings, changesNotCovered, withoutField } from './configChanges.ts'
import { joinDrafts, releaseSettings } from './draftViews.ts'
import { ViewDraftError } from './viewErrors.ts'
import { findDraft, isLive, isRefused, type ViewWork, viewKey } from './viewWork.ts'

/** Notes which view of the server a draft has become. Throws when either belongs to another one. */
export function mapDraft(
  work: ViewWork,
  { operationId, target }: ViewOperation,
  viewId: string | undefined,
): void {
  const { draftId } = target
  if (!viewId || !draftId) throw new ViewDraftError('INVALID_INTENT')
  const known = work.mappings.find(mapping => mapping.draftId === draftId || mapping.viewId === viewId)
  if (known && (known.draftId !== draftId || known.viewId !== viewId))
    throw new ViewDraftError('OPERATION_CONFLICT')
  if (known) return
  joinDrafts(work, { draftId }, { viewId })
  work.mappings.push({ draftId, viewId, operationId })
}

/** The server has done it: what wasn't changed again since needn't win over its copy any more. */
export function finish(work: ViewWork, operation: ViewOperation): void {
  const { intent, target, acceptedVersion } = operation
  operation.state = 'confirmed'
  delete operation.error
  delete operation.delivery
  work.stateVersion++
  replaceRefused(work, operation)
  const draft = findDraft(work, target)
  if (!draft) return
  if (intent.kind === 'rename') releaseSettings(draft, ['name'], acceptedVersion)
  if (intent.kind !== 'saveConfig') return
  releaseSettings(draft, changedSettings(intent.changes), acceptedVersion)
}

/** What the server refused is shown over its copy, and would hide for good what it has taken since. */
function replaceRefused(work: ViewWork, { intent, target, sequence }: ViewOperation): void {
  const key = viewKey(work, target)
  for (const older of work.operations) {
    const isOfSameKind = older.intent.kind === intent.kind && viewKey(work, older.target) === key
    if (!isOfSameKind || !isRefused(older) || older.sequence > sequence) continue
    if (older.intent.kind === 'saveConfig' && intent.kind === 'saveConfig') {
      older.intent = { ...older.intent, changes: changesNotCovered(older.intent.changes, intent.changes) }
      if (Object.keys(older.intent.changes).length) continue
    }
    cancel(older)
  }
}

/** A field is gone: a change goes on without it, and the server's copy shows again where nothing else was set. */
export function dropField(work: ViewWork, operation: ViewOperation, fieldId: string): void {
  const { intent, target, acceptedVersion } = operation
  if (intent.kind !== 'saveConfig') return
  const changes = withoutField(intent.changes, fieldId)
  const left = changedSettings(changes)
  const lost = changedSettings(intent.changes).filter(setting => !left.includes(setting))
  const draft = findDraft(work, target)
  if (draft) releaseSettings(draft, lost, acceptedVersion)
  operation.intent = { ...intent, changes }
  if (!left.length && (!operation.dispatched || isRefused(operation))) cancel(operation)
}

export function failOperation(work: ViewWork, operation: ViewOperation, error: ViewOperationError): void {
  operation.state = 'failed'
  operation.error = { ...error }
  delete operation.delivery
  work.stateVersion++
}

/** Whether a view of the server can only be the one that an operation should make: its answer was lost. */
export function isRecoveredCreate(work: ViewWork, operation: ViewOperation, view: GridView): boolean {
  const { intent, offlineCreateBaseline, target } = operation
  if (intent.kind !== 'create' || !offlineCreateBaseline || !target.draftId || !isLive(operation))
    return false
  const name = intent.name.trim()
  const isSameName = (each: ViewOperation) =>
    each !== operation && isLive(each) && each.intent.kind === 'create' && each.intent.name.trim() === name
  return (
    !offlineCreateBaseline.includes(view.viewId) &&
    view.name === name &&
    view.type === 'GRID' &&
    !work.mappings.some(({ draftId, viewId }) => draftId === target.draftId || viewId === view.viewId) &&
    !work.operations.some(isSameName)
  )
}
