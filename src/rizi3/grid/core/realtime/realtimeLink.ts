import { unwrapEnvelope } from '../model/realtimeOp.ts'
import type { Inbox } from './inbox.ts'
import { dispatchPresence, resetPresence } from './presence.ts'
import type { RealtimeConnection, RealtimeHandlers, RealtimeTarget } from './socketRealtime.ts'

export type ConnectRealtime = (
  target: RealtimeTarget,
  handlers: RealtimeHandlers,
) => RealtimeConnection | null

interface RealtimeLinkOptions {
  session: { tableId: string; clientId: string; inbox: Inbox; reconcile(): Promise<unknown> }
  /** The server's id of the table. */
  serverTableId: string
  connect: ConnectRealtime
  presenceOnSelection?: boolean
  onAuthChanged?(payload: { canEdit: boolean }): void
  onRevoked?(): void
}

/** Brings a session the changes and the presence of others for as long as the session lives. */
export function openRealtimeLink(options: RealtimeLinkOptions): RealtimeConnection | null {
  const { session, serverTableId, onAuthChanged } = options
  const { tableId, clientId, inbox } = session
  const connection = options.connect(
    { tableId: serverTableId, clientId },
    {
      onOp: op => inbox.push('socket', { kind: 'op', op }),
      onPresence: event => dispatchPresence(tableId, event),
      presenceOnSelection: options.presenceOnSelection,
      onAuthChanged,
      onRevoked(raw) {
        if (concerns(raw, serverTableId)) options.onRevoked?.()
      },
      onConnect() {
        // Whoever left meanwhile is told by nobody; the server sends everybody who is here.
        resetPresence(tableId)
        void session.reconcile()
      },
    },
  )
  if (!connection) return null
  return {
    ...connection,
    close() {
      connection.close()
      resetPresence(tableId)
    },
  }
}

/** A revocation may name another table; one that names none is about this one. */
function concerns(raw: unknown, tableId: string): boolean {
  const { tableId: named } = (unwrapEnvelope(raw) ?? {}) as { tableId?: unknown }
  return named === undefined || named === null || named === tableId
}
