import {
  HocuspocusProvider,
  type HocuspocusProviderConfiguration,
  HocuspocusProviderWebsocket,
  MessageType,
  WebSocketStatus,
} from '@hocuspocus/provider'
import { createDecoder, readVarString, readVarUint, readVarUint8Array } from 'lib0/decoding'
import * as Y from 'yjs'
import { presenceIn } from '../../editing/yjs/sharedDocument.ts'
import { type CrossedMoves, crossedMovesIn } from '../binding/moves/crossedMoves.ts'

interface SyncClientOptions {
  address: string
  /** Names the document on the server. */
  name: string
  document: Y.Doc
  /** Asked at every authentication. */
  token: () => string
  /** Leaves it to the caller to attach the client to its socket and to connect. */
  deferred?: boolean
  resyncEvery?: number
}

/** Makes the client that keeps a document the same as the server's, over a socket of its own. */
export function createSyncClient(options: SyncClientOptions): HocuspocusProvider {
  const client = new SyncClient({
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
    document: options.document,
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

/** The sync messages, by their second number. Both sides ask for what they lack; then they tell each change. */
const QUESTION = 0
const ANSWER = 1
const CHANGE = 2

/**
 * Lets the document mend what others and this person moved at the same time. For that, both sides must know a change whole
 * or not at all. After connecting, neither takes changes before the answer to its question, which holds them all: of one
 * that builds on something unknown, only the deletions would be done.
 */
class SyncClient extends HocuspocusProvider {
  private readonly moves: CrossedMoves
  private hasAsked = false
  private hasAnswered = true

  constructor(configuration: HocuspocusProviderConfiguration & { document: Y.Doc }) {
    // Hears of each change before the client does.
    const moves = crossedMovesIn(configuration.document)
    super(configuration)
    this.moves = moves
  }

  override async onOpen(event: Event) {
    this.hasAsked = true
    this.hasAnswered = false
    await super.onOpen(event)
  }

  override onClose() {
    this.hasAnswered = true
    super.onClose()
  }

  override onMessage(event: MessageEvent) {
    const message = createDecoder(new Uint8Array(event.data))
    readVarString(message)
    if (readVarUint(message) === MessageType.Sync) {
      const kind = readVarUint(message)
      if (kind === CHANGE && this.hasAsked) return
      const content = readVarUint8Array(message)
      if (kind === QUESTION)
        this.moves.compare(Y.decodeStateVector(content), this.authorizedScope !== 'readonly')
      else this.moves.receive(content)
      if (kind === QUESTION) this.hasAnswered = true
      if (kind === ANSWER) this.hasAsked = false
    }
    super.onMessage(event)
  }

  override documentUpdateHandler(update: Uint8Array, origin: unknown) {
    if (origin === this || !this.hasAnswered) return
    super.documentUpdateHandler(update, origin)
  }
}

/**
 * Connects the client with the document's presence, which outlives it. Set up by itself, the client would leave listeners
 * there that nothing removes.
 */
function joinPresence(client: HocuspocusProvider) {
  const presence = presenceIn(client.document)
  client.configuration.awareness = presence
  presence.on('update', client.boundAwarenessUpdateHandler)

  // People are told apart by a count of their changes. After a lost link, what the other side remembers of it would make
  // it take everybody's unchanged state for old news, for up to 15 seconds.
  client.on('open', () => presence.setLocalState(presence.getLocalState()))
  client.on('close', () => {
    for (const person of presence.meta.keys()) if (person !== presence.clientID) presence.meta.delete(person)
  })
}
