import { isRecord } from '../../../../common/isRecord.ts'
import { DISPATCH_PREFIX, type DispatchRecord, ledgerKey } from '../flush/dispatchLedger.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import {
  canonicalRecoveryJson,
  type RecoverySnapshot,
  validateRecoverySnapshot,
} from '../storage/recovery.ts'

/** Raise it when the host has to read the state in another way. */
const FORMAT_VERSION = 1
const CORE_VERSION = '1'

export interface RecoveryIdentity {
  scope: string
  localTableId: string
  serverTableId: string | null
  clientId: string
}

/** Everything that a host needs to bring a table's unsent writes to the server, and to hand the table back. */
export interface RecoveryState extends RecoveryIdentity {
  formatVersion: number
  coreVersion: string
  wal: readonly JournalEntry[]
  /** The requests that may have left, in their exact form. */
  dispatches: readonly DispatchRecord[]
  context: Omit<RecoverySnapshot, 'wal'>
}

/** Reads a table's whole durable state. Throws when it isn't consistent: then nobody may take it over. */
export async function buildRecoveryState(
  persistence: GridPersistence,
  identity: RecoveryIdentity,
): Promise<RecoveryState> {
  const { scope, localTableId, clientId } = identity
  if (!scope || !localTableId || !clientId) throw new Error('Invalid Grid recovery identity')
  const snapshot = await persistence.readRecovery!(localTableId)
  const { wal, commands, ...context } = snapshot
  const isDispatch = ({ key }: (typeof commands)[number]) => key.startsWith(DISPATCH_PREFIX)
  const dispatches = commands.filter(isDispatch).map(({ key, value }) => {
    const { lane, id } = (isRecord(value) ? value : {}) as Partial<DispatchRecord>
    if (!lane || !id || ledgerKey(lane, id) !== key) throw new Error('Invalid persisted Grid dispatch')
    return value as DispatchRecord
  })
  const state: RecoveryState = JSON.parse(
    canonicalRecoveryJson({
      ...identity,
      formatVersion: FORMAT_VERSION,
      coreVersion: CORE_VERSION,
      wal,
      dispatches,
      context: { ...context, commands: commands.filter(command => !isDispatch(command)) },
    }),
  )
  validateRecoverySnapshot(localTableId, { ...state.context, wal: state.wal })
  validateDispatchIdentity(state)
  return state
}

/** Throws unless every frozen request belongs to this table and names what it settles. */
function validateDispatchIdentity({ dispatches, localTableId, serverTableId }: RecoveryState) {
  const seen = new Set<string>()
  for (const record of dispatches) {
    const { lane, id, covers } = record
    const request =
      lane === 'data' ? record.unit.request : lane === 'view-config' ? record.request : undefined
    const sent: unknown = lane === 'view-management' ? record.command : request?.body
    const body = isRecord(sent) ? sent : {}
    const key = ledgerKey(lane, id)
    const isDistinct =
      Array.isArray(covers) &&
      covers.length > 0 &&
      covers.every(opId => typeof opId === 'string' && opId) &&
      new Set(covers).size === covers.length
    const coversItsOwn =
      lane === 'data'
        ? canonicalRecoveryJson(record.unit.covers) === canonicalRecoveryJson(covers)
        : covers.length === 1 && covers[0] === id
    const isThisTable =
      (body.tableId === undefined || body.tableId === localTableId || body.tableId === serverTableId) &&
      (lane !== 'view-management' || record.serverTableId === serverTableId)
    const isValid =
      body.opId === id &&
      body.clientId &&
      !seen.has(key) &&
      isDistinct &&
      coversItsOwn &&
      (lane !== 'view-config' || request?.kind === 'view/config') &&
      isThisTable
    if (!isValid) throw new Error('Invalid Grid dispatch identity')
    seen.add(key)
  }
}
