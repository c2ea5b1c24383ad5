import { HocuspocusProvider, HocuspocusProviderWebsocket, WebSocketStatus } from '@hocuspocus/provider'
import type * as Y from 'yjs'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'

interface SyncClientOptions {
  address: string
  /** Names the document on the server. */
  name: string
  yDoc: Y.Doc
  /** Asked at every authentication. */
  token: () => string
  /** Leaves it to the caller to attach the client to its socket and to connect. */
  deferred?: boolean
  resyncEvery?: number
}

/** Makes the client that keeps a document the same as the server's, over a socket of its own. */
export function createSyncClient(options: SyncClientOptions): HocuspocusProvider {
  const client = new HocuspocusProvider({
    websocketProvider: new SyncSocket({
      url: options.address,
      autoConnect: !options.deferred,
      delay: 1000,
      minDelay: 1000,
      factor: 2,
      maxDelay: 30_000,
      maxAttempts: 15,
    }),
    name: options.name,
    document: options.yDoc,
    token: options.token,
    forceSyncInterval: options.resyncEvery ?? false,
    awareness: null,
  })
  // The client ends its socket together with itself.
  client.manageSocket = true
  joinPresence(client)
  if (!options.deferred) client.attach()
  return client
}

export function isOnline(client: HocuspocusProvider): boolean {
  return client.configuration.websocketProvider.status === WebSocketStatus.Connected
}

/**
 * What is written without a link reaches the server when both compare their documents after connecting. The published
 * socket also keeps every such message and sends it on top, and the answers to those make the client count changes as
 * stored that are still under way.
 */
class SyncSocket extends HocuspocusProviderWebsocket {
  override send(message: unknown) {
    if (this.webSocket?.readyState === WebSocket.OPEN) super.send(message)
  }
}

/**
 * Connects the client with the document's presence, which outlives it. Set up by itself, the client would leave listeners
 * there that nothing removes.
 */
function joinPresence(client: HocuspocusProvider) {
  const presence = awarenessOf(client.document)
  client.configuration.awareness = presence
  presence.on('update', client.boundAwarenessUpdateHandler)

  // People are told apart by a count of their changes. After a lost link, what the other side remembers of it would make
  // it take everybody's unchanged state for old news, for up to 15 seconds.
  client.on('open', () => presence.setLocalState(presence.getLocalState()))
  client.on('close', () => {
    for (const person of presence.meta.keys()) if (person !== presence.clientID) presence.meta.delete(person)
  })
}
