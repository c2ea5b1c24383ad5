import { defaultViewId } from '../model/defaultView.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { SharedViewConfig, StoredViewConfig, ViewPreference, ViewPreferences } from '../model/view.ts'
import { createIdbStorage } from './idbStorage.ts'
import { createMemoryStorage } from './memoryStorage.ts'
import {
  canonicalRecoveryJson,
  type RecoverySnapshot,
  validateQueueTransaction,
  validateRecoverySnapshot,
} from './recovery.ts'
import { type LegacyViewConfig, SINGLE, type TableRecords } from './tableRecords.ts'
import type { CommitOptions, TableStorage } from './tableStorage.ts'

/**
 * Everything that the grid keeps of its tables. Each operation is one step that lasts as a whole or not at all, also
 * between tabs, and has lasted once its promise resolves. What it gives is shared with the storage: never change it.
 * Reducers run at once inside the step, and may run a second time; they change nothing themselves.
 */
export interface GridPersistence {
  /** Whether it outlives the page. */
  readonly durable: boolean

  /** Changes a table's rows, meta, queue and command log together. */
  tableTransaction<Result>(
    tableId: string,
    reducer: (contents: TableContents) => TableChange<Result>,
    options?: CommitOptions,
  ): Promise<Result>
  /** Changes a table's queue together with one value of its command log. */
  queueTransaction<Result>(
    tableId: string,
    key: string,
    reducer: (queue: QueueContents) => QueueContents & { result: Result },
  ): Promise<Result>

  /** Calls the listener whenever another tab has changed the table, until the returned function is called. */
  onOtherTabs(tableId: string, listener: () => void): () => void

  /** Reads everything of a table, for a hand-over. Only where it is durable. */
  readRecovery?(tableId: string): Promise<RecoverySnapshot>
  /** Fills an empty table from a hand-over. */
  restoreRecovery?(tableId: string, snapshot: RecoverySnapshot): Promise<void>

  readonly ops: {
    /** The queue in its order. */
    listByTable(tableId: string): Promise<JournalEntry[]>
    append(entry: JournalEntry): Promise<void>
    update(tableId: string, opId: string, changes: Partial<JournalEntry>): Promise<void>
    /** Puts an entry, perhaps under a new opId, in place of another. */
    replace(opId: string, entry: JournalEntry): Promise<void>
    remove(tableId: string, opIds: readonly string[]): Promise<void>
    clearTable(tableId: string): Promise<void>
  }
  readonly rows: {
    /** Tombstones included. */
    listByTable(tableId: string): Promise<GridRow[]>
    /**
     * The rows that changed since the last call, by whomever; undefined for removed ones. Null when any of them may have.
     * Ask directly after a step has lasted.
     */
    takeChanges(tableId: string): ReadonlyMap<string, GridRow | undefined> | null
    /** False when the device has no room for the table's rows and meta, so that every page has its own. */
    areShared(tableId: string): boolean
    clearTable(tableId: string): Promise<void>
  }
  readonly meta: {
    get(tableId: string): Promise<GridTableMeta | undefined>
    put(meta: GridTableMeta): Promise<void>
    remove(tableId: string): Promise<void>
  }
  readonly viewConfig: {
    /** Without a view id that of the default view. */
    get(tableId: string, viewId?: string): Promise<StoredViewConfig | LegacyViewConfig | undefined>
    put(record: StoredViewConfig): Promise<void>
    /** Without a view id those of all views. */
    remove(tableId: string, viewId?: string): Promise<void>
    /** Changes a view's record, which may not exist yet, in one step. */
    update(
      tableId: string,
      viewId: string,
      change: (record: StoredViewConfig | undefined) => StoredViewConfig,
    ): Promise<void>
    /** Changes the copy that is known to be the server's and leaves the local part alone. */
    updateShared(
      tableId: string,
      viewId: string,
      update: (shared: SharedViewConfig | undefined) => SharedViewConfig,
    ): Promise<void>
  }
  readonly viewPreferences: {
    get(tableId: string): Promise<ViewPreferences | undefined>
    /** Merges into the view's entry, row heights one by one. */
    patchView(tableId: string, viewKey: string, patch: ViewPreference): Promise<void>
    select(tableId: string, viewId: string): Promise<void>
    remove(tableId: string): Promise<void>
  }
  /** Small records of a table under keys of their owners' choice. */
  readonly commandLog: {
    get(tableId: string, key: string): Promise<unknown>
    update(tableId: string, key: string, next: (value: unknown) => unknown): Promise<void>
    list(tableId: string, prefix: string): Promise<{ key: string; value: unknown }[]>
    remove(tableId: string, key: string): Promise<void>
    clearTable(tableId: string): Promise<void>
  }
}

