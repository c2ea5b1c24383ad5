import { isRecord } from '../../../../common/isRecord.ts'
import type { Cells } from './row.ts'

/** What somebody changed in a table, as the realtime socket and the change pages tell it. */
export interface RealtimeOp {
  /** "ROW_CREATE", "ROW_UPDATE", "ROW_DELETE", "RESTORE", "VIEW_CHANGE", "TABLE_UPDATE", or the type of a field event. */
  type: string
  /** Empty when the event is about no row. */
  rowId: string
  /** The row's revision after the event. */
  rev: number
  /** Cells by field id, with the row's place under `SORT_KEY_CHANGE`; other members for events about no row. */
  changes?: Cells
  sortKey?: string
  actorId?: string
  /** The session that made the change; the own one for an echo. */
  clientId?: string
  ts?: number
  /** The write that caused it. */
  opId?: string
}

/** Stands for the row's sort key among an event's changes. */
export const SORT_KEY_CHANGE = '__sortKey'

const ROW_EVENTS = new Set(['ROW_CREATE', 'ROW_UPDATE', 'ROW_DELETE', 'RESTORE'])
const EVENTS_WITH_SORT_KEY = new Set(['ROW_CREATE', 'ROW_UPDATE', 'RESTORE'])

/** Reads one event as it came from the server; null when it isn't one that this build knows. */
export function normalizeOp(raw: unknown): RealtimeOp | null {
  const event = unwrapEnvelope(raw)
  if (!isRecord(event)) return null
  const type = typeof event.type === 'string' ? knownType(event.type) : null
  if (!type) return null

  const op: RealtimeOp = {
    type,
    rowId: typeof event.rowId === 'string' ? event.rowId : '',
    rev: typeof event.rev === 'number' ? event.rev : 0,
  }
  if (isRecord(event.changes)) op.changes = event.changes
  if (typeof event.sortKey === 'string' && EVENTS_WITH_SORT_KEY.has(type)) {
    op.sortKey = event.sortKey
    op.changes = { [SORT_KEY_CHANGE]: event.sortKey, ...op.changes }
  }
  if (typeof event.actorId === 'string') op.actorId = event.actorId
  if (typeof event.clientId === 'string') op.clientId = event.clientId
  if (typeof event.ts === 'number') op.ts = event.ts
  const opId = typeof event.opId === 'string' ? stripOpIdSuffix(event.opId) : ''
  if (opId) op.opId = opId
  return op
}

/** A write that changes several rows causes an event for each; the server numbers them behind the write's id. */
export function stripOpIdSuffix(opId: string): string {
  return opId.replace(/#\d+$/, '')
}

/** An event's own content, which may stand inside `payload`. */
export function unwrapEnvelope(raw: unknown): unknown {
  const payload = (raw as { payload?: unknown } | null)?.payload
  return typeof payload === 'object' && payload !== null ? payload : raw
}

function knownType(type: string): string | null {
  const upper = type.toUpperCase().replaceAll('.', '_')
  if (ROW_EVENTS.has(upper) || upper === 'TABLE_UPDATE' || upper === 'VIEW_CHANGE') return upper
  if (upper === 'ROW_RESTORE') return 'RESTORE'
  return /^(field|view)[._]/i.test(type) ? type : null
}
