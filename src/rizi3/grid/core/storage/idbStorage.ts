import { unwrap, wrap } from 'idb'
import { getOrAdd } from '../../../../common/getOrAdd.ts'
import { STORAGE_OPEN_TIMEOUT_MS } from '../model/contract.ts'
import {
  type ChangeRecord,
  databaseName,
  type GridDatabase,
  openGridDatabase,
  StorageTimeoutError,
} from './database.ts'
import { areRowsEvicted } from './evictedRows.ts'
import { createPageTransactions } from './pageTransactions.ts'
import { GridQuotaExceededError } from './quotaError.ts'
import { SINGLE, type StoreName, TableRecords } from './tableRecords.ts'
import type { CommitOptions, TableStorage } from './tableStorage.ts'
import { createTabNotices } from './tabNotices.ts'

/** So many commits back another tab can catch up without reading everything again. */
const CHANGES_KEPT = 100
const MOST_KEYS_LISTED = 200
/** So many records are cloned for the database at a time. In between, the page answers keys. */
const RECORDS_AT_ONCE = 200

interface Job {
  stores: readonly StoreName[]
  work: (records: TableRecords) => unknown
  options: CommitOptions
  resolve(result: unknown): void
  reject(error: unknown): void
}

/** A table's records as of one version, and the works that wait for them. */
interface Table {
  id: string
  records: TableRecords
  /** Undefined while nothing that is in memory can be trusted. */
  version: number | undefined
  /** The device had no room for rows and meta: every page keeps its own in memory, as far as it has read them. */
  hasGivenUpRows: boolean
  waiting: Job[]
  busy: boolean
}

type Transaction = ReturnType<typeof startTransaction>

/**
 * Keeps records in the account's database and a copy of them in memory. Every transaction asks first whether another tab
 * wrote, so the copy is as good as the database, and only what changed is read or written.
 */
export function createIdbStorage(cacheKey: string): TableStorage {
  const tables = new Map<string, Table>()
  const otherTabs = createTabNotices(cacheKey)
  const pageTransactions = createPageTransactions()
  let connection: Promise<GridDatabase> | undefined
  /** Whether a transaction of the open connection has begun. */
  let hasBegun = false

  function connect(): Promise<GridDatabase> {
    if (connection) return connection
    const opening = openGridDatabase(cacheKey, forget)
    connection = opening
    opening.catch(() => {
      if (connection === opening) connection = undefined
    })
    return opening
  }

  function forget() {
    connection = undefined
    hasBegun = false
    // The next database under this name may be another one.
    for (const table of tables.values()) table.version = undefined
  }

  /**
   * Waits until the transaction begins, for a limited time with a new connection: a transaction that another page has left
   * open would block it for ever. Once one has begun, later ones only wait for their turn.
   */
  async function begun(transaction: Transaction) {
    if (hasBegun) return
    let isLate = false
    const timer = setTimeout(() => {
      isLate = !hasBegun
      if (isLate) abort(transaction)
    }, STORAGE_OPEN_TIMEOUT_MS)
    try {
      await transaction.objectStore('meta').count()
      hasBegun = true
    } catch (error) {
      throw isLate ? new StorageTimeoutError(`Waiting for ${databaseName(cacheKey)}`) : error
    } finally {
      clearTimeout(timer)
    }
  }

  async function commitAll(table: Table) {
    table.busy = true
    // Works that are asked for in one go share the first commit.
    await null
    while (table.waiting.length) {
      const jobs = table.waiting.splice(0).filter(job => !runFromMemory(table, job))
      if (jobs.length) await commitTogether(table, jobs)
    }
    table.busy = false
  }

  async function commitTogether(table: Table, jobs: readonly Job[]): Promise<void> {
    try {
      const finish = await commit(table, jobs)
      for (const settle of finish) settle()
    } catch (error) {
      const concernsAll = jobs.length === 1 || error instanceof StorageTimeoutError
      if (concernsAll) for (const job of jobs) job.reject(error)
      else for (const job of jobs) await commitTogether(table, [job])
    }
  }

  async function commit(table: Table, jobs: readonly Job[]): Promise<(() => void)[]> {
    await pageTransactions.pageShown()
    const opened = connect()
    const database = await opened
    const transaction = startTransaction(
      database,
      jobs.some(job => job.options.strict),
    )
    const done = committed(unwrap(transaction))
    for (const each of [done, transaction.done]) each.catch(() => {})
    pageTransactions.begin(unwrap(transaction))
    try {
      await begun(transaction)
      let version = await catchUp(transaction, table, new Set(jobs.flatMap(job => job.stores)))
      const finish = jobs.map(job => runJob(job, table.records))
      const sources = jobs.flatMap(job => job.options.takeOpsFrom ?? [])
      for (const source of sources) await noteTakenOps(transaction, source)
      const giveUpRows = jobs.find(job => job.options.giveUpRows)?.options.giveUpRows
      const keys = {
        ...(await write(unwrap(transaction), table, sources.length > 0)),
        ...(giveUpRows && removeRows(unwrap(transaction), table, giveUpRows)),
      }
      if (Object.keys(keys).length) noteChanges(unwrap(transaction), table.id, ++version, keys)
      transaction.commit()
      pageTransactions.end(unwrap(transaction))
      await done
      table.version = connection === opened ? version : undefined
      if (giveUpRows) table.hasGivenUpRows = true
      table.records.committed()
      if (Object.keys(keys).length) otherTabs.tell(table.id)
      return finish
    } catch (error) {
      table.records.rollBack()
      abort(transaction)
      pageTransactions.end(unwrap(transaction))
      if (pageTransactions.wasLeft(unwrap(transaction))) return commit(table, jobs)
      throw meaningOf(unwrap(transaction).error ?? error)
    }
  }

  return {
    durable: true,
    run: (tableId, stores, work, options = {}) =>
      new Promise((resolve, reject) => {
        const table = getOrAdd(tables, tableId, () => emptyTable(tableId))
        table.waiting.push({ stores, work, options, resolve: resolve as Job['resolve'], reject })
        if (!table.busy) void commitAll(table)
      }),
    sharesRows: tableId => !tables.get(tableId)?.hasGivenUpRows,
    takeRowChanges: tableId => tables.get(tableId)?.records.takeRowChanges() ?? null,
    onOtherTabs: otherTabs.listen,
  }
}

