import { generateObjectId, t } from '../../core/index.ts'
import { GRID_IN_LANES, type GridInEvent } from '../gridCommands.ts'
import { type GridPayload, onGridCommand } from '../gridEvents.ts'

export type BridgeErrorCode =
  | 'INVALID_PAYLOAD'
  | 'ATTACHMENT_LIMIT_EXCEEDED'
  | 'FILE_TOO_LARGE'
  | 'PERMISSION_DENIED'
  | 'SESSION_INVALID'
  | 'OFFLINE'
  | 'CELL_MISMATCH'

/** What a host asked for can't be done. */
export class GridBridgeError extends Error {
  override readonly name = 'GridBridgeError'

  constructor(
    readonly code: BridgeErrorCode,
    message?: string,
  ) {
    super(message ?? t('common.operation.failed.label'))
  }
}

interface PanelSessionOptions {
  /** A table has at most one open panel of each kind. */
  kind: string
  tableId: string
  inEvent: GridInEvent
  additionalInEvents?: readonly GridInEvent[]
  /** The cell that the panel is about. Without a row's id it is about a new row. */
  anchor?: { rowId?: string | null; fieldId?: string }
  onResult(payload: GridPayload, name: GridInEvent): void
}

interface Registered extends PanelSessionOptions {
  inEvents: readonly GridInEvent[]
  state: 'active' | 'superseded' | 'closed'
}

const MOST_ENDED = 100
const sessions = new Map<string, Registered>()
const routed = new Set<GridInEvent>()

/** Ties the host's answers to the panel that it was asked to open. */
export function openPanelSession(options: PanelSessionOptions) {
  const { kind, tableId, inEvent, additionalInEvents = [] } = options
  const inEvents = [...new Set([inEvent, ...additionalInEvents])]
  for (const name of inEvents) {
    if (GRID_IN_LANES[name] !== 'session')
      throw new Error(`[grid] ${name} 未在 GRID_IN_LANES 声明为 session 通道`)
  }
  for (const other of sessions.values()) {
    if (other.state === 'active' && other.tableId === tableId && other.kind === kind)
      other.state = 'superseded'
  }
  const sessionId = generateObjectId()
  const session: Registered = { ...options, inEvents, state: 'active' }
  sessions.set(sessionId, session)
  forgetOldest()
  for (const name of inEvents) {
    if (!routed.has(name)) onGridCommand(name, payload => routeSessionResult(name, payload))
    routed.add(name)
  }
  return {
    sessionId,
    isActive: () => session.state === 'active',
    close() {
      if (session.state === 'active') session.state = 'closed'
    },
  }
}

function forgetOldest() {
  const ended = [...sessions].filter(([, { state }]) => state !== 'active')
  for (const [sessionId] of ended.slice(0, -MOST_ENDED)) sessions.delete(sessionId)
}

/** Gives a host's answer to the panel that it names, unless that panel is gone or about something else. */
export function routeSessionResult(name: GridInEvent, payload: GridPayload) {
  const refuse = (reason: string, ...details: unknown[]) =>
    console.warn(`[grid] ${name} ${reason}`, ...details, payload)
  const { sessionId, tableId, fieldId } = payload
  if (typeof sessionId !== 'string' || !sessionId) {
    return refuse(
      '被拒绝：载荷缺 sessionId。\n会话型回吐必须原样回带面板出向载荷里的 sessionId（对接文档「寻址与归属」）。',
    )
  }
  const session = sessions.get(sessionId)
  if (!session) {
    return refuse(
      `无人处理：sessionId=${sessionId} 不是我们铸造过的会话（未知会话）。\n排查方向：回带的字段拿错了 / 串了别的面板的句柄。`,
    )
  }
  if (session.state !== 'active') {
    return refuse(
      `已忽略：sessionId=${sessionId} 是过期会话（${session.state}）。\n该面板已被同表新面板顶替或已关闭 —— 这不是协议错误，是迟到的回吐。`,
    )
  }
  if (!session.inEvents.includes(name)) return refuse('已忽略：命令不属于此会话')
  const { kind, anchor = {} } = session
  const rowId = kind === 'row' && anchor.rowId === null && payload.rowId === '' ? null : payload.rowId
  if (tableId !== session.tableId && (kind === 'table' || tableId)) {
    return refuse('已忽略：tableId 与会话登记不符', session.tableId, tableId)
  }
  if ('rowId' in payload && anchor.rowId !== undefined && rowId !== anchor.rowId) {
    return refuse('已忽略：rowId 与会话登记不符', anchor.rowId, rowId)
  }
  if (fieldId && anchor.fieldId !== undefined && fieldId !== anchor.fieldId) {
    return refuse('已忽略：fieldId 与会话登记不符', anchor.fieldId, fieldId)
  }
  session.onResult('rowId' in payload ? { ...payload, rowId } : payload, name)
}
