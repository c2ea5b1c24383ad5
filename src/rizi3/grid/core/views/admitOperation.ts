/*
 * Checks an intent on the table's views, changes the drafts that people see and queues an
 * operation for the server, all by changing `work` in place. The order matters: replays and
 * offline refusals are settled first, unsent drafts are looked up before the delete hides them,
 * and older operations are absorbed before the new one joins the queue. Errors can still be thrown
 * after `work` has been changed, so it is only consistent once the call returns.
 */
import type { DraftView, ViewIntent, ViewOperation, ViewTarget, ViewWorkState } from '../model/viewIntent.ts'
import { changesCovered, mergeConfigChanges } from './configChanges.ts'
import { changeDraft, ensureDraft, offlineDeleteRefusal, type ViewBase, visibleViews } from './draftViews.ts'
import { ViewDraftError } from './viewErrors.ts'
import { findDraft, isLive, isRefused, resolveTarget, type ViewWork, viewKey } from './viewWork.ts'

export interface Admission {
  operationId: string
  intent: ViewIntent
  intentKey: string
}

interface Tools {
  newId(): string
  now: number
}

/** Takes an intent into the work: shows it at once and queues what the server has to do. */
export function admitOperation(
  work: ViewWork,
  { operationId, intent, intentKey }: Admission,
  base: ViewBase,
  { newId, now }: Tools,
): { kind: 'accepted' | 'replayed'; operation: ViewOperation } {
  // The same id with the same key gets the stored operation back and changes nothing; with another
  // key it is a conflict.
  const known = work.operations.find(operation => operation.operationId === operationId)
  if (known) {
    if (known.intentKey !== intentKey) throw new ViewDraftError('OPERATION_CONFLICT')
    return { kind: 'replayed', operation: known }
  }
  if (base.offline && intent.kind === 'delete') {
    const refusal = offlineDeleteRefusal(work, intent.target, base)
    if (refusal) throw new ViewDraftError(refusal)
  }
  // Has to come before `showIntent`: that hides the draft, and a hidden draft no longer counts as
  // unsent.
  const unsent = intent.kind === 'delete' ? unsentDraft(work, intent.target) : undefined
  makeRetriesDue(work)

  // Written to `work` only at the end. From state version 7, both the touched marks and
  // `acceptedVersion` get 8.
  const version = work.stateVersion + 1
  const draft = showIntent(work, { operationId, intent }, base, version, newId)
  const writeId = newId()
  const isTaken = work.operations.some(operation => operation.writeId === writeId)
  if (typeof writeId !== 'string' || !writeId || isTaken) throw new ViewDraftError('OPERATION_CONFLICT')
  // While the target still resolves to a draft, the operation depends on the one that made the
  // draft. A create or duplicate made its own draft and so depends on nothing.
  const { draftId } = resolveTarget(work, draft.target)
  // Kept only for a view created offline, and only if the list isn't empty and every view in it
  // has an id.
  const serverViews = base.views.map(view => view.viewId)
  const operation: ViewOperation = {
    operationId,
    writeId,
    intentKey,
    intent,
    target: { ...draft.target },
    // The place in the queue is given when the step is stored.
    sequence: 0,
    acceptedVersion: version,
    createdAt: now,
    dependencies: draftId && draft.createdBy !== operationId ? [draft.createdBy!] : [],
    state: 'pending',
    dispatched: false,
    attempts: 0,
    ...(intent.kind === 'create' &&
      base.offline &&
      serverViews.length > 0 &&
      serverViews.every(Boolean) && { offlineCreateBaseline: serverViews }),
  }
  // Must run before the push, or the new operation would find itself among the pending ones and
  // cancel itself.
  absorbOlder(work, operation)
  work.operations.push(operation)
  // The server knows nothing of this view, so its operations are cancelled and the delete is
  // complete without being sent.
  if (unsent) {
    for (const each of unsent) cancel(each)
    operation.state = 'confirmed'
  }
  work.stateVersion = version
  return { kind: 'accepted', operation }
}

