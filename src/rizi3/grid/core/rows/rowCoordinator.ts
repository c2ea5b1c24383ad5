import { blocked, CONFIRMED, TARGET_REMOVED } from '../journal/blocked.ts'
import { isCellWrite, withoutStoredRows } from '../journal/cellWrites.ts'
import { lastPlace, readCounter, rememberGone } from '../journal/queueCounter.ts'
import { currentId, renameTableIn } from '../journal/renames.ts'
import { generateObjectId } from '../model/ids.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import { normalizeOp } from '../model/realtimeOp.ts'
import type { GridRequest, RequestOf } from '../model/request.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import { emptyMeta, makeRoom } from '../storage/makeRoom.ts'
import type { GridPersistence, TableChange, TableContents } from '../storage/persistence.ts'
import { acknowledgedRows } from './acknowledge.ts'
import { answeredColumn } from './answeredColumn.ts'
import { lacksSortKeys, mergeSnapshot, settleConfirmed } from './calibration.ts'
import { createOptionsMerge, type OptionsToWrite } from './mergeOptions.ts'
import { entriesOf, renameMade, settleByEvents } from './ownWrites.ts'
import { OUTDATED, RowCoordinatorError } from './rowCoordinatorError.ts'
import { applyRowEvents } from './rowEvents.ts'

interface RowCoordinatorOptions {
  persistence: GridPersistence
  tableId: string
  /** The account that the cache has to belong to. */
  identity(): string
  /** The server's table that the cache has to belong to, once it is known. */
  serverTableId?(): string | undefined
  /** False once the session is over. */
  isActive?(): boolean
  /** Told of the table after every step, before whoever asked for it. */
  onUpdate?(update: TableUpdate): void
  now?(): number
  newOpId?(): string
}

/** For whom something was asked of the server, and what of the table was known then, as far as the answer builds on it. */
export interface Capture {
  identity: string
  serverTableId: string | undefined
  known: Partial<Pick<GridTableMeta, 'watermark' | 'fields'>>
}

/** What the server's log says beside its events: where they lead, and the columns that the table has there. */
export type LogState = Required<Pick<GridTableMeta, 'watermark'>> &
  Partial<Pick<GridTableMeta, 'fields' | 'defaultViewId'>>

