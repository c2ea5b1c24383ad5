import { blocked, TARGET_REMOVED } from '../journal/removals.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { normalizeOp } from '../model/realtimeOp.ts'
import type { GridRequest } from '../model/request.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import { emptyMeta, makeRoom } from '../storage/makeRoom.ts'
import type { GridPersistence, TableChange, TableContents } from '../storage/persistence.ts'
import { acknowledgedRows } from './acknowledge.ts'
import { CONFIRMED, lacksSortKeys, mergeSnapshot, settleConfirmed } from './calibration.ts'
import { entriesOf, type Renamed, renameRow, settleByEvents } from './ownWrites.ts'
import { RowCoordinatorError } from './rowCoordinatorError.ts'
import { applyRowEvents } from './rowEvents.ts'

export interface RowCoordinatorOptions {
  persistence: GridPersistence
  tableId: string
  /** The account that the cache has to belong to. */
  identity(): string
  /** The server's table that the cache has to belong to, once it is known. */
  serverTableId?(): string | undefined
  /** False once the session is over. */
  isActive?(): boolean
  now?(): number
}

/** What a table looked like when something was asked of the server. */
export interface Capture {
  generation: number
  identity: string
  serverTableId: string | undefined
}

/** The table after a step. */
export interface TableUpdate {
  /** The rows that changed since the last update, by any tab; undefined for removed ones. Null: read `rows` instead. */
  changes: ReadonlyMap<string, GridRow | undefined> | null
  /** Every row, tombstones too. Live: read it at once. */
  rows: ReadonlyMap<string, GridRow>
  meta: GridTableMeta
  ops: readonly JournalEntry[]
  /** New rows that the server gave an id of its own. */
  renamed: readonly Renamed[]
  hasCellUpdates: boolean
}

/** All rows of a table, as a snapshot of the server has them. */
export interface Baseline {
  rows: readonly GridRow[]
  fields: GridTableMeta['fields']
  views: GridTableMeta['views']
  watermark: string | null
  offlineCapable: boolean
  /** Only false says that no row is missing. */
  truncated?: boolean
}

/** How a row write ended, besides being applied with a full answer. */
export type WriteEnd =
  | { kind: 'ok'; data: unknown }
  /** The server has it, but didn't say what came of it. `data` is an empty list when it stored nothing. */
  | { kind: 'ok-needs-resync'; data?: unknown }
  | { kind: 'terminal'; error: string }

/** Raise it when caches of older builds can't be trusted any more. */
const CACHE_VERSION = 1

type Step = Partial<Pick<TableChange<unknown>, 'rows' | 'ops' | 'commands'>> & {
  meta?: Partial<GridTableMeta>
  renamed?: readonly Renamed[]
  hasCellUpdates?: boolean
}

export type RowCoordinator = ReturnType<typeof createRowCoordinator>

/**
 * The only writer of a table's durable rows and meta. Its steps run one after another, and each is checked against what is
 * there: a change that would part the rows from the server's is refused as a whole.
 */