function emptyTable(id: string): Table {
  const records = new TableRecords()
  return { id, records, version: undefined, hasGivenUpRows: false, waiting: [], busy: false }
}

/** The stores in which the database and this page have the same. */
function sharedStores({ hasGivenUpRows }: Table): readonly StoreName[] {
  return hasGivenUpRows ? STORES.filter(store => store !== 'rows' && store !== 'meta') : STORES
}

function startTransaction(database: GridDatabase, strict: boolean) {
  const durability = strict ? 'strict' : 'relaxed'
  return database.transaction([...STORES, 'changes' as const], 'readwrite', { durability })
}

/** The abort, unlike the error before it, tells the reason. */
function committed(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.addEventListener('complete', () => resolve())
    transaction.addEventListener('abort', () => reject(transaction.error))
  })
}

/** True when the work may do with what this page knows. */
function runFromMemory({ version, records }: Table, job: Job): boolean {
  const isKnown = version !== undefined && job.stores.every(store => records.isLoaded(store))
  if (!job.options.mayBeStale || !isKnown) return false
  runJob(job, records)()
  return true
}

function runJob(job: Job, records: TableRecords): () => void {
  try {
    const result = records.attempt(job.work)
    return () => job.resolve(result)
  } catch (error) {
    return () => job.reject(error)
  }
}

/** Brings the copy in memory to the state of the database, with all of the wanted stores; gives the version. */
async function catchUp(
  transaction: Transaction,
  table: Table,
  wanted: ReadonlySet<StoreName>,
): Promise<number> {
  const { id, records } = table
  const version = (await takeOverChanges(transaction, table)) ?? (await startAnew(transaction, table))
  const missing = [...wanted].filter(store => !records.isLoaded(store))
  await Promise.all(missing.map(async store => records.load(store, await readAll(transaction, id, store))))
  return version
}

/** Reads what other tabs wrote since the copy was made. Undefined when that can't be known any more. */
async function takeOverChanges(transaction: Transaction, table: Table) {
  const { id, records, version } = table
  if (version === undefined) return undefined
  const changes = transaction.objectStore('changes')
  const sinceThen = IDBKeyRange.bound([id, version], [id, []])
  const known = await changes.getAllKeys(sinceThen)
  if (!known.length && version === 0) return version
  if (known[0]?.[1] !== version) return undefined
  if (known.length === 1) return version

  const [, ...missed] = await changes.getAll(sinceThen)
  await keepRowsGivenUp(transaction, table)
  const reads: Promise<void>[] = []
  for (const store of sharedStores(table)) {
    const lists = missed.map(each => each.keys[store]).filter(list => list !== undefined)
    if (!records.isLoaded(store) || !lists.length) continue
    if (lists.includes(null)) records.forget(store)
    else for (const key of new Set(lists.flatMap(list => list!))) reads.push(readOne(store, key))
  }
  await Promise.all(reads)
  return missed.at(-1)!.version

  async function readOne(store: StoreName, key: string) {
    const stored = await transaction.objectStore(store).get(databaseKey(id, store, key) as string)
    records.refresh(store, key, stored?.tableId === id ? recordOf(store, stored) : undefined)
  }
}

/** When another tab had to take the rows out of the database, those in memory are all that this page has. */
async function keepRowsGivenUp(transaction: Transaction, table: Table): Promise<void> {
  const { id, records } = table
  const hasRows = records.isLoaded('rows') && records.isLoaded('meta')
  if (!hasRows || areRowsEvicted(records.get('meta', SINGLE))) return
  const stored = await transaction.objectStore('meta').get(id)
  if (areRowsEvicted(stored)) table.hasGivenUpRows = true
}

