import { getOrAdd } from '../../../../common/getOrAdd.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { StoredViewConfig, ViewPreferences } from '../model/view.ts'

/** What is stored of a table: for each store the form of its records. */
interface StoredRecords {
  commands: unknown
  rows: GridRow
  ops: JournalEntry
  meta: GridTableMeta
  legacyView: LegacyViewConfig
  views: StoredViewConfig
  preferences: ViewPreferences
}

export type StoreName = keyof StoredRecords

/** The table's only view configuration, from the time before views were stored one by one. */
export type LegacyViewConfig = Omit<StoredViewConfig, 'viewId'> & { viewId?: string }

/** The key in the stores that hold one record for each table. */
export const SINGLE = ''

type Records = Map<string, unknown>

interface RecordChange {
  before: unknown
  now: unknown
}

/** One table's records in memory, by store and key within the table. Remembers what changed since the last commit. */
export class TableRecords {
  readonly #stores = new Map<StoreName, Records>()
  readonly #changes: { store: StoreName; key: string; before: unknown }[] = []
  /** Rows that changed since somebody asked; null when any of them may have. */
  #touchedRows: Set<string> | null = null

  get<Store extends StoreName>(store: Store, key: string): StoredRecords[Store] | undefined {
    return this.#in(store).get(key) as StoredRecords[Store] | undefined
  }

  all<Store extends StoreName>(store: Store): ReadonlyMap<string, StoredRecords[Store]> {
    return this.#in(store) as Map<string, StoredRecords[Store]>
  }

  /** The queue in its order. */
  ops(): JournalEntry[] {
    return [...this.all('ops').values()].sort((a, b) => a.seq - b.seq)
  }

  /** Without a record it removes what is there. */
  put<Store extends StoreName>(store: Store, key: string, record: StoredRecords[Store] | undefined) {
    const records = this.#in(store)
    const before = records.get(key)
    if (before === record) return
    this.#changes.push({ store, key, before })
    this.#set(store, key, record)
  }

  remove(store: StoreName, key: string) {
    this.put(store, key, undefined)
  }

  clear(store: StoreName) {
    for (const key of [...this.#in(store).keys()]) this.remove(store, key)
  }

  /** Runs the work; when it throws, nothing of it stays. */
  attempt<Result>(work: (records: TableRecords) => Result): Result {
    const start = this.#changes.length
    try {
      return work(this)
    } catch (error) {
      this.#undoBackTo(start)
      throw error
    }
  }

  /** The records that differ from the last commit, by store and key; a removed or missing form is undefined. */
  changed(): Map<StoreName, Map<string, RecordChange>> {
    const changed = new Map<StoreName, Map<string, RecordChange>>()
    for (const { store, key, before } of this.#changes) {
      const keys = getOrAdd(changed, store, () => new Map<string, RecordChange>())
      if (!keys.has(key)) keys.set(key, { before, now: this.#in(store).get(key) })
    }
    for (const [store, keys] of changed) {
      for (const [key, { before, now }] of keys) if (before === now) keys.delete(key)
      if (!keys.size) changed.delete(store)
    }
    return changed
  }

  committed() {
    this.#changes.length = 0
  }

  rollBack() {
    this.#undoBackTo(0)
  }

  isLoaded(store: StoreName): boolean {
    return this.#stores.has(store)
  }

  load(store: StoreName, records: Records) {
    this.#stores.set(store, records)
    if (store === 'rows') this.#touchedRows = null
  }

  /** Takes over what somebody else stored. */
  refresh(store: StoreName, key: string, record: unknown) {
    this.#set(store, key, record)
  }

  takeRowChanges(): ReadonlyMap<string, GridRow | undefined> | null {
    const touched = this.#touchedRows
    this.#touchedRows = new Set()
    return touched && new Map([...touched].map(rowId => [rowId, this.get('rows', rowId)]))
  }

  forget(store: StoreName) {
    this.#stores.delete(store)
  }

  #in(store: StoreName): Records {
    const records = this.#stores.get(store)
    if (!records) throw new Error(`The store ${store} isn't part of this transaction`)
    return records
  }

  #undoBackTo(start: number) {
    for (const { store, key, before } of this.#changes.splice(start).reverse()) {
      this.#set(store, key, before)
    }
  }

  #set(store: StoreName, key: string, record: unknown) {
    if (record === undefined) this.#in(store).delete(key)
    else this.#in(store).set(key, record)
    if (store === 'rows') this.#touchedRows?.add(key)
  }
}
