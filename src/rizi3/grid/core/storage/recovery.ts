import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRow } from '../model/row.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { StoredViewConfig, ViewPreferences } from '../model/view.ts'
import type { LegacyViewConfig } from './tableRecords.ts'

/** Everything durable of one table, as it is handed over when its unsent writes change owner. */
export interface RecoverySnapshot {
  rows: readonly GridRow[]
  /** The queue, in its order. */
  wal: readonly JournalEntry[]
  meta?: GridTableMeta
  commands: readonly { tableId: string; key: string; value: unknown }[]
  legacyView?: LegacyViewConfig
  views: readonly StoredViewConfig[]
  preferences?: ViewPreferences
}

/** The one JSON text of a plain value, whatever the order of its keys. Throws when the value isn't plain JSON. */
export function canonicalRecoveryJson(value: unknown): string {
  return JSON.stringify(canonical(value, []))
}

function canonical(value: unknown, above: readonly object[]): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value === 'number' && Number.isFinite(value)) return value
  if (typeof value !== 'object' || above.includes(value)) throw notJson()
  const path = [...above, value]
  if (Array.isArray(value)) return Array.from(value, each => canonical(each, path))
  const prototype = Object.getPrototypeOf(value)
  // A record of another window has another Object.prototype.
  if (prototype !== null && Object.getPrototypeOf(prototype) !== null) throw notJson()
  const members = Object.entries(value).filter(([, member]) => member !== undefined)
  members.sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(members.map(([key, member]) => [key, canonical(member, path)]))
}

function notJson(): Error {
  return new Error('Invalid recovery JSON')
}

/** Throws unless the reducer of a queue transaction gave the table's whole queue, each entry and place once. */
export function validateQueueTransaction(tableId: string, result: unknown) {
  const ops = (result as { ops?: unknown; then?: unknown } | null)?.ops
  if (!Array.isArray(ops) || typeof (result as { then?: unknown }).then === 'function') {
    throw new Error('Queue transaction reducer must return a synchronous result')
  }
  const opIds = new Set<string>()
  const places = new Set<number>()
  for (const { tableId: owner, opId, seq } of ops as JournalEntry[]) {
    const isValid = owner === tableId && opId && !opIds.has(opId) && isPlace(seq) && !places.has(seq)
    if (!isValid) throw new Error('Invalid queue transaction identity')
    opIds.add(opId)
    places.add(seq)
  }
}

export function isPlace(seq: unknown): boolean {
  return Number.isSafeInteger(seq) && (seq as number) >= 1
}

/** Throws unless the snapshot is a consistent whole of this one table. */
export function validateRecoverySnapshot(tableId: string, snapshot: RecoverySnapshot) {
  validateQueueTransaction(tableId, { ops: snapshot.wal })
  const { rows, commands, views, meta, preferences, legacyView } = snapshot
  const owned = [...commands, ...views, meta, preferences, legacyView].filter(record => record)
  const isConsistent =
    areUnique(rows.map(row => row.rowId)) &&
    areUnique(commands.map(command => command.key)) &&
    areUnique(views.map(view => view.viewId ?? '')) &&
    !legacyView?.viewId &&
    owned.every(record => record!.tableId === tableId)
  if (!isConsistent) throw new Error('Invalid Grid recovery table or record identity')
  if (!snapshot.wal.every(isWholeEntry)) throw new Error('Invalid Grid recovery WAL')
}

const STATUSES: readonly string[] = [
  'pending',
  'inflight',
  'handedOff',
  'blocked',
] satisfies JournalEntry['status'][]

function isWholeEntry({ status, request, opId, clientId }: JournalEntry): boolean {
  const body = request?.body
  return (
    STATUSES.includes(status) &&
    typeof request?.kind === 'string' &&
    body?.opId === opId &&
    body.clientId === clientId
  )
}

function areUnique(keys: readonly string[]): boolean {
  return new Set(keys).size === keys.length
}
