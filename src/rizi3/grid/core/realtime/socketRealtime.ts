/*
 * Connects one table to the grid's socket and translates between raw events and typed handlers.
 * The returned function checks the login, opens the socket, then registers listeners for the
 * handlers that were given. Incoming payloads are unwrapped and checked before they reach a
 * handler, except for operations and revocations, which are passed on raw. Outgoing cursors run
 * through one cursor sender, which follows the socket's connects and disconnects.
 */
import { GRID_SOCKET_EVENTS, GRID_SOCKET_PATH } from '../model/contract.ts'
import { unwrapEnvelope } from '../model/realtimeOp.ts'
import { createCursorSender, type LocalCursor } from './cursorSender.ts'
import type { PresenceCursor, PresenceEvent } from './presence.ts'

export interface RealtimeSocket {
  on(event: string, handler: (payload: unknown) => void): unknown
  emit?(event: string, payload: unknown): unknown
  close(): unknown
}

export interface SocketRealtimeConfig {
  url: string
  path?: string
  /** For readers without an account: they hear of changes and of nobody. */
  anonymous?: boolean
  credentials?(): { token?: string; userId?: string; orgId?: string }
  /** Opens the socket. `auth` gives the handshake anew for every attempt. */
  connect(options: { url: string; path: string; auth: () => Record<string, string> }): RealtimeSocket
  cursorColor?(): string | undefined
}

export interface RealtimeTarget {
  tableId: string
  clientId: string
}

export interface RealtimeHandlers {
  onOp(raw: unknown): void
  onPresence?(event: PresenceEvent): void
  /** Others learn only of a focused cell, not that somebody looks. */
  presenceOnSelection?: boolean
  onAuthChanged?(payload: { canEdit: boolean }): void
  onRevoked?(raw: unknown): void
  /** The table is joined: from now on no change is missed. */
  onConnect?(): void
  onReconnect?(): void
}

export interface RealtimeConnection {
  sendCursor?(cursor: LocalCursor): void
  close(): void
}

/** Joins tables on the grid's socket. Gives null where a member's login is missing. */
export function createSocketRealtime(config: SocketRealtimeConfig) {
  const { url, path = GRID_SOCKET_PATH, anonymous = false } = config

  return (target: RealtimeTarget, handlers: RealtimeHandlers): RealtimeConnection | null => {
    // Reads the credentials at each call and turns missing parts into empty strings, so that one
    // test for '' covers both cases.
    const login = () => {
      const { token = '', userId = '', orgId = '' } = config.credentials?.() ?? {}
      return { token, userId, orgId }
    }
    if (!anonymous && Object.values(login()).includes('')) return null
    // Runs for each attempt, so a token renewed since the last one is used. Guests send neither a
    // login nor their `clientId`.
    const auth = (): Record<string, string> =>
      anonymous ? { anonymous: '1', tableId: target.tableId } : { ...login(), ...target }
    const socket = config.connect({ url, path, auth })

    const { onOp, onPresence, onAuthChanged, onRevoked, onConnect, onReconnect } = handlers
    socket.on(GRID_SOCKET_EVENTS.op, onOp)
    if (onAuthChanged) {
      socket.on(GRID_SOCKET_EVENTS.authChanged, raw => {
        const payload = unwrapEnvelope(raw) as { canEdit?: unknown } | null
        // Only a real boolean counts: `{ canEdit: 'no' }` is ignored and the rights stay as they
        // were.
        if (typeof payload?.canEdit === 'boolean') onAuthChanged({ ...payload, canEdit: payload.canEdit })
      })
    }
    if (onRevoked) socket.on(GRID_SOCKET_EVENTS.revoked, onRevoked)

    // Bound because `emit` is called apart from its socket below. It is undefined for guests and
    // for sockets that can't emit, and then there is no cursor sender either.
    const emit = anonymous ? undefined : socket.emit?.bind(socket)
    const onlyFocused = onPresence !== undefined && handlers.presenceOnSelection === true
    const cursors = emit && createCursorSender(cursor => emit(GRID_SOCKET_EVENTS.cursor, cursor), onlyFocused)
    let connects = 0
    socket.on('connect', () => {
      onConnect?.()
      // The first connect calls `onConnect` alone; from the second on, `onReconnect` follows it.
      if (++connects > 1) onReconnect?.()
      if (onPresence) cursors?.connected(config.cursorColor?.())
    })
    socket.on('disconnect', () => cursors?.disconnected())
    if (!anonymous && onPresence) listenToPresence(socket, onPresence)

    // `sendCursor` is left out entirely when there is no sender, so callers can tell by its
    // absence that cursors aren't sent.
    return {
      ...(cursors && { sendCursor: cursors.send }),
      // The cursor sender closes first, because it may still have to tell others that the focused
      // cell is left, and that needs an open socket.
      close() {
        cursors?.close()
        socket.close()
      },
    }
  }
}

function listenToPresence(socket: RealtimeSocket, tell: (event: PresenceEvent) => void) {
  socket.on(GRID_SOCKET_EVENTS.presenceSnapshot, raw => {
    const cursors = unwrapEnvelope(raw)
    // Anything but a list becomes an empty snapshot.
    tell({ kind: 'snapshot', cursors: Array.isArray(cursors) ? cursors : [] })
  })
  for (const [event, kind] of [
    [GRID_SOCKET_EVENTS.presenceJoin, 'join'],
    [GRID_SOCKET_EVENTS.presenceLeave, 'leave'],
  ] as const) {
    socket.on(event, raw => {
      const userId = userIdIn(unwrapEnvelope(raw))
      if (userId) tell({ kind, userId })
    })
  }
  socket.on(GRID_SOCKET_EVENTS.presenceCursor, raw => {
    const cursor = unwrapEnvelope(raw)
    if (userIdIn(cursor)) tell({ kind: 'cursor', cursor: cursor as PresenceCursor })
  })
}

/**
 * Accepts a bare string or an object with `userId`. An empty or non-string id gives undefined, and
 * the callers then drop the event.
 */
function userIdIn(payload: unknown): string | undefined {
  const userId = typeof payload === 'string' ? payload : (payload as { userId?: unknown } | null)?.userId
  return typeof userId === 'string' && userId ? userId : undefined
}
