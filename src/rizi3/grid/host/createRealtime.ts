import { io } from 'socket.io-client'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { tokenRefresh } from '../../shell/services/tokenRefresh.ts'
import { currentAccessToken } from '../../shell/services/tokens.ts'
import { personColor } from '../../ui/controls/personColor.ts'
import {
  createSocketRealtime,
  GRID_SOCKET_EVENTS,
  gridTrace,
  type RealtimeConnection,
  type RealtimeHandlers,
  type RealtimeSocket,
  type RealtimeTarget,
  unwrapEnvelope,
} from '../core/index.ts'
import { GRID_OUT_EVENTS } from './gridCommands.ts'
import { emitGridEvent } from './gridEvents.ts'
import { gridSocketUrl } from './gridSocketUrl.ts'
import { isNativeHostMode } from './hostMode.ts'
import { setTableEditPermission } from './tableEditPermission.ts'

type ConnectOptions = Parameters<Parameters<typeof createSocketRealtime>[0]['connect']>[0]

/** Follows a table for a signed-in user. Gives null without an address or a login. */
export function createRealtime(
  target: RealtimeTarget,
  handlers: RealtimeHandlers,
): RealtimeConnection | null {
  const url = gridSocketUrl()
  if (!url) return null
  const { tableId } = target
  let isRevoked = false
  const connect = createSocketRealtime({
    url,
    credentials() {
      const { userId, orgId } = getHostProps() ?? {}
      return { token: currentAccessToken(), userId, orgId }
    },
    cursorColor: () => personColor(getHostProps()?.userId ?? ''),
    connect: options => openSocket(options, () => isRevoked),
  })
  return connect(target, {
    ...handlers,
    onReconnect() {
      if (!isRevoked) handlers.onReconnect?.()
    },
    onAuthChanged(change) {
      if (isRevoked) return
      setTableEditPermission(tableId, change.canEdit)
      handlers.onAuthChanged?.(change)
      tellPermission(tableId, change)
    },
    onRevoked(raw) {
      if (isRevoked) return
      isRevoked = true
      setTableEditPermission(tableId, undefined)
      handlers.onRevoked?.(raw)
      const payload = unwrapEnvelope(raw)
      if (isNativeHostMode() && typeof payload === 'object' && payload !== null) {
        emitGridEvent(GRID_OUT_EVENTS.stateless, { ...payload, type: GRID_SOCKET_EVENTS.revoked })
      }
    },
  })
}

function tellPermission(tableId: string, change: { canEdit: boolean }) {
  if (isNativeHostMode()) {
    emitGridEvent(GRID_OUT_EVENTS.stateless, { ...change, type: GRID_SOCKET_EVENTS.authChanged })
  } else if (tableId === getHostProps()?.documentId) {
    const docId = tableId
    emitGridEvent(GRID_OUT_EVENTS.stateless, { type: 'permission:changed', docId, readOnly: !change.canEdit })
  }
}

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 10_000

function openSocket({ url, path, auth }: ConnectOptions, isRevoked: () => boolean): RealtimeSocket {
  const socket = io(url, {
    path,
    auth: callback => callback(auth()),
    transports: ['websocket'],
    reconnectionDelay: FIRST_PAUSE_MS,
    reconnectionDelayMax: LONGEST_PAUSE_MS,
    // Sockets to the same server would share a connection, and with it the first table's handshake.
    forceNew: true,
  })
  let isTokenRenewed = false
  let isClosed = false
  /** Grows each time that the server ends a connection: it may go on doing so. */
  let pause = FIRST_PAUSE_MS

  /** After a refusal the client doesn't try again by itself. */
  async function renewToken(reason: string) {
    if (isTokenRenewed) return gridTrace('socket 被拒且已换过 token，不再重试', { reason })
    isTokenRenewed = true
    const token = await tokenRefresh({ joinInFlight: true })
    if (isRevoked() || isClosed) return
    if (!token) return gridTrace('socket 被拒且拿不到新 token', { reason })
    gridTrace('换新 token 重连 socket')
    socket.connect()
  }

  socket.on('connect', () => {
    isTokenRenewed = false
    gridTrace('socket:status', { status: 'CONNECTED' })
  })
  socket.on('disconnect', reason => {
    gridTrace('socket:status', { status: 'DISCONNECTED', reason })
    // The client reconnects by itself after everything but this.
    if (reason !== 'io server disconnect' || isRevoked()) return
    setTimeout(() => isClosed || socket.connect(), pause)
    pause = Math.min(2 * pause, LONGEST_PAUSE_MS)
  })
  socket.on('connect_error', error => {
    gridTrace('socket:status', { status: 'ERROR', message: error.message })
    if (!socket.active) void renewToken(error.message)
  })
  return {
    on: (event, handler) => socket.on(event, handler),
    emit: (event, payload) => socket.emit(event, payload),
    close() {
      isClosed = true
      socket.close()
    },
  }
}
