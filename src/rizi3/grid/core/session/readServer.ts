import type { GridSchema } from '../flush/gridApi.ts'
import { isConfirmed, TARGET_REMOVED } from '../journal/blocked.ts'
import type { GridField } from '../model/field.ts'
import { normalizeOp } from '../model/realtimeOp.ts'
import type { GridTableMeta } from '../model/table.ts'
import { PAGE_SIZE, type ReconcileResult, reconcile } from '../reconcile/reconcile.ts'
import type { Capture, LogState } from '../rows/rowCoordinator.ts'
import { OUTDATED } from '../rows/rowCoordinatorError.ts'
import { isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'
import { applyTableEvent, effectOf } from './tableEvents.ts'

/** What a reading came to, and whether another has to follow: of the changes since, or of all rows. */
export interface Reading {
  result: ReconcileResult
  again?: 'changes' | 'full'
}

/** Beyond so many events it isn't worth to look for our own writes among them. */
const MOST_EVENTS = 20_000
const SERVER_RESYNC = 'server-resync'

/** From where on the server's log tells of every write that was sent from here. */
const logPlaceOf = ({ watermark, formerWatermark }: GridTableMeta) => watermark ?? formerWatermark

/** Brings the table to the server's state: by the changes since it was last read, or by reading all rows. */
export async function readServer(parts: SessionParts, isFull: boolean): Promise<Reading> {
  const { options, coordinator, flusher, inbox, views } = parts
  const { tableId } = options
  const start = await coordinator.read()
  if (start.ops.some(entry => entry.status === 'handedOff')) {
    return { result: { kind: 'failed', step: 'baseline', error: 'native-upload-inflight' } }
  }
  const viewsVersion = views.metadataVersion()
  const mustReadAll = isFull || (await coordinator.needsCalibration())
  const unclear = start.ops.filter(isConfirmed).map(entry => entry.opId)

  /** So many events had come before the server was last asked: its answer covers them. */
  let covered = 0
  let capture = coordinator.capture()
  function asking<Answer>(known: Capture['known'], ask: () => Promise<Answer>) {
    const { buffered, dropped = 0 } = inbox.stats()
    covered = buffered + dropped
    capture = coordinator.capture(known)
    return ask()
  }

  let sendAgain = () => {}
  /** A snapshot would lack what the server stores while it is on its way. */
  async function stopSending() {
    const resume = flusher.pause(true)
    sendAgain = () => {
      resume()
      parts.requestFlush()
    }
    await flusher.waitForIdle()
  }

  let fieldsBefore = start.meta.fields
  async function readSchema() {
    fieldsBefore = (await coordinator.read()).meta.fields
    return options.syncApi.schema(tableId)
  }
  /** `store` changes the durable columns, if they still are as they were when the server was asked. */
  async function applySchema(
    { name, fields, views: list, defaultViewId }: GridSchema,
    store: (columns: Partial<LogState>, known: Capture['known']) => Promise<unknown>,
  ) {
    await store({ fields, ...(defaultViewId && { defaultViewId }) }, { fields: fieldsBefore })
    parts.store.setBase({ kind: 'setMeta', name })
    await views.reconcileMetadata({ views: list, defaultViewId }, false, viewsVersion)
    await dropRemovedFields(parts, fieldsBefore, fields)
  }

  const result = await reconcile(
    {
      tableId,
      syncApi: {
        schema: readSchema,
        changes: page => asking({ watermark: page.sinceCursor }, () => options.syncApi.changes(page)),
      },
      baseline: {
        async load(id) {
          await stopSending()
          const { watermark, fields } = (await coordinator.read()).meta
          fieldsBefore = fields
          return asking({ watermark, fields }, () => options.baseline.load(id))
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
        for (const op of ops) applyTableEvent(parts, op)
      },
      async applyBaseline(baseline) {
        // A snapshot says nothing of single writes, so the log tells which of ours the server has.
        const events = await eventsSinceCached(parts)
        // It may be ahead of the snapshot, which would lack the columns that it settles.
        const columns = events.some(changesColumns) ? await readSchema() : baseline
        if (!columns) throw new Error('delta-failed')
        const { fields } = columns
        const update = await coordinator.snapshot({ ...baseline, fields }, events, capture)
        options.onTrace?.('baseline:applied', {
          表: tableId,
          行: baseline.rows.length,
          代: update.meta.generation,
        })
        if (baseline.views.length)
          await views.reconcileMetadata({ views: baseline.views }, false, viewsVersion)
        await dropRemovedFields(parts, fieldsBefore, fields)
      },
    },
    mustReadAll ? 'full' : undefined,
  )
  sendAgain()
  if (result.kind === 'failed') {
    if (result.error === SERVER_RESYNC) return { result, again: 'full' }
    return result.error === OUTDATED ? { result, again: 'changes' } : { result }
  }

  await parts.settleEarly()
  const { ops } = await coordinator.read()
  if (result.kind === 'delta' && ops.some(entry => unclear.includes(entry.opId)))
    return { result, again: 'full' }
  const { missed, lostColumns } = await coordinator.complete(start)
  for (const request of lostColumns) await parts.lost.refuseColumn(request, TARGET_REMOVED)
  const { dropped = 0 } = inbox.stats()
  if (missed || dropped > covered) return { result, again: 'changes' }
  inbox.forget(covered - dropped)
  return { result }
}

/** What happened since the table was last read, as long as a write of ours may be part of it. */
async function eventsSinceCached({ options, coordinator }: SessionParts): Promise<readonly unknown[]> {
  const { tableId, syncApi } = options
  const { ops, meta } = await coordinator.read()
  const events: unknown[] = []
  const start = logPlaceOf(meta)
  if (start === undefined || !ops.some(entry => isUnsent(entry) || isConfirmed(entry))) return events
  for (let cursor = start; events.length < MOST_EVENTS; ) {
    const page = await syncApi.changes({ tableId, sinceCursor: cursor, pageSize: PAGE_SIZE })
    if (!page) throw new Error('delta-failed')
    if (page.resync) return []
    events.push(...page.ops)
    if (!page.hasMore || !page.nextCursor || page.nextCursor === cursor) return events
    cursor = page.nextCursor
  }
  return []
}

function changesColumns(event: unknown): boolean {
  const op = normalizeOp(event)
  return op !== null && effectOf(op) !== 'none'
}

async function dropRemovedFields(
  { options, lost }: SessionParts,
  before: readonly GridField[],
  after: readonly GridField[],
) {
  const left = new Set(after.map(field => field.fieldId))
  for (const { fieldId, name } of before) {
    if (left.has(fieldId)) continue
    options.onFieldRemoved?.({ fieldId, name, ...(await lost.dropField(fieldId)) })
  }
}
