import { isRecord } from '../../../common/isRecord.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'

/** What the server tells everybody who has a memo open. */
export interface MemoNotification {
  type: string
  payload: { localId?: string; memoId?: string; deviceId?: string; [field: string]: unknown }
}

/** Null when the text is something else. */
export function parseNotification(text: string): MemoNotification | null {
  try {
    const { type, payload } = JSON.parse(text) as Partial<MemoNotification>
    return typeof type === 'string' ? { type, payload: isRecord(payload) ? payload : {} } : null
  } catch {
    return null
  }
}

/** Whether a notification is about the open memo and comes from elsewhere. */
export function shouldHandleCommentPush({ type, payload }: MemoNotification, localId?: string): boolean {
  const { documentId } = useEditorStore.getState()
  console.log('[WebSocketConnectionManager] notification', { type, localId, documentId })
  if (payload.localId !== localId && payload.memoId !== documentId) {
    console.log('[WebSocketConnectionManager] skipped: another memo')
    return false
  }
  if (payload.deviceId && payload.deviceId === getHostProps()?.deviceId) {
    console.log('[WebSocketConnectionManager] skipped: from this device')
    return false
  }
  return true
}
