import {
  HocuspocusProvider,
  HocuspocusProviderWebsocket,
  type HocuspocusProviderWebsocketConfiguration,
  MessageType,
  WebSocketStatus,
} from '@hocuspocus/provider'
import { createDecoder, readVarString, readVarUint, readVarUint8Array } from 'lib0/decoding'
import { messageYjsSyncStep1, messageYjsUpdate } from 'y-protocols/sync'
import * as Y from 'yjs'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { holdUpdates } from '../binding/heldUpdates.ts'
import { receiveUpdate } from '../binding/receiveUpdate.ts'

interface SyncClientOptions {
  address: string
  /** Names the document on the server. */
  name: string
  yDoc: Y.Doc
  /** Asked at every authentication. */
  token: () => string
  /** Leaves it to the caller to attach the provider and to connect. */
  deferred?: boolean
  resyncEvery?: number
}

/** Creates the provider that syncs a Y.Doc with the collaboration server, over a WebSocket of its own. */
export function createSyncClient(options: SyncClientOptions): HocuspocusProvider {
  const client = new SyncProvider({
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
  // Makes `destroy` close the socket too.
  client.manageSocket = true
  joinAwareness(client)
  if (!options.deferred) client.attach()
  return client
}

export function isOnline(provider: HocuspocusProvider): boolean {
  return provider.configuration.websocketProvider.status === WebSocketStatus.Connected
}

class SyncSocket extends HocuspocusProviderWebsocket {
  constructor(configuration: HocuspocusProviderWebsocketConfiguration) {
    super(configuration)
    // `maxAttempts` ends after five minutes, but what was written still has to reach the server.
    this.on('maxAttemptsFailed', () => {
      if (!this.shouldConnect) return
      this.reconnectTimeout = setTimeout(() => void this.connect(), this.configuration.maxDelay)
    })
  }

  /**
   * Drops messages while the socket is closed: after reconnecting, the sync protocol compares the state vectors and sends
   * what is missing. The published socket also queues each message and sends it on top, and the server's answers to those
   * make the provider count changes as stored that are still under way.
   */
  override send(message: unknown) {
    if (this.webSocket?.readyState === WebSocket.OPEN) super.send(message)
  }
}

/** Applies updates once per frame, and not while the user composes with an IME. */
class SyncProvider extends HocuspocusProvider {
  /**
   * The server asks at once what it lacks, and sends what the page lacks right after. The answer waits for that: what was
   * changed without a connection may have to be completed.
   */
  private question: MessageEvent | null = null
  private readonly held = holdUpdates(this.document, update =>
    receiveUpdate(this.document, update, () => Y.applyUpdate(this.document, update, this)),
  )

  override onMessage(event: MessageEvent) {
    const message = createDecoder(new Uint8Array(event.data))
    readVarString(message)
    const kind = readVarUint(message)
    if (kind === MessageType.Awareness) return this.held.follow(() => super.onMessage(event))
    if (kind !== MessageType.Sync) return super.onMessage(event)
    const type = readVarUint(message)
    if (type === messageYjsSyncStep1 && !this.synced) {
      this.question = event
      return
    }
    // Or a state vector, with which nothing is applied.
    const update = readVarUint8Array(message)
    if (type === messageYjsUpdate) return this.held.add(update)
    this.held.receive(() => {
      try {
        receiveUpdate(this.document, update, () => super.onMessage(event), !this.synced)
      } finally {
        if (this.question) super.onMessage(this.question)
        this.question = null
      }
    })
  }

  override onClose() {
    this.held.end()
    this.question = null
    super.onClose()
  }

  override destroy() {
    this.held.end()
    super.destroy()
  }
}

/** Gives the provider the awareness of the Y.Doc, which outlives it. The provider would leave listeners there if it did this. */
function joinAwareness(provider: HocuspocusProvider) {
  const awareness = awarenessOf(provider.document)
  provider.configuration.awareness = awareness
  awareness.on('update', provider.boundAwarenessUpdateHandler)

  // Awareness ignores a state whose clock it has seen. After a reconnect both sides would ignore everybody's unchanged
  // state, for up to 15 seconds.
  provider.on('open', () => awareness.setLocalState(awareness.getLocalState()))
  provider.on('close', () => {
    for (const client of awareness.meta.keys())
      if (client !== awareness.clientID) awareness.meta.delete(client)
  })
}
