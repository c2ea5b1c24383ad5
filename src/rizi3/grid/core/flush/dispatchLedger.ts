import type { ApiEnvelope } from '../model/answer.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { GridPersistence, TableContents } from '../storage/persistence.ts'
import { canonicalRecoveryJson } from '../storage/recovery.ts'
import type { DispatchUnit } from './compactForFlush.ts'

/** A command that manages the table's views, as it is sent. */
export interface ViewCommand {
  kind: 'create' | 'rename' | 'duplicate' | 'delete' | 'reorder'
  viewId?: string
  viewIds?: readonly string[]
  name?: string
  opId: string
  clientId: string
  createdAt: number
}

/** A request in the exact form in which it leaves, and what became of it. */
export type DispatchRecord = DispatchContent & {
  /** The request's opId. */
  id: string
  /** The journal entries that it settles. */
  covers: readonly string[]
  /** The table's sync cursor when the request was frozen. */
  sinceCursor?: string
  /** The successful answer. */
  response?: ServerAnswer
  /** The last attempt certainly didn't leave. */
  notSent?: boolean
}

type DispatchContent =
  /** `fieldsBefore` are the table's columns when a new one was first sent for. */
  | { lane: 'data'; unit: DispatchUnit; fieldsBefore?: readonly string[] }
  | { lane: 'view-config'; request: RequestOf<'view/config'> }
  | { lane: 'view-management'; command: ViewCommand; serverTableId: string }

type DispatchLane = DispatchRecord['lane']
export type DispatchOf<Lane extends DispatchLane> = Extract<DispatchRecord, { lane: Lane }>

/** An answer as far as settling needs it. */
export type ServerAnswer = Pick<ApiEnvelope, 'code' | 'data' | 'msg'>

interface LedgerOptions {
  /** Whether this page still may send for the table. */
  authorized?(): boolean
  /** Finds out what became of a request instead of sending it again. */
  strict?: boolean
  resolve?(record: DispatchRecord): Promise<ServerAnswer | 'retry' | undefined>
  readCursor?(): Promise<string | null>
  /** Whether a successful answer says enough to settle from it. */
  accepts?(record: DispatchRecord, answer: ServerAnswer): boolean
}

/** Raised where a request certainly didn't reach the server. */
export class NotSentError extends Error {}

/** Begins the keys of the frozen requests in a table's command log; the host looks for it, too. */
export const DISPATCH_PREFIX = 'dispatch:'
export const ledgerKey = (lane: DispatchLane, id: string) => `${DISPATCH_PREFIX}${lane}:${id}`

/** Whether one of these entries may have left in another request: then only that one may be sent for it. */
export function isFrozenElsewhere(
  commands: ReadonlyMap<string, unknown>,
  opId: string,
  covers: ReadonlySet<string>,
): boolean {
  return [...commands].some(([key, value]) => {
    if (!key.startsWith(ledgerKey('data', '')) || key === ledgerKey('data', opId)) return false
    return (value as DispatchRecord).covers.some(each => covers.has(each))
  })
}

/**
 * The requests of rows and columns that may have left, for a table that is known by another key from now on. Wherever their
 * entries move, they have to come along.
 */
export async function frozenRequests({ commandLog }: GridPersistence, tableId: string, newTableId = tableId) {
  const records = await commandLog.list(tableId, ledgerKey('data', ''))
  return records.map(({ key, value }) => {
    const record = value as DispatchOf<'data'>
    const { request } = record.unit
    if (!('tableId' in request.body)) return { key, value }
    const renamed = { ...request, body: { ...request.body, tableId: newTableId } }
    return { key, value: { ...record, unit: { ...record.unit, request: renamed } } }
  })
}

export type DispatchLedger = ReturnType<typeof createDispatchLedger>

/**
 * Makes every request leave in one form only, also across reloads and tabs: it is frozen before it leaves, and its answer
 * is kept until what it covers is settled. The server takes a repeated opId for the same request.
 */
