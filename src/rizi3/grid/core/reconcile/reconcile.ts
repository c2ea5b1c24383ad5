import type { GridSchema, GridSyncApi } from '../flush/gridApi.ts'
import type { Baseline } from '../rows/rowCoordinator.ts'
import { OUTDATED } from '../rows/rowCoordinatorError.ts'

export type ReconcileResult =
  | { kind: 'delta'; pages: number; opCount: number; watermark: string; flushed: number }
  | { kind: 'full'; reason: 'no-watermark' | 'resync' | 'delta-failed'; rowCount: number; flushed: number }
  | { kind: 'failed'; step: 'schema' | 'baseline' | 'delta'; error?: string }

interface ReconcileOptions {
  tableId: string
  syncApi: Pick<GridSyncApi, 'schema' | 'changes'>
  baseline: { load(tableId: string): Promise<Baseline | null> }
  /** Where in the server's log the cached rows stand. */
  getWatermark(): Promise<string | null>
  applySchema(schema: GridSchema): Promise<void>
  /** Stores changes together with the place in the log that they lead to. */
  applyOps(ops: readonly unknown[], watermark: string): Promise<void>
  applyBaseline(baseline: Baseline): Promise<void>
}

export const PAGE_SIZE = 200
const MOST_PAGES = 100

/**
 * Brings a table up to date: its columns and views, then what changed since it was last read, or, where that can't be
 * known, all of its rows. Never throws.
 */
export async function reconcile(options: ReconcileOptions, force?: 'full'): Promise<ReconcileResult> {
  const { tableId, syncApi } = options
  try {
    const schema = await syncApi.schema(tableId)
    if (!schema) return { kind: 'failed', step: 'schema' }
    await options.applySchema(schema)
    const watermark = await options.getWatermark()
    if (force || watermark === null) {
      return await readBaseline(options, watermark === null ? 'no-watermark' : 'resync')
    }
    try {
      return { kind: 'delta', ...(await readChanges(options, watermark)), flushed: 0 }
    } catch (error) {
      const message = messageOf(error)
      // Another tab has applied the same changes.
      if (message === OUTDATED) return { kind: 'failed', step: 'delta', error: message }
      return await readBaseline(options, message.includes('server-resync') ? 'resync' : 'delta-failed')
    }
  } catch (error) {
    return { kind: 'failed', step: 'schema', error: messageOf(error) }
  }
}

async function readBaseline(
  options: ReconcileOptions,
  reason: 'no-watermark' | 'resync' | 'delta-failed',
): Promise<ReconcileResult> {
  try {
    const baseline = await options.baseline.load(options.tableId)
    if (!baseline) return { kind: 'failed', step: 'baseline' }
    if (baseline.truncated !== false) return { kind: 'failed', step: 'baseline', error: 'truncated-snapshot' }
    await options.applyBaseline(baseline)
    // Something may have changed while the snapshot was on its way.
    if (baseline.watermark !== null) await readChanges(options, baseline.watermark)
    return { kind: 'full', reason, rowCount: baseline.rows.length, flushed: 0 }
  } catch (error) {
    return { kind: 'failed', step: 'baseline', error: messageOf(error) }
  }
}

/** Reads the server's log from a place on, page by page. */
async function readChanges(options: ReconcileOptions, from: string) {
  const { tableId, syncApi } = options
  let cursor = from
  let opCount = 0
  for (let pages = 1; pages <= MOST_PAGES; pages++) {
    const page = await syncApi.changes({ tableId, sinceCursor: cursor, pageSize: PAGE_SIZE })
    if (!page) throw new Error('delta-failed')
    if (page.resync) throw new Error('server-resync')
    const next = page.nextCursor ?? cursor
    await options.applyOps(page.ops, next)
    opCount += page.ops.length
    if (!page.hasMore) return { pages, opCount, watermark: next }
    if (next === cursor) throw new Error('delta-cursor-stalled')
    cursor = next
  }
  throw new Error('delta-page-limit')
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
