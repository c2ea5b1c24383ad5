import type { GridSyncApi } from '../flush/gridApi.ts'
import { isConfirmed } from '../journal/blocked.ts'
import type { GridField } from '../model/field.ts'
import { normalizeOp, type RealtimeOp } from '../model/realtimeOp.ts'
import type { ReceivedEvent } from '../realtime/inbox.ts'
import { PAGE_SIZE, type ReconcileResult, reconcile } from '../reconcile/reconcile.ts'
import type { Capture } from '../rows/rowCoordinator.ts'
import { isMissingBefore } from '../rows/rowCoordinatorError.ts'
import { isRowEvent } from '../rows/rowEvents.ts'
import { isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'

const SCHEMA_CHANGED = 'schema-changed'
/** Beyond so many events it isn't worth to look for our own writes among them. */
const MOST_EVENTS = 20_000
const SERVER_RESYNC = 'server-resync'

const isSameList = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

const failed = (step: 'schema' | 'baseline' | 'delta', error: string): ReconcileResult => ({
  kind: 'failed',
  step,
  error,
})

/**
 * Keeps a session at the server's state: live events as they come, and everything that was missed read from the server's
 * log. Only where that can't help are all rows read anew.
 */
export function createCatchingUp(
  parts: SessionParts,
  promote: () => Promise<boolean>,
  onDone: (result: ReconcileResult) => void,
) {
  const { options, store, coordinator, inbox, views } = parts
  const { tableId, clientId } = options
  let running: Promise<ReconcileResult> | undefined
  let isWanted = false
  let isFullWanted = false
  let waiting: unknown[] = []
  let applying: Promise<void> | undefined

  /** Live events, as many at a time as have come. */
  async function applyWaiting() {
    while (waiting.length) {
      const events = waiting
      waiting = []
      try {
        const update = await coordinator.remote(events)
        const isForeign = (event: unknown) => normalizeOp(event)?.clientId !== clientId
        if (update.hasCellUpdates && events.some(isForeign)) options.onCellsCommitted?.()
      } catch (error) {
        // The server's log has the events, too.
        if (!isMissingBefore(error)) options.onTrace?.('sync:event-failed', { 原因: error })
        if (parts.isActive()) void catchUp()
      }
    }
  }

  /** What happened besides changes of rows. Gives whether the columns are others now. */
  function applyOther(op: RealtimeOp): 'same' | 'columns' | 'cells' {
    const { changes = {} } = op
    if (op.type === 'TABLE_UPDATE') {
      if (typeof changes.title === 'string' && changes.title)
        store.setBase({ kind: 'setMeta', name: changes.title })
      return 'same'
    }
    if (op.type === 'VIEW_CHANGE') {
      const action = typeof changes.action === 'string' ? changes.action : 'update'
      const viewId = action === 'reorder' ? '' : changes.viewId
      if (typeof viewId === 'string' && (viewId || action === 'reorder')) {
        views.changed(viewId, action).catch(error => options.onDraftError?.(error))
      }
      return 'same'
    }
    // Conversions change cells without telling which.
    return /convert/i.test(op.type) ? 'cells' : 'columns'
  }

  async function run(isFull: boolean): Promise<ReconcileResult> {
    if (!parts.isActive()) return failed('schema', 'inactive')
    if (!parts.isOnline()) return failed('schema', 'offline')
    if (options.wireTableId && !options.wireTableId()) return failed('schema', 'provisional')
    if (!(await promote())) return failed('schema', 'promote-failed')

    const start = await coordinator.read()
    if (start.ops.some(entry => entry.status === 'handedOff'))
      return failed('baseline', 'native-upload-inflight')
    const viewsVersion = views.metadataVersion()
    const mustReadAll = isFull || (await coordinator.needsCalibration())
    const unclear = start.ops.filter(isConfirmed).map(entry => entry.opId)

    let covered = 0
    let capture: Capture | undefined
    const asking = <Answer>(ask: () => Promise<Answer>) => {
      // Whatever has arrived by now is part of the answer.
      const { buffered, dropped = 0 } = inbox.stats()
      covered = buffered + dropped
      capture = coordinator.capture()
      return ask()
    }
    let fieldsBefore = start.meta.fields
    const syncApi: Pick<GridSyncApi, 'schema' | 'changes'> = {
      async schema(id) {
        fieldsBefore = (await coordinator.read()).meta.fields
        return options.syncApi.schema(id)
      },
      changes: page => asking(() => options.syncApi.changes(page)),
    }
    const result = await reconcile(
      {
        tableId,
        syncApi,
        baseline: { load: id => asking(() => options.baseline.load(id)) },
        getWatermark: async () => (await coordinator.read()).meta.watermark,
        async applySchema({ fields, views: list, defaultViewId }) {
          await coordinator.patchMeta(meta => {
            // A column of ours was settled meanwhile, which the answer may not know.
            if (!isSameList(meta.fields, fieldsBefore)) throw new Error(SCHEMA_CHANGED)
            return { fields, ...(defaultViewId && { defaultViewId }) }
          })
          await views.reconcileMetadata({ views: list, defaultViewId }, false, viewsVersion)
          await dropRemovedFields(fieldsBefore, fields)
        },
        async applyOps(ops, watermark) {
          const effects = ops.flatMap(raw => {
            const op = normalizeOp(raw)
            return op && !isRowEvent(op) ? applyOther(op) : []
          })
          if (effects.includes('cells')) throw new Error(SERVER_RESYNC)
          await coordinator.remote(ops, watermark, capture)
          return effects.includes('columns')
        },
        async applyBaseline(baseline) {
          // A snapshot says nothing of single writes, so the log tells which of ours the server has.
          const events = await eventsSinceCached()
          const update = await coordinator.snapshot(baseline, events, capture)
          options.onTrace?.('baseline:applied', {
            表: tableId,
            行: baseline.rows.length,
            代: update.meta.generation,
          })
          if (baseline.views.length)
            await views.reconcileMetadata({ views: baseline.views }, false, viewsVersion)
        },
      },
      mustReadAll ? 'full' : undefined,
    )
    if (result.kind === 'failed') {
      if (result.error === SCHEMA_CHANGED) isWanted = true
      if (result.error === SERVER_RESYNC) isWanted = isFullWanted = true
      return result
    }

    const { dropped = 0 } = inbox.stats()
    if (dropped > covered) isWanted = true
    else inbox.forget(covered - dropped)
    if (result.kind === 'delta' && (await leavesUnclear(unclear))) isWanted = isFullWanted = true
    else await coordinator.complete(unclear)
    return result
  }

  async function leavesUnclear(opIds: readonly string[]): Promise<boolean> {
    return opIds.length > 0 && (await coordinator.read()).ops.some(entry => opIds.includes(entry.opId))
  }

  /** What happened since the table was last read, as long as a write of ours may be part of it. */
  async function eventsSinceCached(): Promise<readonly unknown[]> {
    const { ops, meta } = await coordinator.read()
    const events: unknown[] = []
    if (meta.watermark === null || !ops.some(entry => isUnsent(entry) || isConfirmed(entry))) return events
    for (let cursor = meta.watermark; events.length < MOST_EVENTS; ) {
      const page = await options.syncApi.changes({ tableId, sinceCursor: cursor, pageSize: PAGE_SIZE })
      if (!page || page.resync) return []
      events.push(...page.ops)
      if (!page.hasMore || !page.nextCursor || page.nextCursor === cursor) return events
      cursor = page.nextCursor
    }
    return []
  }

  async function dropRemovedFields(before: readonly GridField[], after: readonly GridField[]) {
    const left = new Set(after.map(field => field.fieldId))
    for (const { fieldId, name } of before) {
      if (left.has(fieldId)) continue
      const droppedWrites = await parts.dropField(fieldId)
      options.onFieldRemoved?.({ fieldId, name, droppedWrites })
    }
  }

  async function runAll(): Promise<ReconcileResult> {
    let result = failed('schema', 'inactive')
    try {
      do {
        const isFull = isFullWanted
        isWanted = isFullWanted = false
        result = await run(isFull).catch(error =>
          failed('baseline', String((error as Error).message ?? error)),
        )
      } while (isWanted && parts.isActive())
    } finally {
      running = undefined
      inbox.gate('apply')
    }
    onDone(result)
    return result
  }

  /** Reads what was missed. A call during a run makes it look again, and gets its result. */
  function catchUp(mode?: 'full'): Promise<ReconcileResult> {
    // From now on events wait, so that none is applied to a state that is about to change.
    inbox.gate('buffer')
    isWanted = true
    if (mode === 'full') isFullWanted = true
    running ??= runAll()
    return running
  }

  return {
    catchUp,
    isRunning: () => running !== undefined,
    waitForIdle: async () => {
      await Promise.all([running, applying])
    },

    onEvent(event: ReceivedEvent) {
      if (event.kind !== 'op' || !parts.isActive()) return
      const op = normalizeOp(event.op)
      if (!op) return
      if (isRowEvent(op)) {
        waiting.push(event.op)
        applying ??= applyWaiting().finally(() => {
          applying = undefined
        })
        return
      }
      const effect = applyOther(op)
      // The answer brings the column, too.
      const isAnswered = op.opId !== undefined && parts.flusher.isSending(op.opId)
      if (effect === 'cells') void catchUp('full')
      else if (effect === 'columns' && !isAnswered) void catchUp()
    },
  }
}