/** Applies the intent to the views that people see; gives the entry that the operation works on. */
function showIntent(
  work: ViewWork,
  { operationId, intent }: Pick<Admission, 'operationId' | 'intent'>,
  base: ViewBase,
  version: number,
  newId: () => string,
): DraftView {
  switch (intent.kind) {
    case 'reorder': {
      // An order has to name every visible view exactly once. With three visible views, the
      // targets a, b, b make a set of two and are refused.
      const visible = visibleViews(work, base)
      const named = new Set(intent.targets.map(target => viewKey(work, target)))
      const isComplete = named.size === intent.targets.length && named.size === visible.size
      if (!isComplete || ![...named].every(key => visible.has(key)))
        throw new ViewDraftError('INVALID_INTENT')
      for (const operation of refused(work, 'reorder')) cancel(operation)
      // An order belongs to no single view; the default view's entry merely serves as its target.
      return ensureDraft(work, { viewId: base.defaultViewId }, base)
    }
    case 'create':
      return addDraft(work, newId(), {
        name: intent.name.trim(),
        config: {},
        columns: [...base.defaultColumns],
        createdBy: operationId,
      })
    case 'duplicate': {
      const source = ensureDraft(work, intent.source, base)
      // A copy is taken only from a view that is no longer a draft and has no live operations.
      const isUnfinished =
        resolveTarget(work, source.target).draftId || liveOperations(work, source.target).length
      if (isUnfinished) throw new ViewDraftError('DEPENDENCY_PENDING')
      const { config, columns } = structuredClone(source)
      return addDraft(work, newId(), { name: intent.name.trim(), config, columns, createdBy: operationId })
    }
    case 'rename': {
      const draft = ensureDraft(work, intent.target, base)
      draft.name = intent.name.trim()
      draft.touched = { ...draft.touched, name: version }
      return draft
    }
    case 'saveConfig': {
      const draft = ensureDraft(work, intent.target, base)
      changeDraft(draft, intent.changes, version)
      // A refused save goes only if the new one sets everything it set. If it set filter and sorts
      // and the new one sets just sorts, it stays.
      for (const operation of refused(work, 'saveConfig')) {
        const isCovered =
          operation.intent.kind === 'saveConfig' && changesCovered(operation.intent.changes, intent.changes)
        if (isCovered && viewKey(work, operation.target) === viewKey(work, draft.target)) cancel(operation)
      }
      return draft
    }
    case 'delete': {
      const draft = ensureDraft(work, intent.target, base)
      const { viewId } = resolveTarget(work, draft.target)
      const isDefault = base.views.some(view => view.viewId === viewId && view.isDefault)
      if (viewId === base.defaultViewId || isDefault) throw new ViewDraftError('DEFAULT_VIEW')
      // The entry is hidden, not removed, and whoever had this view active moves to the default
      // one.
      draft.hidden = true
      if (work.active && viewKey(work, work.active) === viewKey(work, draft.target)) {
        work.active = { viewId: base.defaultViewId }
      }
      return draft
    }
  }
}

function addDraft(
  work: ViewWork,
  id: string,
  content: Pick<DraftView, 'name' | 'config' | 'columns' | 'createdBy'>,
): DraftView {
  const target: ViewTarget = { draftId: `draft_${id}` }
  // Two entries with one draft id could not be told apart by their target.
  const isTaken = work.views.some(view => view.target.draftId === target.draftId)
  if (typeof id !== 'string' || isTaken) throw new ViewDraftError('OPERATION_CONFLICT')
  const draft: DraftView = { target, ...content, touched: {}, hidden: false }
  work.views.push(draft)
  return draft
}

/** Everything that waits for a view made here, if the server has none of it: then it need never hear of it. */
function unsentDraft(work: ViewWork, target: ViewTarget): ViewOperation[] | undefined {
  const draft = resolveTarget(work, target).draftId ? findDraft(work, target) : undefined
  if (!draft || draft.hidden) return undefined
  const origin = work.operations.find(operation => operation.operationId === draft.createdBy)
  if (!origin || !isLive(origin) || origin.result) return undefined
  const waiting = work.operations.filter(
    each => isLive(each) && each.dependencies.includes(origin.operationId),
  )
  // A recorded delivery counts as having left, even without the dispatched mark.
  const hasLeft = (each: ViewOperation) => each.dispatched || each.delivery !== undefined
  // A creation that left but was refused still counts as unsent; a waiting operation that has left
  // rules it out in any case.
  if ((hasLeft(origin) && !isRefused(origin)) || waiting.some(hasLeft)) return undefined
  return [origin, ...waiting]
}

/** A newer change of a view takes along what an older one, still here, would have done. */
function absorbOlder(work: ViewWork, operation: ViewOperation): void {
  const { intent } = operation
  if (intent.kind !== 'rename' && intent.kind !== 'saveConfig') return
  const older = liveOperations(work, operation.target).filter(
    each =>
      each.state === 'pending' && !each.dispatched && !each.delivery && each.intent.kind === intent.kind,
  )
  // Goes from newest to oldest, since each merge lets the changes gathered so far win. With sorts
  // A, then sorts B waiting and a new filter, B joins first and A can't replace it.
  for (const each of older.reverse()) {
    if (operation.intent.kind === 'saveConfig' && each.intent.kind === 'saveConfig') {
      const changes = mergeConfigChanges(each.intent.changes, operation.intent.changes)
      // A new intent object is set and `intentKey` stays as it was, so repeating the original
      // request still matches.
      operation.intent = { ...operation.intent, changes }
    }
    cancel(each)
  }
}

/** What still has to happen to one view. An order of all views is about none of them. */
export function liveOperations(
  work: Pick<ViewWorkState, 'operations' | 'mappings'>,
  target: ViewTarget,
): ViewOperation[] {
  const key = viewKey(work, target)
  return work.operations.filter(
    each => isLive(each) && each.intent.kind !== 'reorder' && viewKey(work, each.target) === key,
  )
}

/**
 * Zero lies before any current time, so the wait is over. The state stays `failed`, and errors
 * that aren't retryable are left alone.
 */
export function makeRetriesDue(work: ViewWork): void {
  for (const operation of work.operations) {
    if (operation.state === 'failed' && operation.error?.retryable) {
      operation.error = { ...operation.error, nextRetryAt: 0 }
    }
  }
}

function refused(work: ViewWork, kind: ViewIntent['kind']): ViewOperation[] {
  return work.operations.filter(operation => isRefused(operation) && operation.intent.kind === kind)
}

/**
 * The operation stays in the list, so its id is still recognised when it is admitted again.
 */
export function cancel(operation: ViewOperation): void {
  operation.state = 'cancelled'
  delete operation.error
  delete operation.delivery
}