export function createRowCoordinator(options: RowCoordinatorOptions) {
  const { persistence, tableId, identity, serverTableId = () => undefined, now = Date.now } = options
  let lastStep: Promise<unknown> = Promise.resolve()
  let generation = 0
  /** When the last snapshot came, as long as live events may still be older: a row that they make may be gone again. */
  let laggingSince: number | undefined

  function guard({ meta }: TableContents, capture?: Capture) {
    if (options.isActive?.() === false) throw new RowCoordinatorError('session-changed')
    if (meta?.consistencyIdentity !== undefined && meta.consistencyIdentity !== identity()) {
      throw new RowCoordinatorError('identity-changed')
    }
    if (!capture) return
    if (capture.identity !== identity() || capture.serverTableId !== serverTableId()) {
      throw new RowCoordinatorError('response-identity-changed')
    }
    if (capture.generation !== (meta?.generation ?? 0))
      throw new RowCoordinatorError('response-generation-changed')
  }

  function belongsToTable(meta: GridTableMeta | undefined): boolean {
    const [known, current] = [meta?.consistencyServerTableId, serverTableId()]
    return known === undefined || current === undefined || known === current
  }

  function stamped(meta: GridTableMeta | undefined, changes: Partial<GridTableMeta> = {}): GridTableMeta {
    const serverTable = serverTableId()
    const next = {
      ...(meta ?? emptyMeta(tableId)),
      consistencyIdentity: identity(),
      ...(serverTable !== undefined && { consistencyServerTableId: serverTable }),
      generation: meta?.generation ?? 0,
      ...changes,
    }
    const isSame =
      meta && Object.entries(next).every(([key, value]) => meta[key as keyof GridTableMeta] === value)
    return isSame ? meta : { ...next, updatedAt: now() }
  }

  /** Runs a step behind all earlier ones. */
  function run(
    reduce: (contents: TableContents) => Step,
    { capture, replacesTable = false }: { capture?: Capture; replacesTable?: boolean } = {},
  ): Promise<TableUpdate> {
    const step = lastStep.then(async () => {
      const result = await makeRoom(persistence, tableId, () =>
        persistence.tableTransaction(tableId, contents => {
          guard(contents, capture)
          if (!replacesTable && !belongsToTable(contents.meta)) {
            throw new RowCoordinatorError('server-table-changed')
          }
          const { meta: changes, renamed = [], hasCellUpdates = false, ...change } = reduce(contents)
          const lostPlaces = change.rows && lacksSortKeys(change.rows.values())
          const meta = stamped(contents.meta, {
            ...changes,
            ...(lostPlaces && { needsCalibration: true, calibrationReason: 'missing-sort-key' }),
          })
          const ops = change.ops ?? contents.ops
          return { ...change, meta, result: { rows: contents.rows, meta, ops, renamed, hasCellUpdates } }
        }),
      )
      generation = result.meta.generation ?? 0
      return { ...result, changes: persistence.rows.takeChanges(tableId) }
    })
    lastStep = step.catch(() => {})
    return step
  }

  async function applyEvents(raw: readonly unknown[], watermark?: string, capture?: Capture) {
    const fromLog = watermark !== undefined
    let isUpToDate = false
    const update = await run(
      contents => {
        const { rows: cached, ops, commands } = contents
        if (!fromLog && raw.some(event => mayBeOutdated(event, contents))) {
          throw new RowCoordinatorError('unproven-creation')
        }
        const { rows, hasCellUpdates } = applyRowEvents(cached, raw, { fromLog })
        isUpToDate = !fromLog && [...rows.keys()].some(rowId => cached.has(rowId))
        const settled = settleByEvents(ops, commands, raw, now())
        return { ...settled, rows, hasCellUpdates, ...(fromLog && { meta: { watermark } }) }
      },
      { capture },
    )
    if (isUpToDate) laggingSince = undefined
    return update
  }

  /** A live event that makes a row which the snapshot lacks: the row may be newer, or gone since. */
  function mayBeOutdated(event: unknown, { rows, ops, commands }: TableContents): boolean {
    const op = normalizeOp(event)
    if (laggingSince === undefined || (op?.type !== 'ROW_CREATE' && op?.type !== 'RESTORE')) return false
    const row = rows.get(op.rowId)
    if (row && !(row.deleted && row.rev < op.rev)) return false
    const own = op.opId ? [...entriesOf(ops, commands, op.opId)] : []
    return !own.some(entry => entry.createdAt > laggingSince!)
  }

  return {
    /** What to hand back with an answer, so that one that comes too late is refused. */
    capture: (): Capture => ({ generation, identity: identity(), serverTableId: serverTableId() }),

    /** The table as it is. */
    read: (): Promise<TableUpdate> => run(() => ({})),

    patchMeta: (changes: Partial<GridTableMeta>, capture?: Capture): Promise<TableUpdate> =>
      run(() => ({ meta: changes }), { capture }),

    /** Applies events: live ones, or with a watermark those that the server's log had up to it. */
    remote: (raw: readonly unknown[], watermark?: string, capture?: Capture): Promise<TableUpdate> =>
      applyEvents(raw, watermark, capture),

    /** Only takes from the server's log which of our writes it has. */
    settle: (raw: readonly unknown[]): Promise<TableUpdate> =>
      run(({ ops, commands }) => settleByEvents(ops, commands, raw, now())),

    /** Puts a whole snapshot in the place of the rows. Until `complete` they are still catching up. */
    async snapshot(baseline: Baseline, capture?: Capture): Promise<TableUpdate> {
      const { rows, fields, views, watermark, offlineCapable, truncated } = baseline
      if (truncated !== false) throw new RowCoordinatorError('truncated-snapshot')
      if (lacksSortKeys(rows)) throw new RowCoordinatorError('snapshot-missing-sort-key')
      const update = await run(
        ({ rows: cached, meta }) => {
          return {
            rows: mergeSnapshot(cached, rows, belongsToTable(meta)),
            meta: {
              fields,
              views,
              watermark,
              offlineCapable,
              generation: (meta?.generation ?? 0) + 1,
              cacheConsistencyVersion: CACHE_VERSION,
              needsCalibration: true,
              calibrationReason: 'catching-up',
            },
          }
        },
        { capture, replacesTable: true },
      )
      laggingSince = now()
      return update
    },

    /** The rows hold everything that the server had: they can be trusted, and writes that it confirmed go. */
    complete: (): Promise<TableUpdate> =>
      run(({ rows, ops, meta }) => {
        if (meta?.needsCalibration && lacksSortKeys(rows.values()))
          throw new RowCoordinatorError('missing-sort-key')
        return {
          ops: settleConfirmed(ops, rows),
          meta: { needsCalibration: false, calibrationReason: undefined },
        }
      }),

    /** Settles a row write that the server answered. */
    acknowledge: (
      request: GridRequest,
      opIds: readonly string[],
      end: WriteEnd,
      capture?: Capture,
    ): Promise<TableUpdate> =>
      run(
        ({ rows, ops, commands }) => {
          const isCovered = (entry: JournalEntry) => opIds.includes(entry.opId)
          if (end.kind !== 'ok') {
            const reason = reasonOf(end)
            return { ops: ops.map(entry => (isCovered(entry) ? blocked(entry, reason) : entry)) }
          }
          const changed = acknowledgedRows(rows, request, end.data)
          const settled = { ops: ops.filter(entry => !isCovered(entry)), commands: new Map(), renamed: [] }
          const to = (end.data as { rowId?: string } | null)?.rowId
          if (request.kind === 'row/create' && to && to !== request.body.rowId) {
            renameRow(settled, { from: request.body.rowId, to }, now())
          }
          return { ...settled, rows: changed }
        },
        { capture },
      ),

    /** Resolves once every step so far is done. */
    async drain(): Promise<void> {
      await lastStep
    },

    /** The rows can't be trusted any more: the next reconcile reads them all. */
    invalidate: (reason: string): Promise<TableUpdate> =>
      run(() => ({ meta: { needsCalibration: true, calibrationReason: reason } })),

    async needsCalibration(): Promise<boolean> {
      const { meta, rows } = await run(() => ({}))
      return (
        meta.needsCalibration === true ||
        meta.cacheConsistencyVersion !== CACHE_VERSION ||
        lacksSortKeys(rows.values())
      )
    },
  }
}

function reasonOf(end: Exclude<WriteEnd, { kind: 'ok' }>): string {
  if (end.kind === 'terminal') return end.error
  return Array.isArray(end.data) ? TARGET_REMOVED : CONFIRMED
}