export interface TableContents {
  readonly rows: ReadonlyMap<string, GridRow>
  readonly meta: GridTableMeta | undefined
  /** The queue in its order. */
  readonly ops: readonly JournalEntry[]
  readonly commands: ReadonlyMap<string, unknown>
}

/** What a reducer gives back. What it leaves out stays as it is. */
export interface TableChange<Result> {
  /** Only the rows that changed; null removes one. */
  rows?: ReadonlyMap<string, GridRow | null>
  /** Null removes it. */
  meta?: GridTableMeta | null
  /** The whole new queue. */
  ops?: readonly JournalEntry[]
  /** Only the commands that changed; undefined removes one. */
  commands?: ReadonlyMap<string, unknown>
  result: Result
}

interface QueueContents {
  readonly ops: readonly JournalEntry[]
  readonly value: unknown
}

/** The durable storage of one account. Opens its database with the first operation. */
export function createIdbPersistence({ cacheKey }: { cacheKey: string }): GridPersistence {
  const storage = createIdbStorage(cacheKey)
  return {
    ...persistenceOver(storage),
    readRecovery: tableId => storage.run(tableId, ALL, records => snapshotOf(tableId, records)),
    async restoreRecovery(tableId, snapshot) {
      const plain: RecoverySnapshot = JSON.parse(canonicalRecoveryJson(snapshot))
      validateRecoverySnapshot(tableId, plain)
      await storage.run(tableId, ALL, records => restore(tableId, records, plain), { strict: true })
    },
  }
}

/** Keeps the same records in the page's memory, for pages without a known account. */
export function createMemoryPersistence(): GridPersistence {
  return persistenceOver(createMemoryStorage())
}

const TABLE = ['rows', 'meta', 'ops', 'commands'] as const
const VIEWS = ['legacyView', 'views', 'meta'] as const
const ALL = [...TABLE, 'legacyView', 'views', 'preferences'] as const
const STRICT = { strict: true }

