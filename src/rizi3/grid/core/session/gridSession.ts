import { createEmitter } from '../../../../common/createEmitter.ts'
import { createGridHistory } from '../actions/gridHistory.ts'
import { createHistoryRecorder } from '../actions/historyRecorder.ts'
import { createWriteActions } from '../actions/writeActions.ts'
import { createDispatchLedger, isReceiptComplete } from '../flush/dispatchLedger.ts'
import { createFlusher, type FlushResult } from '../flush/flusher.ts'
import { outboundRequest } from '../flush/gridApi.ts'
import { isConfirmed } from '../journal/blocked.ts'
import { effectivePatch, type SupersededEntry } from '../journal/cellWrites.ts'
import { createOpJournal, type StoredCommand } from '../journal/opJournal.ts'
import type { GridField, GridOption } from '../model/field.ts'
import { generateObjectId } from '../model/ids.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { GridTableMeta } from '../model/table.ts'
import { createInbox } from '../realtime/inbox.ts'
import type { ReconcileResult } from '../reconcile/reconcile.ts'
import { createRowCoordinator, type TableUpdate } from '../rows/rowCoordinator.ts'
import { createGridStore } from '../store/gridStore.ts'
import type { ViewDraftsOptions } from '../views/draftContext.ts'
import { createManageView } from '../views/manageView.ts'
import { createViewCatalog } from '../views/viewCatalog.ts'
import { createViewDrafts } from '../views/viewDrafts.ts'
import { createCatchingUp } from './catchingUp.ts'
import { createHandOff } from './handOff.ts'
import { createLiveConnection } from './liveConnection.ts'
import { createLiveEvents } from './liveEvents.ts'
import { createLostWrites } from './lostWrites.ts'
import { followOtherTabs } from './otherTabs.ts'
import { createPresetData } from './presetData.ts'
import { createPromotion } from './promotion.ts'
import { createQueueReports } from './queueReports.ts'
import { countEdits, createRecovery } from './recovery.ts'
import { expiredWrites } from './refusedWrite.ts'
import { type GridSessionOptions, isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'
import { createSettling } from './settling.ts'
import { patchesFor } from './tablePatches.ts'
import { createTrackedWrites } from './trackedWrites.ts'
import { createWakeUp } from './wakeUp.ts'

const NOTHING_FLUSHED: FlushResult = { units: [], cancelled: [], needsResync: false }

export type GridSession = ReturnType<typeof createGridSession>

/**
 * One open table: what people see of it, what they do to it, and everything that brings both to the server and back. All
 * views of the table on a page share one session.
 */
export function createGridSession(options: GridSessionOptions) {
  const { tableId, clientId, persistence, wireTableId } = options
  const { now = Date.now, newOpId = generateObjectId } = options
  let isOver = false
  let isFlushAsked = false
  /** The server has writes of ours without having said what came of them. */
  let hasUnclear = false
  /** The queue is ready to be sent by this page. */
  let isRevived = false
  /** The table has to be read before anything is sent: when the page opens, and after a lost connection. */
  let mustRead = true

  const isActive = () => !isOver && options.isAuthorized?.() !== false
  const isOnline = () => options.isOnline?.() !== false
  const isProvisional = () => wireTableId !== undefined && !wireTableId()
  const isConnected = () => isProvisional() || (isOnline() && !mustRead)

  /** Whether the table can be changed now: not while the host has stopped it, or takes its writes over. */
  const canWrite = () => !isOver && !options.isSuspended?.() && !recovery.isFrozen()
  const mayFlush = () => isActive() && recovery.owns()

  const store = createGridStore(tableId, { textOf: options.textOf, onError: options.onError })
  const tracked = createTrackedWrites()
  const recorder = createHistoryRecorder()
  const journal = createOpJournal({
    persistence,
    tableId,
    clientId,
    now,
    newOpId,
    onSuperseded,
    onExpired,
    onLate: cells => lost.tellLate(cells),
  })
  const coordinator = createRowCoordinator({
    persistence,
    tableId,
    identity: options.consistencyScope,
    serverTableId: wireTableId ?? (() => tableId),
    isActive,
    onUpdate: apply,
    now,
    newOpId,
  })
  const dispatchLedger = createDispatchLedger(persistence, tableId, {
    authorized: mayFlush,
    accepts: isReceiptComplete,
  })
  const inbox = createInbox({ onEvent: event => liveEvents.onEvent(event), now })
  const flusher = createFlusher({
    journal,
    api: options.flushApi,
    dispatchLedger,
    now,
    newOpId,
    beforeUnitSettled: outcome => settling.beforeUnitSettled(outcome),
    onUnitSettled: outcome => settling.onUnitSettled(outcome),
    isViewDeleted: viewId => views.isDeleted(viewId),
    mayFlush,
    viewQueue: { runNext: () => drafts.runNext() },
  })
  const edits = countEdits(journal)
  const actions = createWriteActions({
    ...options,
    store,
    journal: edits.journal,
    recorder,
    newOpId,
    requestFlush,
    canWrite,
    isConnected,
    track: tracked.track,
    stored(entry) {
      tracked.stored(entry)
      queueChanged()
    },
    untrack(opId) {
      tracked.end(opId, null)
      recorder.forget(opId)
    },
    awaitSettled: tracked.awaitSettled,
    manageView: (...command) => manageView(...command),
  })
  const history = createGridHistory({ recorder, unrecorded: actions.unrecorded })
  const views = createViewCatalog({
    persistence,
    tableId,
    journal,
    store,
    actions,
    isActive,
    read: viewId => options.syncApi.viewConfig(viewId),
    readMetadata: () => options.syncApi.schema(tableId),
    updateMetadata: async metadata => await coordinator.patchMeta(metadata),
    flush: () => flush(),
    holdSends: flusher.holdView,
    waitForViewSends: flusher.waitForView,
    onDiscard(opIds) {
      for (const opId of opIds) endWrite(opId)
    },
    onTrace: options.onTrace,
  })
  const serverTableId = () => (wireTableId ? wireTableId() : tableId)
  const viewOptions: ViewDraftsOptions & { now(): number } = {
    session: { tableId, persistence, journal, views, store },
    isActive,
    newId: newOpId,
    clientId,
    isOnline,
    sendConfig: options.flushApi.send,
    sendManagement: options.viewManagementApi?.send,
    dispatchLedger,
    outboundRequest: request =>
      outboundRequest(request, serverTableId() ?? tableId) as RequestOf<'view/config'>,
    wireTableId: serverTableId,
    readServerViews: async () => (await options.syncApi.schema(tableId))?.views,
    requestFlush,
    flushQueue: flush,
    canAdmit: canWrite,
    onError: reportBehind,
    now,
  }
  const drafts = createViewDrafts(viewOptions)
  const manageView = createManageView(viewOptions)
  const wakeUp = createWakeUp({ flush: requestFlush, catchUp: () => void catchingUp.catchUp(), now })

  const lost = createLostWrites({ options, journal, recorder, drafts, coordinator })

  const parts: SessionParts = {
    options,
    store,
    journal,
    coordinator,
    flusher,
    inbox,
    tracked,
    recorder,
    views,
    drafts,
    isActive,
    isOnline,
    requestFlush,
    lost,
    queueChanged,
    settleEarly: () => settling.settleEarly(),
  }
  const queueReports = createQueueReports(parts, reportBehind)
  const promotion = createPromotion(parts, actions)
  const catchingUp = createCatchingUp(parts, promotion.ensure, caughtUp)
  const liveEvents = createLiveEvents(parts, mode => void catchingUp.catchUp(mode))
  const settling = createSettling(parts, () => void catchingUp.catchUp())
  const handOff = createHandOff(parts, catchingUp, promotion.ensure)
  const live = createLiveConnection(
    { tableId, clientId, inbox, reconcile: () => catchingUp.catchUp() },
    options.realtime,
  )
  const waitForCatchingUp = async () => {
    await Promise.all([catchingUp.waitForIdle(), liveEvents.waitForIdle()])
  }
  const accessChanges = createEmitter()
  const revocation = createEmitter()
  const recovery = createRecovery(parts, edits, waitForCatchingUp, accessChanges.emit)
  const leaveOtherTabs = followOtherTabs(persistence, tableId, () => coordinator.read().catch(reportBehind))

  /** Failures of what nobody waits for. */
  function reportBehind(error: unknown) {
    if (isActive()) options.onDraftError?.(error)
  }

  function apply(update: TableUpdate) {
    if (!isActive()) return
    tracked.rename(update.serverId, (what, from, to) => {
      if (what === 'row') {
        store.renameRow(from, to)
        recorder.remapRow(from, to)
      } else {
        store.renameField(from, to)
        recorder.remapField(from, to)
        drafts.remapFieldId(from, to).catch(reportBehind)
      }
    })
    promotion.follow(update)
    const isField = new Set(update.meta.fields.map(field => field.fieldId))
    const isThere = (id: string) => isField.has(id) || isLive(update, id)
    const { acknowledged, replacements, refused, unseen } = tracked.compare(update, isThere)
    // First what is new: a later edit of a cell takes the place of the earlier one at once.
    unseen.forEach(show)
    store.acknowledgeCells(patchesFor(update), acknowledged, replacements)
    // Only one page sends for all tabs, so it has to look after the writes of the others.
    if (options.recoverySource && unseen.length) requestFlush()
    if (refused.length) lost.tellRefused(refused).catch(reportBehind)
    for (const { fieldId, options: list } of update.optionsToWrite) writeOptions(fieldId, list)
    wakeUp.plan(drafts.hasPending() ? update.ops : update.ops.filter(entry => !entry.view))
    queueReports.follow(update.ops)
    drafts.follow(update.ops)
    hasUnclear = update.ops.some(isConfirmed)
    if (update.hasSettled && update.ops.some(isUnsent)) requestFlush()
    const isBehind = update.meta.needsCalibration || update.missed > 0
    if (isBehind && !catchingUp.isRunning()) void catchingUp.catchUp()
  }

  /** Somebody else's options came while ours were on their way without them. */
  function writeOptions(fieldId: string, list: readonly GridOption[]) {
    const field = store.getField(fieldId)
    const colConfig = { ...field?.colConfig, options: list }
    if (field) actions.updateField(field, { colConfig }, { noHistory: true }).catch(reportBehind)
  }

  /** Shows a write that was made in another tab or on an earlier visit. */
  function show(entry: JournalEntry) {
    const patch = effectivePatch(entry)
    if (!patch) return
    tracked.track(entry.opId, { seq: store.optimistic(entry.step, patch), ...madeIds(entry) })
    tracked.stored(entry)
  }

  function endWrite(opId: string) {
    const write = tracked.end(opId, null)
    if (write) store.fail(write.seq)
  }

  function onSuperseded(changes: readonly SupersededEntry[]) {
    const replacements = new Map(
      changes.flatMap(({ opId, next }) => {
        const write = next ? tracked.get(opId) : tracked.end(opId, null)
        return write ? [[write.seq, next && effectivePatch(next)] as const] : []
      }),
    )
    store.replacePendingCells(replacements)
  }

  function onExpired(entries: readonly JournalEntry[]) {
    options.onError?.(expiredWrites(entries))
  }

  function queueChanged() {
    queueReports.changed()
  }

  /** Sends soon; writes of one go share the flush. */
  function requestFlush() {
    if (isFlushAsked) return
    isFlushAsked = true
    queueMicrotask(() => {
      isFlushAsked = false
      flush().catch(error => {
        if (!isActive()) return
        options.onDraftError?.(error)
        wakeUp.flushed(false)
      })
    })
  }

  async function flush(): Promise<FlushResult> {
    mustRead ||= !isOnline()
    if (!isActive() || !isOnline() || options.isSuspended?.() || isProvisional()) return NOTHING_FLUSHED
    if (!recovery.owns()) {
      isRevived = false
      return NOTHING_FLUSHED
    }
    if (!isRevived) await revive()
    // What waits may have to be merged with what others did, and the log tells what became of writes whose answers are lost.
    if (mustRead || !(await promotion.ensure())) {
      void catchingUp.catchUp()
      return NOTHING_FLUSHED
    }
    const result = await flusher.flush()
    if (!isActive()) return result
    mustRead ||= result.units.some(outcome => outcome.kind === 'transient' && outcome.unreachable)
    for (const opId of result.cancelled) endWrite(opId)
    if (result.cancelled.length)
      options.onTrace?.('queue:抵消出队', { 表: tableId, 数: result.cancelled.length })
    // Answers have brought the table along already. Otherwise something waits for another time, or another tab has sent it.
    const isAllSent = result.units.length > 0 && result.units.every(outcome => outcome.kind === 'ok')
    if (!isAllSent || drafts.hasPending()) {
      await coordinator.read()
      queueChanged()
    }
    wakeUp.flushed(true)
    if (result.needsResync || hasUnclear) void catchingUp.catchUp()
    return result
  }

  function caughtUp(result: ReconcileResult) {
    if (!isActive()) return
    const isFailure = result.kind === 'failed'
    // Without a connection, or a table on the server, there is nothing to try again: news of either come by themselves.
    wakeUp.caughtUp(!isFailure || !isOnline() || isProvisional())
    if (!isFailure) {
      live.join(serverTableId())
      // The server can be reached: nothing needs to wait any longer for its next attempt.
      if (drafts.hasPending()) void drafts.retry()
      const ready = mustRead ? journal.endDelays() : Promise.resolve()
      mustRead = false
      ready.then(requestFlush, reportBehind)
    }
  }

  /** Makes the queue usable that another page or the host has left behind. */
  async function revive() {
    const isOwner = recovery.owns()
    await journal.load({ readOnly: !isOwner })
    isRevived = isOwner
  }

  /** Shows what this device keeps of the table, with the writes that still wait. */
  async function openFromCache(): Promise<{ cached: boolean; rowCount: number; pendingCount: number }> {
    if (!recovery.owns()) await options.recoverySource?.waitUntilReady()
    await revive()
    await handOff.mergeExternalQueue()
    const update = await coordinator.read()
    const { meta, ops } = update
    const rows = [...update.rows.values()].filter(row => !row.deleted)
    if (!isActive()) return { cached: false, rowCount: 0, pendingCount: 0 }
    if (rows.length || meta.fields.length) store.setBase({ kind: 'setMeta', loading: false })
    live.join(serverTableId())
    queueChanged()
    return { cached: rows.length > 0, rowCount: rows.length, pendingCount: ops.filter(isUnsent).length }
  }

  function dispose() {
    if (isOver) return
    isOver = true
    leaveOtherTabs()
    queueReports.dispose()
    wakeUp.dispose()
    settling.dispose()
    inbox.dispose()
    drafts.dispose()
    live.close()
    flusher.pause(true)
    tracked.endAll()
    options.onDispose?.()
  }

  return {
    tableId,
    clientId,
    wireTableId: serverTableId,
    store,
    journal,
    persistence,
    views,
    drafts,
    history,
    actions,
    inbox,
    isActive,
    canWrite,
    /** Told when `canWrite` may have changed because of a hand-over. */
    subscribeCanWrite: accessChanges.subscribe,
    /** Told when the account may not see the table any more. */
    subscribeRevoked: revocation.subscribe,
    requestFlush,
    flush,
    reconcile: catchingUp.catchUp,
    sendCursor: live.sendCursor,

    getMeta: (): Promise<GridTableMeta | undefined> => persistence.meta.get(tableId),
    async patchMeta(changes: Partial<GridTableMeta>): Promise<void> {
      await coordinator.patchMeta(changes)
    },

    /** Whether an edit would be lost if the page ended now. */
    isStoring: edits.isStoring,
    /** Whether edits are on their way to the server. Those that wait for a connection are safe on this device. */
    isSending: () => isConnected() && flusher.isRunning(),
    /** How many writes the server doesn't have yet; refused ones don't count. */
    async unsentCount(): Promise<number> {
      return (await journal.listAll()).filter(isUnsent).length
    },

    /** Sends everything that waits, also for its next attempt. False while the server lacks something. */
    async sendEverything(): Promise<boolean> {
      if (mustRead) await catchingUp.catchUp()
      await Promise.all([journal.endDelays(), drafts.retry()])
      await flush()
      // The native app sends what it has taken over, and what the host holds is no business of this page.
      const isOurs = (entry: JournalEntry) => isUnsent(entry) && entry.status !== 'handedOff'
      return recovery.canReleaseRecoveryCopy() || !(await journal.listAll()).some(isOurs)
    },

    openFromCache,

    async adoptFrom(oldTableId: string | undefined): Promise<number> {
      if (!recovery.owns()) await options.recoverySource?.waitUntilReady()
      return handOff.adoptFrom(oldTableId)
    },
    /** Takes writes over that were made before this account was known, with the columns that they need. */
    async takeOver(
      entries: readonly JournalEntry[],
      frozen: readonly StoredCommand[],
      fields: readonly GridField[],
    ): Promise<void> {
      await coordinator.patchMeta(meta => (meta.fields.length ? {} : { fields }))
      await journal.adopt(entries, false, frozen)
      await openFromCache()
      requestFlush()
    },
    setPresetData: createPresetData(parts),
    handOffQueue: handOff.handOffQueue,
    settleExternal: handOff.settleExternal,
    freezeForRecovery: recovery.freezeForRecovery,
    markRecoveryTransferred: recovery.markRecoveryTransferred,
    waitForRecoveryIdle: recovery.waitForRecoveryIdle,
    canReleaseRecoveryCopy: recovery.canReleaseRecoveryCopy,

    /** Whether this session can never send again, because the page belongs to another offline scope by now. */
    isRetired: () => options.recoverySource?.retired?.() ?? false,

    /** Whether everything that people did here has reached the server, or is safe without this session. */
    async mayBeReleased(): Promise<boolean> {
      // What another account has stored waits for its next visit.
      const isLeftToOthers = !isActive() || options.recoverySource?.retired?.()
      if (recovery.canReleaseRecoveryCopy() || (persistence.durable && isLeftToOthers)) return true
      const isUnsentHere = (await journal.listAll()).some(isUnsent)
      if (isUnsentHere || !drafts.available) return !isUnsentHere
      await drafts.read()
      return !drafts.hasPending()
    },

    /** The table was taken away: removes everything that this device keeps of it. Gives how many writes went with it. */
    async purge(): Promise<number> {
      dispose()
      revocation.emit()
      const opIds = (await journal.listAll()).map(entry => entry.opId)
      if (opIds.length) options.onTrace?.('queue:purge-discard', { 表: tableId, 数: opIds.length, opIds })
      await coordinator.drain()
      const removals = await Promise.allSettled([
        persistence.rows.clearTable(tableId),
        journal.clear(),
        persistence.meta.remove(tableId),
        persistence.viewConfig.remove(tableId),
        persistence.viewPreferences.remove(tableId),
        persistence.commandLog.clearTable(tableId),
      ])
      const failure = removals.find(removal => removal.status === 'rejected')
      if (failure) throw failure.reason
      store.reset()
      recorder.clear()
      return opIds.length
    },

    dispose,
  }
}

function isLive({ rows }: TableUpdate, rowId: string): boolean {
  const row = rows.get(rowId)
  return row !== undefined && !row.deleted
}

function madeIds({ request }: JournalEntry) {
  if (request.kind === 'row/create') return { localRowId: request.body.rowId }
  return request.kind === 'field/create' ? { localFieldId: request.body.fieldId } : {}
}