export function createDispatchLedger(
  persistence: GridPersistence,
  tableId: string,
  options: LedgerOptions = {},
) {
  const { commandLog } = persistence
  const { authorized = () => true, strict = false, accepts = () => true } = options

  function assertAuthorized() {
    if (!authorized()) throw new Error('Grid executor inactive')
  }

  async function get<Lane extends DispatchLane>(
    lane: Lane,
    id: string,
  ): Promise<DispatchOf<Lane> | undefined> {
    return (await commandLog.get(tableId, ledgerKey(lane, id))) as DispatchOf<Lane> | undefined
  }

  async function patch(record: DispatchRecord, changes: Partial<DispatchRecord>) {
    await commandLog.update(tableId, ledgerKey(record.lane, record.id), stored =>
      canonical({ ...((stored as DispatchRecord | undefined) ?? record), ...changes }),
    )
  }

  async function freeze<Record extends DispatchRecord>(record: Record): Promise<Record> {
    const sinceCursor = (await options.readCursor?.()) ?? undefined
    const frozen = canonical({ ...record, sinceCursor })
    await commandLog.update(tableId, ledgerKey(record.lane, record.id), stored => {
      if (stored !== undefined) throw new Error('Grid dispatch already acquired')
      return frozen
    })
    return frozen
  }

  return {
    strict,
    canResolve: options.resolve !== undefined,
    get,

    /** The records and the table's queue, both as of the same moment; another tab may have changed them since. */
    read: (): Promise<{ records: DispatchRecord[]; ops: readonly JournalEntry[] }> =>
      persistence.tableTransaction(
        tableId,
        ({ commands, ops }) => {
          const records = [...commands].flatMap(
            ([key, value]) => (key.startsWith(DISPATCH_PREFIX) && value) || [],
          )
          return { result: { records: records as DispatchRecord[], ops } }
        },
        { mayBeStale: true },
      ),

    /** The record as a command to store together with other changes, before `send` is called with it. */
    frozen(record: DispatchOf<'data'>, { meta }: Pick<TableContents, 'meta'>) {
      const isNewField = record.unit.request.kind === 'field/create'
      const value = canonical({
        ...record,
        sinceCursor: meta?.watermark ?? undefined,
        ...(isNewField && { fieldsBefore: meta?.fields.map(field => field.fieldId) ?? [] }),
        ...(strict && { notSent: true }),
      })
      return { key: ledgerKey(record.lane, record.id), value }
    },

    /** Gives the answer to the record's request; `transmit` sends the frozen form when there is no answer yet. */
    async send<Lane extends DispatchLane>(
      record: DispatchOf<Lane>,
      transmit: (frozen: DispatchOf<Lane>) => Promise<ServerAnswer>,
    ): Promise<ServerAnswer> {
      assertAuthorized()
      const stored = await get<Lane>(record.lane as Lane, record.id)
      if (stored && contentOf(stored) !== contentOf(record)) throw new Error('Frozen Grid dispatch changed')
      const frozen = stored ?? (await freeze(record))
      assertAuthorized()
      if (stored?.response && accepts(stored, stored.response)) return stored.response

      const mayHaveLeft = strict && stored !== undefined && !stored.notSent
      const decision = mayHaveLeft ? await options.resolve?.(frozen) : 'retry'
      if (!authorized() || !decision) throw new Error('Grid dispatch outcome unknown')
      if (strict && stored?.notSent) await patch(frozen, { notSent: false })

      let answer: ServerAnswer
      try {
        answer = decision === 'retry' ? await transmit(frozen) : decision
      } catch (error) {
        if (strict && error instanceof NotSentError) await patch(frozen, { notSent: true })
        throw error
      }
      assertAuthorized()
      if (answer.code !== 0) return answer
      await patch(frozen, { response: answer, ...(strict && { notSent: false }) })
      if (!accepts(frozen, answer)) throw new Error('Grid dispatch receipt is incomplete')
      return answer
    },

    /** Forgets a request whose entries are settled. */
    async finish({ lane, id }: Pick<DispatchRecord, 'lane' | 'id'>): Promise<void> {
      if (authorized()) await commandLog.remove(tableId, ledgerKey(lane, id))
    },
  }
}

function canonical<Record>(record: Record): Record {
  return JSON.parse(canonicalRecoveryJson(record)) as Record
}

/** Only data requests are built anew for every attempt. */
function contentOf(record: DispatchRecord): string {
  return record.lane === 'data' ? canonicalRecoveryJson(record.unit) : ''
}

/** Whether the answer names everything that settling needs. One without any details comes from a repeated request. */
export function isReceiptComplete(record: DispatchRecord, { data }: ServerAnswer): boolean {
  if (record.lane === 'view-config') return true
  const details = (data ?? {}) as Record<string, unknown>
  if (record.lane === 'view-management') {
    const { kind } = record.command
    if (kind !== 'create' && kind !== 'duplicate') return true
    const isGrid = details.type === 'GRID' && details.tableId === record.serverTableId
    return isText(details.viewId) && typeof details.name === 'string' && isGrid
  }
  const { kind, body } = record.unit.request
  if (kind === 'row/create') {
    return !isText(details.rowId) || (Number.isSafeInteger(details.rev) && isText(details.sortKey))
  }
  if (kind === 'row/update-cells') {
    const receipts = Array.isArray(data) ? (data as { rowId?: unknown; rev?: number }[]) : []
    const isAnswered = (rowId: string) => receipts.some(each => each.rowId === rowId && (each.rev ?? 0) > 0)
    return !receipts.length || body.changes.every(change => isAnswered(change.rowId))
  }
  if (kind === 'field/create' && data) {
    const isNamed = typeof details.name === 'string' && isText(details.uidt)
    return isText(details.fieldId) && isNamed && details.tableId === body.tableId
  }
  return true
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== ''
}