async function startAnew(transaction: Transaction, table: Table): Promise<number> {
  await keepRowsGivenUp(transaction, table)
  for (const store of sharedStores(table)) table.records.forget(store)
  return latestVersion(transaction, table.id)
}

async function latestVersion(transaction: Transaction, tableId: string): Promise<number> {
  const range = IDBKeyRange.bound([tableId], [tableId, []])
  const latest = await transaction.objectStore('changes').openKeyCursor(range, 'prev')
  return latest?.key[1] ?? 0
}

/** Lets everybody who has the other table in memory read its queue again. */
async function noteTakenOps(transaction: Transaction, tableId: string) {
  const version = (await latestVersion(transaction, tableId)) + 1
  await transaction.objectStore('changes').put({ tableId, version, keys: { ops: null } })
}

async function readAll(transaction: Transaction, tableId: string, store: StoreName) {
  const stored = await (store === 'ops'
    ? transaction
        .objectStore('ops')
        .index('byTableSeq')
        .getAll(IDBKeyRange.bound([tableId, Number.NEGATIVE_INFINITY], [tableId, Number.POSITIVE_INFINITY]))
    : transaction
        .objectStore(store)
        .getAll(
          KEY_MEMBER[store] === undefined
            ? tableId
            : IDBKeyRange.bound([tableId], [tableId, []], false, true),
        ))
  return new Map(stored.map(each => [keyOf(store, each), recordOf(store, each)]))
}

/** Writes what changed, and only that; gives the keys. */
async function write(
  transaction: IDBTransaction,
  table: Table,
  mayTakeOps: boolean,
): Promise<ChangeRecord['keys']> {
  let count = 0
  const keys: ChangeRecord['keys'] = {}
  const shared = sharedStores(table)
  for (const [store, records] of table.records.changed()) {
    const target = transaction.objectStore(store)
    const written: string[] = []
    for (const [key, { before, now }] of records) {
      if (now !== undefined && !shared.includes(store)) continue
      written.push(key)
      let request: IDBRequest
      if (now === undefined) request = target.delete(databaseKey(table.id, store, key))
      // An opId that is new to this table must be new to the database: adding fails when another table has it.
      else if (store === 'ops' && before === undefined && !mayTakeOps) request = target.add(now)
      else request = target.put(storedForm(table.id, store, key, now))
      if (++count % RECORDS_AT_ONCE === 0) await wrap(request)
    }
    if (written.length) keys[store] = written.length > MOST_KEYS_LISTED ? null : written
  }
  return keys
}

function removeRows(
  transaction: IDBTransaction,
  { id, records }: Table,
  metaLeft: NonNullable<CommitOptions['giveUpRows']>,
): ChangeRecord['keys'] {
  transaction.objectStore('rows').delete(IDBKeyRange.bound([id], [id, []], false, true))
  transaction.objectStore('meta').put(metaLeft(records.get('meta', SINGLE)))
  return { rows: null, meta: null }
}

function noteChanges(
  transaction: IDBTransaction,
  tableId: string,
  version: number,
  keys: ChangeRecord['keys'],
) {
  const changes = transaction.objectStore('changes')
  changes.put({ tableId, version, keys } satisfies ChangeRecord)
  // Removed in lots: a request costs as much for one of them.
  if (version % CHANGES_KEPT === 0) {
    changes.delete(IDBKeyRange.bound([tableId], [tableId, version - CHANGES_KEPT]))
  }
}

function abort(transaction: Transaction) {
  try {
    transaction.abort()
  } catch {
    // It ended by itself.
  }
}

function meaningOf(error: unknown): unknown {
  const name = (error as Error | null)?.name
  if (name === 'QuotaExceededError') return new GridQuotaExceededError(error)
  if (name === 'ConstraintError')
    return new Error('Queue operation belongs to another table', { cause: error })
  return error ?? new Error('The storage transaction was aborted')
}

/** Which member of a stored record is its key within the table; none where there is one record for each table. */
const KEY_MEMBER: Record<StoreName, string | undefined> = {
  commands: 'key',
  rows: 'rowId',
  ops: 'opId',
  meta: undefined,
  legacyView: undefined,
  views: 'viewId',
  preferences: undefined,
}
const STORES = Object.keys(KEY_MEMBER) as StoreName[]

function databaseKey(tableId: string, store: StoreName, key: string): string | [string, string] {
  if (store === 'ops') return key
  return KEY_MEMBER[store] === undefined ? tableId : [tableId, key]
}

function keyOf(store: StoreName, stored: Record<string, unknown>): string {
  const member = KEY_MEMBER[store]
  return member === undefined ? SINGLE : (stored[member] as string)
}

function storedForm(tableId: string, store: StoreName, key: string, record: unknown): unknown {
  if (store === 'commands') return { tableId, key, value: record }
  return store === 'rows' ? { tableId, ...(record as object) } : record
}

function recordOf(store: StoreName, stored: Record<string, unknown>): unknown {
  if (store === 'commands') return stored.value
  if (store !== 'rows') return stored
  const { tableId: _, ...row } = stored
  return row
}
