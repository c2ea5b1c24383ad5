import type { ConnectionState } from '../../shell/editorStore.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** How the connection stands; with a save state when it tells how the memo is saved. */
    'editor.ws.status': WsStatusReport | SaveStatusEvent
  }
}

type WsStatus = 'connected' | 'connecting' | 'disconnected' | 'failed'

export interface WsStatusReport {
  status: WsStatus
  localId?: string
  isSynced: boolean | null
  error: string | null
}

export interface SaveStatusEvent extends WsStatusReport {
  saveState: 'idle' | 'saving' | 'saved'
  /** An edit was not acknowledged yet. */
  hasPendingLocalEdit: boolean
  /** Grows with every report of the page. */
  saveStateSeq: number
}

/** The connection as others see it: its state, its memo, and the sync client's own word for it. */
export interface ConnectionSnapshot extends ConnectionState {
  localId?: string
  status?: string
}

/** The host's word for how the connection stands. */
export function deriveWsStatus(snapshot: Partial<ConnectionSnapshot>): WsStatus {
  if (snapshot.isConnected) return 'connected'
  if (snapshot.isConnecting) return 'connecting'
  return snapshot.error ? 'failed' : 'disconnected'
}
