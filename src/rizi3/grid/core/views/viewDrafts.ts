import { createEmitter } from '../../../../common/createEmitter.ts'
import { isSameList } from '../../../../common/isSameList.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { ViewIntent, ViewTarget, ViewWorkState } from '../model/viewIntent.ts'
import { createSerialQueue } from '../serialQueue.ts'
import { viewDraftIntentKey } from './configChanges.ts'
import { createDraftContext, type ViewDraftsOptions } from './draftContext.ts'
import { withCurrentOrder } from './draftViews.ts'
import type { AdmissionResult } from './draftWorkspace.ts'
import { handOffOperations, type NativeOutcome, settleNativeOutcomes } from './nativeOperations.ts'
import {
  listViewEntries,
  readViewBase,
  readViewEntry,
  selectableTarget,
  type ViewEntry,
} from './viewEntries.ts'
import { ViewDraftError } from './viewErrors.ts'
import { createViewRunner } from './viewRunner.ts'
import { makesView, mayBeSent } from './viewWork.ts'

export type ViewDrafts = ReturnType<typeof createViewDrafts>

/**
 * What people do to a table's views: shown at once, kept on this device, and brought to the server when it can be reached.
 * It does nothing until somebody who shows the table says that writing is allowed.
 */
export function createViewDrafts(options: ViewDraftsOptions) {
  const { session, isActive, requestFlush, onError } = options
  const checks = new Set<() => boolean>()
  const changes = createEmitter()
  const admissions = createSerialQueue()
  /** The check that was attached last; it holds when nobody shows the table any more. */
  let lastCheck = () => false
  let isDisposed = false
  let snapshot: ViewWorkState | undefined
  /** The view operations in the queue, as they were seen last. */
  let queued: readonly JournalEntry[] = []

  const isCurrent = () => !isDisposed && isActive()
  const canWrite = () => isCurrent() && (checks.size ? [...checks].some(check => check()) : lastCheck())
  const context = createDraftContext(options, canWrite, isCurrent, (state, isNews) => {
    snapshot = state
    if (isNews && !isDisposed) changes.emit()
  })
  const { workspace, available, refresh, changed } = context
  const runner = createViewRunner(context)

  const inBackground = (work: () => Promise<unknown>) => void work().catch(onError)
  const unsubscribe = session.views.subscribe(({ viewId, action }) => {
    if (!available || isDisposed) return
    inBackground(async () => {
      if (action === 'delete') await workspace.cancelDeleted(viewId)
      await changed()
    })
  })

  /** Whether something still has to reach the server. What was refused for good holds nobody up. */
  const hasPending = () => snapshot?.operations.some(operation => mayBeSent(snapshot!, operation)) ?? false

  function admit(
    operationId: string,
    intent: ViewIntent,
    allowed = canWrite,
    sourceKey?: string,
    flush = true,
  ): Promise<AdmissionResult> {
    if (options.canAdmit?.() === false) return Promise.reject(new ViewDraftError('PERMISSION_DENIED'))
    const copy = structuredClone(intent)
    return admissions.run(async () => {
      if (!canWrite() || !allowed()) throw new ViewDraftError('PERMISSION_DENIED')
      if (!available) throw new ViewDraftError('STORAGE_UNAVAILABLE')
      const state = await refresh()
      const online = options.isAdmissionOnline?.() || options.isOnline()
      const isReplay = state.operations.some(operation => operation.operationId === operationId)
      if (!online && !isReplay) await assertOfflinePossible(copy)
      const base = await readViewBase(context)
      if (!allowed()) throw new ViewDraftError('PERMISSION_DENIED')
      if (makesView(copy)) {
        const viewIds = base.views.map(view => view.viewId)
        context.viewsBefore.set(operationId, viewIds)
      }
      const current = withCurrentOrder(copy, session.store.snapshot().fields, state, base)
      const result = await workspace.admit(
        { operationId, intent: current, sourceKey: sourceKey ?? viewDraftIntentKey(copy) },
        online ? base : { ...base, offline: true },
      )
      await changed()
      if (flush) requestFlush()
      return result
    })
  }

  async function assertOfflinePossible(intent: ViewIntent): Promise<void> {
    const meta = await session.persistence.meta.get(session.tableId)
    const isKnown = meta?.views.length && (intent.kind === 'delete' || meta.fields.length)
    if (!isKnown || intent.kind === 'duplicate' || intent.kind === 'reorder')
      throw new ViewDraftError('OFFLINE')
    if (intent.kind === 'saveConfig' && !(await readViewEntry(context, intent.target)).configLoaded) {
      throw new ViewDraftError('CONFIG_UNSAVED')
    }
  }

  return {
    available,

    /** Lets the table's views be changed while `check` says so; gives what ends that. */
    attach(check: () => boolean): () => void {
      checks.add(check)
      lastCheck = check
      if (available) {
        inBackground(async () => {
          await refresh()
          if (hasPending()) requestFlush()
        })
      }
      return () => {
        checks.delete(check)
        if (!checks.size) lastCheck = check
      }
    },

    /** Reads the views again when another tab has changed them: what it did may not have reached the server yet. */
    follow(ops: readonly JournalEntry[]): void {
      const before = queued
      queued = ops.filter(entry => entry.view)
      if (available && !isDisposed && !isSameList(queued, before)) inBackground(changed)
    },

    get: (target: ViewTarget, preferRemote = false): Promise<ViewEntry> =>
      readViewEntry(context, target, { preferRemote }),
    list: (resolveTargets = false): Promise<ViewEntry[]> => listViewEntries(context, resolveTargets),
    selection: (target: ViewTarget): Promise<ViewTarget | undefined> => selectableTarget(context, target),
    async select(target: ViewTarget): Promise<void> {
      await workspace.select(target, await readViewBase(context))
      await changed()
    },
    resolve: async (target: ViewTarget): Promise<ViewTarget> =>
      available ? workspace.resolve(target) : target,
    admit,
    waitForAdmissions: () => admissions.idle(),
    ready: () => admissions.idle(),

    flush: options.flushQueue,
    /** Runs one operation; false when there is none to run now. */
    runNext: () => runner.runNext(),
    handOff: (ordered: boolean): Promise<JournalEntry[]> => handOffOperations(context, ordered),
    async settleExternal(outcomes: readonly NativeOutcome[]): Promise<void> {
      if (available) await settleNativeOutcomes(context, outcomes)
    },
    /** Sends what waits for its next attempt, and what the server has refused of one view. */
    async retry(refusedOf?: ViewTarget): Promise<void> {
      try {
        if (available && canWrite()) {
          await workspace.retry(refusedOf)
          await changed()
        }
        requestFlush()
      } catch (error) {
        onError(error)
      }
    },

    async rejectField(fieldId: string): Promise<void> {
      if (!available) return
      await workspace.rejectField(fieldId)
      await changed()
    },
    async remapFieldId(from: string, to: string): Promise<void> {
      if (!available) return
      await workspace.remapFieldId(from, to)
      await changed()
    },
    exportState: () => workspace.exportState(),
    restore: (exported: unknown) => workspace.restore(exported),

    /** The state as it was read last. */
    snapshot: (): ViewWorkState | undefined => snapshot,
    read: async (): Promise<ViewWorkState | undefined> => (available ? refresh() : undefined),
    subscribe: changes.subscribe,
    hasPending,
    dispose(): void {
      if (isDisposed) return
      isDisposed = true
      unsubscribe()
      checks.clear()
      inBackground(() => runner.stop())
    },
  }
}
