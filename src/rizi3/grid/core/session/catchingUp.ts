import type { GridSchema } from '../flush/gridApi.ts'
import { isConfirmed } from '../journal/blocked.ts'
import type { GridField } from '../model/field.ts'
import { normalizeOp, type RealtimeOp } from '../model/realtimeOp.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { ReceivedEvent } from '../realtime/inbox.ts'
import { PAGE_SIZE, type ReconcileResult, reconcile } from '../reconcile/reconcile.ts'
import type { Capture, LogState } from '../rows/rowCoordinator.ts'
import { isMissingBefore, OUTDATED } from '../rows/rowCoordinatorError.ts'
import { isRowEvent } from '../rows/rowEvents.ts'
import { isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'

/** Beyond so many events it isn't worth to look for our own writes among them. */
const MOST_EVENTS = 20_000
const SERVER_RESYNC = 'server-resync'

const failed = (step: 'schema' | 'baseline' | 'delta', error: string): ReconcileResult => ({
  kind: 'failed',
  step,
  error,
})

/** What has to be read again after an event that isn't about a row. Conversions change cells without telling which. */
function effectOf(op: RealtimeOp): 'none' | 'columns' | 'cells' {
  if (isRowEvent(op) || op.type === 'TABLE_UPDATE' || op.type === 'VIEW_CHANGE') return 'none'
  return /convert/i.test(op.type) ? 'cells' : 'columns'
}

/** From where on the server's log tells of every write that was sent from here. */
export const logPlaceOf = ({ watermark, formerWatermark }: GridTableMeta) => watermark ?? formerWatermark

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

  /** What happened besides changes of rows and columns. */
  function applyOther({ type, changes = {} }: RealtimeOp) {
    if (type === 'TABLE_UPDATE') {
      if (typeof changes.title === 'string' && changes.title)
        store.setBase({ kind: 'setMeta', name: changes.title })
    }
    if (type === 'VIEW_CHANGE') {
      const action = typeof changes.action === 'string' ? changes.action : 'update'
      const viewId = action === 'reorder' ? '' : changes.viewId
      if (typeof viewId === 'string' && (viewId || action === 'reorder')) {
        views.changed(viewId, action).catch(error => options.onDraftError?.(error))
      }
    }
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
    let capture = coordinator.capture()
    const asking = <Answer>(watermark: string | null, ask: () => Promise<Answer>) => {
      // Whatever has arrived by now is part of the answer.
      const { buffered, dropped = 0 } = inbox.stats()
      covered = buffered + dropped
      capture = coordinator.capture({ watermark })
      return ask()
    }

    let fieldsBefore = start.meta.fields
    async function readSchema() {
      fieldsBefore = (await coordinator.read()).meta.fields
      return options.syncApi.schema(tableId)
    }
    /** `store` changes the durable columns, if they still are as they were when the server was asked. */
    async function applySchema(
      { fields, views: list, defaultViewId }: GridSchema,
      store: (columns: Partial<LogState>, known: Capture['known']) => Promise<unknown>,
    ) {
      await store({ fields, ...(defaultViewId && { defaultViewId }) }, { fields: fieldsBefore })
      await views.reconcileMetadata({ views: list, defaultViewId }, false, viewsVersion)
      await dropRemovedFields(fieldsBefore, fields)
    }

    const result = await reconcile(
      {
        tableId,
        syncApi: {
          schema: readSchema,
          changes: page => asking(page.sinceCursor, () => options.syncApi.changes(page)),
        },
        baseline: {
          async load(id) {
            const { meta } = await coordinator.read()
            return asking(meta.watermark, () => options.baseline.load(id))
          },
        },
        getWatermark: async () => (await coordinator.read()).meta.watermark,
        applySchema: schema =>
          applySchema(schema, (columns, known) => coordinator.patchMeta(columns, coordinator.capture(known))),
        async applyOps(raw, watermark) {
          const ops = raw.flatMap(each => normalizeOp(each) ?? [])
          const effects = ops.map(effectOf)
          if (effects.includes('cells')) throw new Error(SERVER_RESYNC)
          const advance = (columns?: Partial<LogState>, known?: Capture['known']) =>
            coordinator.remote(
              raw,
              { ...columns, watermark },
              { ...capture, known: { ...capture.known, ...known } },
            )
          if (effects.includes('columns')) {
            // Events don't bring the columns along, and those that were read before may lack these changes.
            const schema = await readSchema()
            if (!schema) throw new Error('delta-failed')
            await applySchema(schema, advance)
          } else await advance()
          ops.forEach(applyOther)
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
      if (result.error === OUTDATED) isWanted = true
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
    const start = logPlaceOf(meta)
    if (start === undefined || !ops.some(entry => isUnsent(entry) || isConfirmed(entry))) return events
    for (let cursor = start; events.length < MOST_EVENTS; ) {
      const page = await options.syncApi.changes({ tableId, sinceCursor: cursor, pageSize: PAGE_SIZE })
      if (!page) throw new Error('delta-failed')
      if (page.resync) return []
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
      applyOther(op)
      const effect = effectOf(op)
      // The answer brings the column, too.
      const isAnswered = op.opId !== undefined && parts.flusher.isSending(op.opId)
      if (effect === 'cells') void catchUp('full')
      else if (effect === 'columns' && !isAnswered) void catchUp()
    },
  }
}
