import { databaseName } from './database.ts'

/** Tells the account's other tabs which table has changed in the shared database. Open while somebody listens. */
export function createTabNotices(cacheKey: string) {
  const listeners = new Map<() => void, string>()
  let channel: BroadcastChannel | undefined

  function hear({ data }: MessageEvent) {
    for (const [listener, tableId] of [...listeners]) if (tableId === data) listener()
  }

  return {
    tell: (tableId: string) => channel?.postMessage(tableId),
    listen(tableId: string, listener: () => void): () => void {
      listeners.set(listener, tableId)
      if (!channel && typeof BroadcastChannel !== 'undefined') {
        channel = new BroadcastChannel(databaseName(cacheKey))
        channel.onmessage = hear
      }
      return () => {
        listeners.delete(listener)
        if (listeners.size) return
        channel?.close()
        channel = undefined
      }
    },
  }
}
