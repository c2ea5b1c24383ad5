import { isRecord } from '../../../common/isRecord.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import {
  type ExternalOp,
  fromHostQueue,
  type GridRuntime,
  getGridCacheKey,
  lookupTableId,
  type NativeOutcome,
  rememberTableId,
  toHostQueueOps,
  type WireOp,
} from '../core/index.ts'
import type { GridTableHandle } from '../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from './gridCommands.ts'
import { emitGridEvent, type GridPayload } from './gridEvents.ts'
import { isNativeHostMode } from './hostMode.ts'
import { bindTableCommands } from './mountedTables.ts'

const PROTOCOL = 2
const REPORT_DELAY_MS = 200

type QueueChange = Parameters<NonNullable<GridRuntime['onQueueChange']>>[0]

interface QueueRecord {
  change: QueueChange
  revision: number
  lastTableId?: string
  timer?: ReturnType<typeof setTimeout>
}

const records = new Map<string, QueueRecord>()

const serverIdOf = (tableId: string, wireTableId: string | undefined) => wireTableId || lookupTableId(tableId)

/** The table as the host knows it. */
function address(tableId: string, wireTableId: string | undefined) {
  if (!isNativeHostMode()) return { tableId }
  return { tableId: serverIdOf(tableId, wireTableId) || tableId, localTableId: tableId }
}

/** The queue in the form that the host has asked for. Hosts of the first protocol read the writes as they are. */
function snapshot(ops: readonly WireOp[]) {
  if (getHostProps()?.gridQueueProtocol !== PROTOCOL) return { ops }
  return { protocolVersion: PROTOCOL, ...toHostQueueOps(ops) }
}

/** Tells the host what waits in a table's queue, once for everything that happens within a moment. */
export function emitQueueChanged(change: QueueChange): void {
  const account = getGridCacheKey()
  const key = `${account || 'anon'}:${change.tableId}`
  const record = records.get(key) ?? { change, revision: 0 }
  records.set(key, record)
  record.change = change
  clearTimeout(record.timer)
  record.timer = setTimeout(() => {
    if (getGridCacheKey() === account) report(record)
    else records.delete(key)
  }, REPORT_DELAY_MS)
}

function report(record: QueueRecord) {
  const { tableId: localId, wireTableId, clientId, pending, ops } = record.change
  const names = address(localId, wireTableId)
  const isRenamed = 'localTableId' in names && record.lastTableId && record.lastTableId !== names.tableId
  if ('localTableId' in names && names.tableId !== localId) rememberTableId(localId, names.tableId)
  const previousTableId = isRenamed ? { previousTableId: record.lastTableId } : {}
  record.lastTableId = names.tableId
  const revision = ++record.revision
  emitGridEvent(GRID_OUT_EVENTS.queueChanged, {
    ...names,
    ...previousTableId,
    clientId,
    pending,
    revision,
    ...snapshot(ops),
  })
}

/** The writes that the host's own queue holds for a table. */
export function readExternalQueue(
  localId: string,
  wireTableId: string | undefined,
): ExternalOp[] | undefined {
  const queues = getHostProps()?.gridQueue
  if (!Array.isArray(queues)) return undefined
  const serverId = serverIdOf(localId, wireTableId)
  const ofTable = queues.filter(
    queue =>
      isRecord(queue) &&
      Array.isArray(queue.ops) &&
      (queue.tableId === localId ||
        queue.localTableId === localId ||
        (serverId && queue.tableId === serverId)),
  )
  return ofTable.length ? fromHostQueue(ofTable) : undefined
}

/** Lets the host take a mounted table's writes over and say what became of them. */
export function bindQueueCommands(handle: GridTableHandle): () => void {
  return bindTableCommands(handle, {
    [GRID_IN_EVENTS.queue]: payload => void handOff(handle, payload),
    [GRID_IN_EVENTS.queueSettle]: payload => settle(handle, payload),
  })
}

async function handOff(handle: GridTableHandle, payload: GridPayload) {
  // Our own answer, on a bus where everybody hears it.
  if ('ops' in payload) return
  const { clientId, wireTableId } = handle
  const names = address(handle.tableId, wireTableId?.())
  const answer = (content: GridPayload) => emitGridEvent(GRID_OUT_EVENTS.queue, { ...names, ...content })
  const isWhole = getHostProps()?.gridQueueProtocol === PROTOCOL
  if (isWhole && (!clientId || !wireTableId))
    return answer({ protocolVersion: PROTOCOL, ops: [], blocked: 'identity' })
  const options = { ordered: payload.ordered === true, viewManagement: payload.viewManagement === true }
  try {
    const { ops, blocked } = await handle.handOffQueue(options)
    answer({
      ...(isWhole && { clientId, applyTableId: wireTableId?.() || null }),
      ...snapshot(ops),
      ...(blocked && { blocked: blocked === 'provisional' ? blocked : 'structural' }),
    })
  } catch (error) {
    console.warn('[grid] queue', error)
    answer({ ...snapshot([]), blocked: 'structural' })
  }
}

function settle(handle: GridTableHandle, payload: GridPayload) {
  const results = (Array.isArray(payload.results) ? payload.results : []).flatMap(readOutcome)
  if (!results.length) {
    return console.warn(`[grid] ${GRID_IN_EVENTS.queueSettle} 载荷缺 results，已忽略`, payload)
  }
  handle.settleExternal(results).catch(error => console.warn('[grid] queue', error))
}

function readOutcome(result: unknown): NativeOutcome | [] {
  if (!isRecord(result) || typeof result.opId !== 'string' || !result.opId) return []
  const { opId, outcome, data, code } = result
  if (outcome === 'blocked') {
    const reason = code === undefined ? 'DEPENDENCY_BLOCKED' : String(code)
    return { opId, outcome: 'failed', error: { code: reason, retryable: true } }
  }
  if (outcome === 'success') {
    return { opId, outcome, data: isRecord(data) && 'viewId' in data ? { view: data } : data }
  }
  return outcome === 'failed' ? { opId, outcome, ...(typeof code === 'number' && { code }) } : []
}
