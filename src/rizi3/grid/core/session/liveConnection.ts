import type { Inbox } from '../realtime/inbox.ts'
import { type ConnectRealtime, openRealtimeLink } from '../realtime/realtimeLink.ts'
import type { RealtimeConnection } from '../realtime/socketRealtime.ts'

export interface RealtimeOptions {
  connect: ConnectRealtime
  /** Others learn only of a focused cell, not that somebody looks. */
  presenceOnSelection?: boolean
  onAuthChanged?(change: { canEdit: boolean }): void
  /** The account may not see the table any more. */
  onRevoked?(): void
}

interface LiveSession {
  tableId: string
  clientId: string
  inbox: Inbox
  reconcile(): Promise<unknown>
}

/** A session's one connection to the others at its table. */
export function createLiveConnection(session: LiveSession, options: RealtimeOptions | undefined) {
  let connection: RealtimeConnection | null = null
  let joined: string | undefined

  return {
    /** Joins the server's table, once; nothing happens while it has none, or the person isn't logged in. */
    join(serverTableId: string | undefined) {
      if (!options || !serverTableId || joined === serverTableId) return
      connection?.close()
      connection = openRealtimeLink({ ...options, session, serverTableId })
      joined = connection ? serverTableId : undefined
    },
    /** Tells the others where this person is. */
    sendCursor: (...place: Parameters<NonNullable<RealtimeConnection['sendCursor']>>) =>
      connection?.sendCursor?.(...place),
    close() {
      connection?.close()
      connection = null
      options = undefined
    },
  }
}
