import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { STORAGE_OPEN_TIMEOUT_MS } from '../model/contract.ts'
import type { StoreName } from './tableRecords.ts'

/** Every record carries its table's id beside its own members. */
type Stored = Record<string, unknown>

export interface GridSchema extends DBSchema {
  commands: { key: [string, string]; value: Stored }
  rows: { key: [string, string]; value: Stored }
  ops: { key: string; value: Stored; indexes: { byTableSeq: [string, number] } }
  meta: { key: string; value: Stored }
  legacyView: { key: string; value: Stored }
  views: { key: [string, string]; value: Stored }
  preferences: { key: string; value: Stored }
  /** What each commit changed, so that other tabs read only that. Belongs to no table's own data. */
  changes: { key: [string, number]; value: ChangeRecord }
}

export interface ChangeRecord {
  tableId: string
  version: number
  /** The keys that were written or removed in each store; null stands for too many to list. */
  keys: Partial<Record<StoreName, string[] | null>>
}

export type GridDatabase = IDBPDatabase<GridSchema>

/** Raise it with every new store: an upgrade makes the stores that are missing and leaves the others alone. */
const DATABASE_VERSION = 2

export const databaseName = (cacheKey: string) => `orvik_grid_${cacheKey}`

/** Something keeps the database blocked, for all who wait for it. */
export class StorageTimeoutError extends Error {
  constructor(what: string) {
    super(`${what} took longer than ${STORAGE_OPEN_TIMEOUT_MS} ms`)
  }
}

/** Opens the account's database. `onLost` hears once the connection can't be used any more. */
export function openGridDatabase(cacheKey: string, onLost: () => void): Promise<GridDatabase> {
  const name = databaseName(cacheKey)
  if (typeof indexedDB === 'undefined') {
    return Promise.reject(
      new Error('The grid storage is unavailable in this context: there is no object store'),
    )
  }
  return new Promise((resolve, reject) => {
    let settled = false
    const settle = (finish: () => void) => {
      settled = true
      clearTimeout(timer)
      finish()
    }
    const timer = setTimeout(
      () => settle(() => reject(new StorageTimeoutError(`Opening ${name}`))),
      STORAGE_OPEN_TIMEOUT_MS,
    )
    openDB<GridSchema>(name, DATABASE_VERSION, {
      upgrade: createMissingStores,
      blocked: () => settle(() => reject(new Error(`Opening ${name} is blocked by another connection`))),
      blocking: (_current, _blocked, event) => {
        ;(event.target as IDBDatabase).close()
        onLost()
      },
      terminated: onLost,
    }).then(
      database => (settled ? database.close() : settle(() => resolve(database))),
      error => settle(() => reject(error ?? new Error(`Opening ${name} failed`))),
    )
  })
}

function createMissingStores(database: GridDatabase) {
  const missing = (store: StoreName | 'changes') => !database.objectStoreNames.contains(store)
  if (missing('commands')) database.createObjectStore('commands', { keyPath: ['tableId', 'key'] })
  if (missing('rows')) database.createObjectStore('rows', { keyPath: ['tableId', 'rowId'] })
  if (missing('ops')) {
    database.createObjectStore('ops', { keyPath: 'opId' }).createIndex('byTableSeq', ['tableId', 'seq'])
  }
  if (missing('meta')) database.createObjectStore('meta', { keyPath: 'tableId' })
  if (missing('legacyView')) database.createObjectStore('legacyView', { keyPath: 'tableId' })
  if (missing('views')) database.createObjectStore('views', { keyPath: ['tableId', 'viewId'] })
  if (missing('preferences')) database.createObjectStore('preferences', { keyPath: 'tableId' })
  if (missing('changes')) database.createObjectStore('changes', { keyPath: ['tableId', 'version'] })
}