function persistenceOver(storage: TableStorage): GridPersistence {
  return {
    durable: storage.durable,
    onOtherTabs: storage.onOtherTabs,

    tableTransaction: (tableId, reducer, options) =>
      storage.run(
        tableId,
        TABLE,
        records => {
          const ops = records.ops()
          const meta = records.get('meta', SINGLE)
          const change = reducer({ rows: records.all('rows'), meta, ops, commands: records.all('commands') })
          const owned = [...(change.ops ?? []), ...(change.meta ? [change.meta] : [])]
          if (owned.some(each => each.tableId !== tableId))
            throw new Error('Table transaction identity mismatch')
          for (const [rowId, row] of change.rows ?? []) records.put('rows', rowId, row ?? undefined)
          for (const [key, value] of change.commands ?? []) records.put('commands', key, value)
          if (change.meta !== undefined) records.put('meta', SINGLE, change.meta ?? undefined)
          if (change.ops) replaceOps(records, ops, change.ops)
          return change.result
        },
        options,
      ),

    queueTransaction: (tableId, key, reducer) =>
      storage.run(
        tableId,
        ['ops', 'commands'],
        records => {
          const ops = records.ops()
          const next = reducer({ ops, value: records.get('commands', key) })
          validateQueueTransaction(tableId, next)
          replaceOps(records, ops, next.ops)
          records.put('commands', key, next.value)
          return next.result
        },
        STRICT,
      ),

    ops: {
      listByTable: tableId => storage.run(tableId, ['ops'], records => records.ops()),
      append: entry =>
        storage.run(entry.tableId, ['ops'], records => records.put('ops', entry.opId, entry), STRICT),
      update: (tableId, opId, changes) =>
        storage.run(
          tableId,
          ['ops'],
          records => {
            const entry = records.get('ops', opId)
            if (entry) records.put('ops', opId, { ...entry, ...changes })
          },
          STRICT,
        ),
      replace: (opId, entry) =>
        storage.run(
          entry.tableId,
          ['ops'],
          records => {
            records.remove('ops', opId)
            records.put('ops', entry.opId, entry)
          },
          STRICT,
        ),
      remove: (tableId, opIds) =>
        storage.run(
          tableId,
          ['ops'],
          records => {
            for (const opId of opIds) records.remove('ops', opId)
          },
          STRICT,
        ),
      clearTable: tableId => storage.run(tableId, ['ops'], records => records.clear('ops')),
    },

    rows: {
      listByTable: tableId => storage.run(tableId, ['rows'], records => [...records.all('rows').values()]),
      takeChanges: tableId => storage.takeRowChanges(tableId),
      areShared: tableId => storage.sharesRows(tableId),
      clearTable: tableId => storage.run(tableId, ['rows'], records => records.clear('rows')),
    },

    meta: {
      get: tableId => storage.run(tableId, ['meta'], records => records.get('meta', SINGLE)),
      put: meta => storage.run(meta.tableId, ['meta'], records => records.put('meta', SINGLE, meta)),
      remove: tableId => storage.run(tableId, ['meta'], records => records.remove('meta', SINGLE)),
    },

    viewConfig: {
      get: (tableId, viewId) => storage.run(tableId, VIEWS, records => viewConfigOf(records, viewId)),
      put: record =>
        storage.run(record.tableId, ['views'], records => records.put('views', record.viewId, record)),
      remove: (tableId, viewId) => storage.run(tableId, VIEWS, records => removeViewConfig(records, viewId)),
      update: (tableId, viewId, change) =>
        storage.run(tableId, ['views'], records =>
          records.put('views', viewId, change(records.get('views', viewId))),
        ),
      updateShared: (tableId, viewId, update) =>
        storage.run(tableId, ['views'], records => {
          const record = records.get('views', viewId)
          const shared = update(record?.shared)
          records.put('views', viewId, { tableId, viewId, config: {}, ...record, shared })
        }),
    },

    viewPreferences: {
      get: tableId => storage.run(tableId, ['preferences'], records => records.get('preferences', SINGLE)),
      patchView: (tableId, viewKey, patch) =>
        changePreferences(tableId, ({ byView, ...others }) => {
          const view = byView[viewKey]
          const rowHeights = patch.rowHeights && { ...view?.rowHeights, ...patch.rowHeights }
          const merged = { ...view, ...patch, ...(rowHeights && { rowHeights }) }
          return { ...others, byView: { ...byView, [viewKey]: merged } }
        }),
      select: (tableId, selectedViewId) =>
        changePreferences(tableId, preferences => ({ ...preferences, selectedViewId })),
      remove: tableId =>
        storage.run(tableId, ['preferences'], records => records.remove('preferences', SINGLE)),
    },

    commandLog: {
      get: (tableId, key) => storage.run(tableId, ['commands'], records => records.get('commands', key)),
      update: (tableId, key, next) =>
        storage.run(
          tableId,
          ['commands'],
          records => records.put('commands', key, next(records.get('commands', key))),
          STRICT,
        ),
      list: (tableId, prefix) =>
        storage.run(tableId, ['commands'], records =>
          [...records.all('commands')]
            .filter(([key]) => key.startsWith(prefix))
            .map(([key, value]) => ({ key, value })),
        ),
      remove: (tableId, key) =>
        storage.run(tableId, ['commands'], records => records.remove('commands', key)),
      clearTable: tableId => storage.run(tableId, ['commands'], records => records.clear('commands')),
    },
  }

  function changePreferences(tableId: string, change: (preferences: ViewPreferences) => ViewPreferences) {
    return storage.run(tableId, ['preferences'], records => {
      const preferences = records.get('preferences', SINGLE) ?? { tableId, byView: {} }
      records.put('preferences', SINGLE, change(preferences))
    })
  }
}