/** The table after a step. */
export interface TableUpdate {
  /** The rows that changed since the last update, by any tab; undefined for removed ones. Null: read `rows` instead. */
  changes: ReadonlyMap<string, GridRow | undefined> | null
  /** Every row, tombstones too. Live: read it at once. */
  rows: ReadonlyMap<string, GridRow>
  meta: GridTableMeta
  ops: readonly JournalEntry[]
  /** The highest place that the queue had given; later writes aren't in `ops` yet. */
  lastSeq: number
  /** The id that the server gave a row or column which was made on this device. */
  serverId(what: 'row' | 'field', id: string): string
  hasCellUpdates: boolean
  /** Events showed that the server has writes of ours: those behind them may be sent now. */
  hasSettled: boolean
  optionsToWrite: readonly OptionsToWrite[]
  /**
   * How often other tabs settled writes whose effect these rows lack until the server's log is read. Only where a full device
   * leaves every tab with rows of its own.
   */
  missed: number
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

/** What the server made of a table that was begun on this device. */
interface MadeTable {
  schema: Pick<GridTableMeta, 'fields' | 'views' | 'defaultViewId'>
  /** The ids of the first column, here and there. */
  localPrimary: string
  primary: string
}

/** How a row write ended, besides being applied with a full answer. */
export type WriteEnd =
  | { kind: 'ok'; data: unknown; isRepeated?: boolean }
  /** The server has it, but didn't say what came of it. `data` is an empty list when it stored nothing. */
  | { kind: 'ok-needs-resync'; data?: unknown }
  | { kind: 'terminal'; error: string }

/** Raise it when caches of older builds can't be trusted any more. */
const CACHE_VERSION = 1
const CATCHING_UP = 'catching-up'

type Step = Partial<Pick<TableChange<unknown>, 'rows' | 'ops' | 'commands'>> & {
  meta?: Partial<GridTableMeta>
  hasCellUpdates?: boolean
  hasSettled?: boolean
}

interface StepOptions {
  capture?: Capture
  replacesTable?: boolean
  /** The rows hold what was missed up to this count. */
  knows?: number
}

export type RowCoordinator = ReturnType<typeof createRowCoordinator>

/**
 * The only writer of a table's durable rows and meta. Its steps run one after another, and each is checked against what is
 * there: a change that would part the rows from the server's is refused as a whole.
 */
export function createRowCoordinator(options: RowCoordinatorOptions) {
  const { persistence, tableId, identity, serverTableId = () => undefined } = options
  const { now = Date.now, newOpId = generateObjectId } = options
  let lastStep: Promise<unknown> = Promise.resolve()
  /** When the last snapshot came, as long as live events may still be older: a row that they make may be gone again. */
  let laggingSince: number | undefined
  let lastOps: readonly JournalEntry[] = []
  let missed = 0
  const mergeOptions = createOptionsMerge(now)

  const naming = () => ({ now: now(), newOpId })

  function guard({ meta }: TableContents, capture?: Capture) {
    if (options.isActive?.() === false) throw new RowCoordinatorError('session-changed')
    if (meta?.consistencyIdentity !== undefined && meta.consistencyIdentity !== identity()) {
      throw new RowCoordinatorError('identity-changed')
    }
    if (!capture) return
    if (capture.identity !== identity() || capture.serverTableId !== serverTableId()) {
      throw new RowCoordinatorError('response-identity-changed')
    }
    const { known } = capture
    const hasMoved = 'watermark' in known && known.watermark !== (meta?.watermark ?? null)
    const hasOtherFields = known.fields && JSON.stringify(known.fields) !== JSON.stringify(meta?.fields ?? [])
    if (hasMoved || hasOtherFields) throw new RowCoordinatorError(OUTDATED)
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
    { capture, replacesTable = false, knows }: StepOptions = {},
  ): Promise<TableUpdate> {
    const step = lastStep.then(async () => {
      const { opsBefore, ...result } = await makeRoom(persistence, tableId, () =>
        persistence.tableTransaction(tableId, contents => {
          guard(contents, capture)
          if (!replacesTable && !belongsToTable(contents.meta)) {
            throw new RowCoordinatorError('server-table-changed')
          }
          const { meta: changes, hasCellUpdates = false, hasSettled = false, ...change } = reduce(contents)
          const lostPlaces = change.rows && lacksSortKeys(change.rows.values())
          const meta = stamped(contents.meta, {
            ...changes,
            ...(lostPlaces && mustBeRead('missing-sort-key')),
          })
          const { ops, toWrite } = mergeOptions(contents, change.ops ?? contents.ops, meta.fields)
          const lastSeq = lastPlace(contents.ops, readCounter(contents.commands))
          const { rows } = contents
          const serverId: TableUpdate['serverId'] = (what, id) => currentId(contents, what, id)
          const result = {
            rows,
            meta,
            ops,
            lastSeq,
            serverId,
            hasCellUpdates,
            hasSettled,
            optionsToWrite: toWrite,
            opsBefore: contents.ops,
          }
          return rememberGone(
            contents,
            { ...change, ...(ops !== contents.ops && { ops }), meta, result },
            now(),
          )
        }),
      )
      if (knows === missed) missed = 0
      if (!persistence.rows.areShared(tableId) && !includesAll(opsBefore, lastOps)) missed++
      lastOps = result.ops
      const update = { ...result, missed, changes: persistence.rows.takeChanges(tableId) }
      options.onUpdate?.(update)
      return update
    })
    lastStep = step.catch(() => {})
    return step
  }

  async function applyEvents(raw: readonly unknown[], log?: LogState, capture?: Capture) {
    const fromLog = log !== undefined
    let isUpToDate = false
    const update = await run(
      contents => {
        const { rows: cached } = contents
        if (!fromLog && raw.some(event => mayBeOutdated(event, contents))) {
          throw new RowCoordinatorError('unproven-creation')
        }
        const { rows, hasCellUpdates } = applyRowEvents(cached, raw, { fromLog })
        isUpToDate = !fromLog && [...rows.keys()].some(rowId => cached.has(rowId))
        const settled = settleByEvents(contents, raw, naming())
        return { ...settled, rows, hasCellUpdates, ...(log && { meta: log }) }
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
    capture: (known: Capture['known'] = {}): Capture => ({
      identity: identity(),
      serverTableId: serverTableId(),
      known,
    }),

    /** The table as it is. */
    read: (): Promise<TableUpdate> => run(() => ({})),

    patchMeta: (
      changes: Partial<GridTableMeta> | ((meta: GridTableMeta) => Partial<GridTableMeta>),
      capture?: Capture,
    ): Promise<TableUpdate> =>
      run(
        ({ meta = emptyMeta(tableId) }) => ({
          meta: typeof changes === 'function' ? changes(meta) : changes,
        }),
        { capture },
      ),

    /** Applies events: live ones, or a stretch of the server's log with the state to which it leads. */
    remote: (raw: readonly unknown[], log?: LogState, capture?: Capture): Promise<TableUpdate> =>
      applyEvents(raw, log, capture),

    /**
     * Puts a whole snapshot in the place of the rows. Until `complete` they are still catching up. `events` are those that the
     * server's log has since the place where the cached rows stood: they tell which of our writes the server has.
     */
    async snapshot(
      baseline: Baseline,
      events: readonly unknown[] = [],
      capture?: Capture,
    ): Promise<TableUpdate> {
      const { rows, fields, views, watermark, offlineCapable, truncated } = baseline
      if (truncated !== false) throw new RowCoordinatorError('truncated-snapshot')
      if (lacksSortKeys(rows)) throw new RowCoordinatorError('snapshot-missing-sort-key')
      const update = await run(
        contents => {
          const { meta } = contents
          const merged = mergeSnapshot(contents.rows, rows, belongsToTable(meta))
          return {
            ...settleByEvents(contents, events, naming()),
            rows: events.length ? withEvents(contents.rows, merged, events) : merged,
            meta: {
              fields,
              views,
              watermark,
              offlineCapable,
              generation: (meta?.generation ?? 0) + 1,
              cacheConsistencyVersion: CACHE_VERSION,
              needsCalibration: true,
              calibrationReason: CATCHING_UP,
            },
          }
        },
        { capture, replacesTable: true },
      )
      laggingSince = now()
      return update
    },

    /**
     * The rows hold everything that the server had at the start of a reading, so they can be trusted. Of the writes whose
     * answers were unclear then, it is known now what came of them.
     */
    async complete(start?: Pick<TableUpdate, 'ops' | 'missed'>) {
      let lostColumns: readonly RequestOf<'field/create'>[] = []
      const update = await run(
        contents => {
          if (contents.meta?.needsCalibration && lacksSortKeys(contents.rows.values()))
            throw new RowCoordinatorError('missing-sort-key')
          const { lostColumns: lost, ...settled } = settleConfirmed(contents, start?.ops ?? [], naming())
          lostColumns = lost
          return { ...settled, meta: { needsCalibration: false, calibrationReason: undefined } }
        },
        { knows: start?.missed },
      )
      return { ...update, lostColumns }
    },

    /** Settles a write of rows or columns that the server answered. */
    acknowledge: (
      request: GridRequest,
      opIds: readonly string[],
      end: WriteEnd,
      capture?: Capture,
    ): Promise<TableUpdate> =>
      run(
        ({ rows, ops, meta }) => {
          const covered = ops.filter(entry => opIds.includes(entry.opId))
          // An event settled it before, and much may have changed since.
          if (!covered.length) return {}
          const isCovered = (entry: JournalEntry) => covered.includes(entry)
          if (end.kind !== 'ok') {
            // Where the answer doesn't say what was stored, reading the table will.
            const reason = end.kind === 'terminal' ? end.error : CONFIRMED
            return { ops: ops.map(entry => (isCovered(entry) ? blocked(entry, reason) : entry)) }
          }
          const settled = {
            ops: ops.flatMap(entry => (isCovered(entry) ? lostPart(entry, request, end.data) : entry)),
            commands: new Map(),
            hasSettled: false,
          }
          const made = madeIn(end.data)
          const isUnclear = mayBeDeleted(request, end, rows)
          if (isUnclear)
            settled.ops = ops.map(entry => (isCovered(entry) ? blocked(entry, CONFIRMED) : entry))
          if (request.kind === 'row/create' && made.rowId) {
            renameMade(settled, 'row', request.body.rowId, made.rowId, naming())
          }
          if (isUnclear) return settled
          if (!request.kind.startsWith('field/')) {
            return { ...settled, rows: acknowledgedRows(rows, request, end.data) }
          }
          if (request.kind === 'field/create' && made.fieldId) {
            renameMade(settled, 'field', request.body.fieldId, made.fieldId, naming())
          }
          const table = { rows, fields: meta?.fields ?? [] }
          const { fields, rows: changed } = answeredColumn(table, request, covered, end.data)
          // Others may have written in the column since the first answer.
          const isOld = end.isRepeated && changed.size > 0
          return { ...settled, rows: changed, meta: { fields, ...(isOld && mustBeRead('repeated-answer')) } }
        },
        { capture },
      ),

    /**
     * The table has its place at the server. The first column that it got there takes the place of ours, if we made one, in
     * everything that waits.
     */
    promote: (serverTable: string, made?: MadeTable): Promise<TableUpdate> =>
      run(({ ops }) => {
        const settled = { ops, commands: new Map(), hasSettled: false }
        if (made) renameMade(settled, 'field', made.localPrimary, made.primary, naming())
        return {
          ops: settled.ops.map(entry => renameTableIn(entry, tableId, serverTable)),
          commands: settled.commands,
          meta: { ...made?.schema, promotedFor: serverTable },
        }
      }),

    /** Resolves once every step so far is done. */
    async drain(): Promise<void> {
      await lastStep
    },

    /** The rows can't be trusted any more: the next reconcile reads them all. */
    invalidate: (reason: string): Promise<TableUpdate> => run(() => ({ meta: mustBeRead(reason) })),

    async needsCalibration(): Promise<boolean> {
      const { meta, rows } = await run(() => ({}))
      return (
        // A page that is catching up has read all rows already.
        (meta.needsCalibration === true && meta.calibrationReason !== CATCHING_UP) ||
        meta.cacheConsistencyVersion !== CACHE_VERSION ||
        lacksSortKeys(rows.values())
      )
    },
  }
}

/** All rows have to be read before they can be trusted again. */
const mustBeRead = (reason: string) => ({ needsCalibration: true, calibrationReason: reason })

function includesAll(ops: readonly JournalEntry[], wanted: readonly JournalEntry[]): boolean {
  const known = new Set(ops.map(entry => entry.opId))
  return wanted.every(entry => known.has(entry.opId))
}

/** What the server didn't store of an answered write, because somebody had deleted the rows. */
function lostPart(entry: JournalEntry, { kind }: GridRequest, data: unknown): JournalEntry | [] {
  if (kind !== 'row/update-cells' || !isCellWrite(entry)) return []
  const stored = new Set((data as { rowId: string }[]).map(receipt => receipt.rowId))
  const left = withoutStoredRows(entry, rowId => stored.has(rowId))
  return left ? blocked(left, TARGET_REMOVED) : []
}

/** A repeated creation answers as the first time, also when somebody has deleted the row since. */
function mayBeDeleted(
  { kind, body }: GridRequest,
  { data, isRepeated }: Extract<WriteEnd, { kind: 'ok' }>,
  rows: ReadonlyMap<string, GridRow>,
): boolean {
  return kind === 'row/create' && isRepeated === true && !rows.has(madeIn(data).rowId ?? body.rowId)
}

const madeIn = (data: unknown) => (data ?? {}) as { rowId?: string; fieldId?: string }

/** The changed rows with what happened after the snapshot, so that none of our writes is missing for a moment. */
function withEvents(
  cached: ReadonlyMap<string, GridRow>,
  changed: ReadonlyMap<string, GridRow | null>,
  events: readonly unknown[],
): ReadonlyMap<string, GridRow | null> {
  const rows = new Map(cached)
  for (const [rowId, row] of changed) {
    if (row) rows.set(rowId, row)
    else rows.delete(rowId)
  }
  try {
    return new Map([...changed, ...applyRowEvents(rows, events, { fromLog: true }).rows])
  } catch {
    // They don't fit the snapshot. Reading what came after it will tell.
    return changed
  }
}
