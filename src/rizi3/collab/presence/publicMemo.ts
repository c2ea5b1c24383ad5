import type { HocuspocusProvider } from '@hocuspocus/provider'
import * as Y from 'yjs'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { MEMO_FORMAT_VERSION, withQuery } from '../connection/connectionConfig.ts'
import { parseNotification } from '../connection/memoNotification.ts'
import { createSyncClient } from '../connection/syncClient.ts'
import { ACCESS_REVOKED } from '../connection/webSocketConnectionManager.ts'
import { getGuestId } from './guestId.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.content.stateless': { type: string; [field: string]: unknown }
  }
}

export type PublicMemoEvent = 'memo:access_revoked' | 'permission:changed'

interface PublicMemo {
  /** Holds the memo's known state already. */
  yDoc: Y.Doc
  url: string
  localId: string
  memoId: string
  userName?: string
  /** Gets the client before it connects; may give back what to do when the connection ends. */
  onProvider(provider: HocuspocusProvider, guestId: string): (() => void) | undefined
  onEvent(event: PublicMemoEvent): void
}

const RESYNC_EVERY = 15_000

/** Follows a public memo without an account, until access ends or the returned function is called. */
export function connectPublicMemo(memo: PublicMemo): () => void {
  const { yDoc, url, localId, memoId } = memo
  if (!url || !localId || !Y.decodeStateVector(Y.encodeStateVector(yDoc)).size) return () => {}

  const provider = createSyncClient({
    address: withQuery(url, { userId: null, orgId: null, anonymous: '1', memoVer: MEMO_FORMAT_VERSION }),
    name: localId,
    yDoc,
    token: () => 'anonymous',
    deferred: true,
    resyncEvery: RESYNC_EVERY,
  })
  const socket = provider.configuration.websocketProvider
  let isStopped = false
  let cleanUp: (() => void) | undefined

  function stop() {
    if (isStopped) return
    isStopped = true
    provider.awareness?.setLocalState(null)
    cleanUp?.()
    provider.destroy()
  }

  function revoke() {
    if (isStopped) return
    stop()
    memo.onEvent('memo:access_revoked')
  }

  function revokeWhenTold({ event }: { event: { reason?: string } }) {
    if (event.reason === ACCESS_REVOKED) revoke()
  }

  // The server ends either the socket or this memo alone, and only one of the two hears of that.
  socket.on('close', revokeWhenTold)
  provider.on('close', revokeWhenTold)
  provider.on('authenticationFailed', revoke)
  provider.on('stateless', ({ payload: text }: { payload: string }) => {
    const notification = parseNotification(text)
    if (isStopped || !notification) return
    const { type, payload } = notification
    if ((payload.memoId && payload.memoId !== memoId) || (payload.localId && payload.localId !== localId))
      return
    if (type === 'memo:access_revoked') revoke()
    if (type === 'permission:changed') memo.onEvent(type)
    if (type === 'document:editor_changed' && (payload.id === memoId || payload.localId === localId)) {
      hostBus.emit('editor.content.stateless', { ...payload, type })
    }
  })

  void getGuestId().then(guestId => {
    if (isStopped) return
    provider.setAwarenessField('user', {
      id: guestId,
      name: memo.userName ?? '',
      anonymous: true,
      avatar: '',
      userId: '',
      orgId: '',
      openTime: Date.now(),
    })
    cleanUp = memo.onProvider(provider, guestId)
    provider.attach()
    void provider.connect()
  })
  return stop
}