function replaceOps(records: TableRecords, before: readonly JournalEntry[], after: readonly JournalEntry[]) {
  let same = 0
  while (same < before.length && before[same] === after[same]) same++
  const kept = new Set<string>()
  for (let at = same; at < after.length; at++) kept.add(after[at].opId)
  for (let at = same; at < before.length; at++) {
    if (!kept.has(before[at].opId)) records.remove('ops', before[at].opId)
  }
  for (let at = same; at < after.length; at++) records.put('ops', after[at].opId, after[at])
}

function defaultView(records: TableRecords): string | undefined {
  const meta = records.get('meta', SINGLE)
  return records.get('legacyView', SINGLE)?.viewId ?? (meta && defaultViewId(meta.views, meta.defaultViewId))
}

/** Reads a view's configuration; the table's legacy one moves to the default view as soon as that is known. */
function viewConfigOf(records: TableRecords, viewId: string | undefined) {
  const standard = defaultView(records)
  const wanted = viewId ?? standard
  const record = wanted === undefined ? undefined : records.get('views', wanted)
  const legacy = records.get('legacyView', SINGLE)
  if (record || !legacy || (viewId !== undefined && viewId !== standard)) return record
  if (standard === undefined) return legacy
  const moved = { ...legacy, viewId: standard }
  records.put('views', standard, moved)
  records.remove('legacyView', SINGLE)
  return moved
}

function removeViewConfig(records: TableRecords, viewId: string | undefined) {
  if (viewId === undefined || viewId === defaultView(records)) records.remove('legacyView', SINGLE)
  if (viewId === undefined) records.clear('views')
  else records.remove('views', viewId)
}

function snapshotOf(tableId: string, records: TableRecords): RecoverySnapshot {
  return {
    rows: inKeyOrder(records.all('rows')).map(([, row]) => row),
    wal: records.ops(),
    meta: records.get('meta', SINGLE),
    commands: inKeyOrder(records.all('commands')).map(([key, value]) => ({ tableId, key, value })),
    legacyView: records.get('legacyView', SINGLE),
    views: inKeyOrder(records.all('views')).map(([, view]) => view),
    preferences: records.get('preferences', SINGLE),
  }
}

/** As the database orders them, so that a table reads the same on every page. */
function inKeyOrder<Kept>(records: ReadonlyMap<string, Kept>): [string, Kept][] {
  return [...records].sort(([a], [b]) => (a < b ? -1 : 1))
}

function restore(tableId: string, records: TableRecords, snapshot: RecoverySnapshot) {
  if (ALL.some(store => records.all(store).size)) {
    if (canonicalRecoveryJson(snapshotOf(tableId, records)) === canonicalRecoveryJson(snapshot)) return
    throw new Error('Grid recovery destination already contains data')
  }
  for (const entry of snapshot.wal) records.put('ops', entry.opId, entry)
  for (const row of snapshot.rows) records.put('rows', row.rowId, row)
  for (const { key, value } of snapshot.commands) records.put('commands', key, value)
  for (const view of snapshot.views) records.put('views', view.viewId, view)
  if (snapshot.meta) records.put('meta', SINGLE, snapshot.meta)
  if (snapshot.legacyView) records.put('legacyView', SINGLE, snapshot.legacyView)
  if (snapshot.preferences) records.put('preferences', SINGLE, snapshot.preferences)
}
