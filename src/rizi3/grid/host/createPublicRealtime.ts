import { io, type Socket } from 'socket.io-client'
import { createEmitter } from '../../../common/createEmitter.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import {
  createSocketRealtime,
  GRID_SOCKET_EVENTS,
  type RealtimeConnection,
  type RealtimeHandlers,
  type RealtimeTarget,
  unwrapEnvelope,
} from '../core/index.ts'
import { gridSocketUrl } from './gridSocketUrl.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** The public memo is visible again. */
    'editor.public.grid.visible': { memoId?: string }
  }
}

const MOST_RETRIES = 15
const LONGEST_WAIT_MS = 30_000

/** Told of each table that guests may not see any more. */
export const publicRevocations = createEmitter<string>()

/** Follows a table of a public memo for a guest: without a login, and without telling anybody who looks. */
export function createPublicGridRealtime(
  target: RealtimeTarget,
  handlers: RealtimeHandlers,
): RealtimeConnection | null {
  const url = gridSocketUrl()
  const { publicReadOnly, documentId: memoId = '' } = getHostProps() ?? {}
  if (!publicReadOnly || !url) return null
  const { tableId } = target
  let isActive = true
  let tearDown = () => {}

  const concernsUs = (raw: unknown) => {
    const payload = unwrapEnvelope(raw)
    return !isRecord(payload) || payload.tableId === undefined || payload.tableId === tableId
  }
  const tell = (type: 'permission:changed' | 'memo:access_revoked') =>
    hostBus.emit('editor.public.memo.event', { type, memoId })

  function close() {
    if (!isActive) return
    isActive = false
    tearDown()
  }
  function revoke() {
    if (!isActive) return
    close()
    handlers.onRevoked?.({})
    publicRevocations.emit(tableId)
    if (tableId === memoId) tell('memo:access_revoked')
  }

  const connect = createSocketRealtime({
    url,
    anonymous: true,
    connect({ url: address, path, auth }) {
      const socket = io(address, {
        path,
        auth: callback => callback(auth()),
        transports: ['websocket'],
        autoConnect: false,
        reconnectionDelay: 1000,
        reconnectionDelayMax: 10_000,
        reconnectionAttempts: MOST_RETRIES,
        forceNew: true,
      })
      tearDown = keepConnected(socket, {
        isActive: () => isActive,
        onVisible(seen) {
          if (seen !== memoId) return false
          tell('permission:changed')
          // Whatever happened while nobody looked is read now.
          handlers.onConnect?.()
          return true
        },
        onError(message) {
          if (message === 'grid subscribe forbidden') revoke()
          else if (message === 'grid anonymous handshake must carry tableId only') {
            close()
            console.warn('[PublicGrid] Anonymous handshake rejected')
          }
        },
      })
      socket.on(GRID_SOCKET_EVENTS.authChanged, raw => {
        if (isActive && concernsUs(raw)) tell('permission:changed')
      })
      return socket
    },
  })
  const connection = connect(target, {
    onOp: raw => isActive && handlers.onOp(raw),
    onConnect: () => isActive && handlers.onConnect?.(),
    onReconnect() {
      if (!isActive) return
      tell('permission:changed')
      handlers.onReconnect?.()
    },
    onRevoked: raw => concernsUs(raw) && revoke(),
  })
  return connection && { close }
}

interface Connection {
  isActive(): boolean
  /** Told when the host shows a memo again. Answers whether it is this one. */
  onVisible(memoId: unknown): boolean
  onError(message: string): void
}

/** Connects and reconnects, also where the socket's client gives up, until the returned function is called. */
function keepConnected(socket: Socket, { isActive, onVisible, onError }: Connection): () => void {
  let retries = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function stopWaiting() {
    clearTimeout(timer)
    timer = undefined
  }
  function connectNow() {
    stopWaiting()
    if (isActive()) socket.connect()
  }
  function retry() {
    if (!isActive() || timer !== undefined || retries >= MOST_RETRIES) return
    timer = setTimeout(connectNow, Math.min(1000 * 2 ** retries++, LONGEST_WAIT_MS))
  }
  socket.on('connect', () => {
    retries = 0
    stopWaiting()
  })
  socket.on('disconnect', reason => {
    if (reason === 'io server disconnect') retry()
  })
  socket.on('connect_error', ({ message }) => {
    if (!isActive()) return
    onError(message)
    // After a refused handshake the client doesn't try again by itself.
    if (!socket.active) retry()
  })
  // `active` stays true after the client's last attempt.
  let hasGivenUp = false
  socket.io.on('reconnect_failed', () => {
    hasGivenUp = true
    retry()
  })
  const endVisible = hostBus.on('editor.public.grid.visible', payload => {
    if (!isActive() || !onVisible(payload?.memoId)) return
    if (socket.connected || (socket.active && !hasGivenUp && timer === undefined)) return
    retries = 0
    hasGivenUp = false
    connectNow()
  })
  queueMicrotask(connectNow)
  return () => {
    endVisible()
    stopWaiting()
    socket.io.reconnection(false)
    socket.off()
    socket.disconnect()
  }
}
