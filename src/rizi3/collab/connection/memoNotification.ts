/** What the server tells everybody who has a memo open. */
export interface MemoNotification {
  type: string
  payload: { localId?: string; memoId?: string; deviceId?: string; [field: string]: unknown }
}

/** Null when the text is something else. */
export function parseNotification(text: string): MemoNotification | null {
  try {
    const { type, payload } = JSON.parse(text) as Partial<MemoNotification>
    return typeof type === 'string' && payload && typeof payload === 'object' ? { type, payload } : null
  } catch {
    return null
  }
}
