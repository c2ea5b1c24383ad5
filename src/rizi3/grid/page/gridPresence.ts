import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { resolveViewers, subscribeViewers, type Viewer } from '../core/index.ts'

/** The viewers of a table as the host shows them: who came first stands first, also after coming back. */
export function toPresenceUsers(viewers: readonly Viewer[], firstSeen: Map<string, number>) {
  return viewers
    .map(({ userId, name, avatarUrl = '', color }) => {
      const openTime = firstSeen.get(userId) ?? Date.now()
      firstSeen.set(userId, openTime)
      return { id: userId, userId, name, avatar: avatarUrl, color, openTime }
    })
    .sort((a, b) => a.openTime - b.openTime)
}

/** Tells the host who else has the table open, until the returned function is called. */
export function emitGridPresence(tableId: string, localId?: string): () => void {
  const firstSeen = new Map<string, number>()
  let last: string | undefined

  function send(users: ReturnType<typeof toPresenceUsers>) {
    const key = users.map(({ id, name, avatar }) => [id, name, avatar].join(':')).join('|')
    if (key === last) return
    last = key
    hostBus.emit('editor.collab.presence', { ...(localId && { localId }), users })
  }
  const report = () => send(toPresenceUsers(resolveViewers(tableId, getHostProps()?.userId), firstSeen))
  report()
  const unsubscribe = subscribeViewers(tableId, report)
  return () => {
    unsubscribe()
    send([])
  }
}
