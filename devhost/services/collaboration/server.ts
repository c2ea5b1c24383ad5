import type { IncomingMessage } from 'node:http'
import { type Connection, type Document, Hocuspocus } from '@hocuspocus/server'
import type { WebSocket } from 'ws'
import * as Y from 'yjs'
import type { ContentNode } from '../../../src/rizi3/editing/content/sample.ts'
import { personOfToken } from '../../people.ts'
import { createArchive, type Version } from './archive.ts'
import { appendContent, type CardChange, changeCard } from './content.ts'
import { type Holdable, Link } from './link.ts'

/** How the server treats the people of one memo. */
export interface Conditions {
  /** User ids of those who may only read. */
  readers: string[]
  /** Tokens that are refused; `*` refuses all. */
  refusedTokens: string[]
  /** Readers without an account are turned away. */
  publicAccessRevoked: boolean
  /** Changes arrive, but nobody is told so. */
  holdAcknowledgements: boolean
  /** People who open the memo don't get its content. */
  holdFirstSync: boolean
  /** Sockets are cut as soon as they speak of the memo. */
  linkDown: boolean
}

export interface MemoReport {
  /** Who is connected, one entry for each connection. */
  people: { userId: string; readOnly: boolean }[]
  conditions: Conditions
  stateBase64: string
  versions: Version[]
}

const FAIR: Conditions = {
  readers: [],
  refusedTokens: [],
  publicAccessRevoked: false,
  holdAcknowledgements: false,
  holdFirstSync: false,
  linkDown: false,
}

/** The token of readers who have no account. */
const ANONYMOUS = 'anonymous'

const isGuest = ({ context }: Connection) => context.userId === ANONYMOUS

export type CollaborationServer = ReturnType<typeof createCollaborationServer>

/** The server on which people write memos together, and what people and tests can make it do. */
export function createCollaborationServer(storageFolder: string) {
  const archive = createArchive(storageFolder)
  const links = new Set<Link>()
  const conditions = new Map<string, Conditions>()
  const conditionsOf = (memo: string) => conditions.get(memo) ?? FAIR

  let allStored = () => {}

  const server = new Hocuspocus({
    quiet: true,
    debounce: 300,
    maxDebounce: 2000,
    // Versions can only be restored from a document that keeps what was deleted.
    yDocOptions: { gc: false, gcFilter: () => false },
    async onAuthenticate({ token, documentName, connectionConfig }) {
      const { readers, refusedTokens, publicAccessRevoked } = conditionsOf(documentName)
      const isAnonymous = token === ANONYMOUS && !publicAccessRevoked
      const userId = isAnonymous ? ANONYMOUS : personOfToken(token)?.userId
      const isRefused = refusedTokens.some(refused => refused === '*' || refused === token)
      // Without a message the server package keeps quiet about it.
      if (!userId || isRefused) throw Object.assign(new Error(), { reason: 'permission-denied' })
      connectionConfig.readOnly = isAnonymous || readers.includes(userId)
      return { userId }
    },
    async onLoadDocument({ documentName, document }) {
      const stored = archive.read(documentName)
      if (stored) Y.applyUpdate(document, Buffer.from(stored.stateBase64, 'base64'))
    },
    async onStoreDocument({ document }) {
      store(document)
    },
    async onDisconnect({ document, clientsCount }) {
      if (clientsCount === 0) keepVersion(document)
    },
    async afterUnloadDocument() {
      if (!server.documents.size) allStored()
    },
  })

  const stateOf = (document: Document) => Buffer.from(Y.encodeStateAsUpdate(document)).toString('base64')
  const versionsOf = (memo: string) => archive.read(memo)?.versions ?? []

  function store(document: Document, versions = versionsOf(document.name)) {
    archive.write(document.name, { stateBase64: stateOf(document), versions })
  }

  /** Keeps the memo as it is now as a version, unless the last one is the same. */
  function keepVersion(document: Document) {
    const versions = versionsOf(document.name)
    const snapshotBase64 = Buffer.from(Y.encodeSnapshot(Y.snapshot(document))).toString('base64')
    if (versions.at(-1)?.snapshotBase64 === snapshotBase64) return
    const version = { version: versions.length + 1, savedAt: new Date().toISOString(), snapshotBase64 }
    store(document, [...versions, version])
  }

  async function changeMemo(memo: string, change: (document: Document) => void) {
    const connection = await server.openDirectConnection(memo)
    await connection.transact(change)
    await connection.disconnect()
  }

  function closeFor(memo: string, reason: string, isMeant = (_person: Connection) => true) {
    const connections = server.documents.get(memo)?.getConnections() ?? []
    for (const connection of connections.filter(isMeant)) connection.close({ code: 4403, reason })
  }

  const isHeld = (memo: string, kind: Holdable) =>
    kind === 'acknowledgements' ? conditionsOf(memo).holdAcknowledgements : conditionsOf(memo).holdFirstSync

  const linksOf = (memo: string) => [...links].filter(link => link.memo === memo)

  return {
    /** Takes over a socket that a page has opened. */
    accept(socket: WebSocket, request: IncomingMessage) {
      const link = new Link(socket, isHeld)
      links.add(link)
      socket.on('message', () => {
        if (conditionsOf(link.memo!).linkDown) socket.terminate()
      })
      socket.on('close', () => links.delete(link))
      socket.on('error', () => socket.terminate())
      server.handleConnection(socket, request)
    },

    report(memo: string): MemoReport {
      const document = server.documents.get(memo)
      const stored = archive.read(memo)
      return {
        people: (document?.getConnections() ?? []).map(({ context, readOnly }) => ({
          userId: (context as { userId: string }).userId,
          readOnly,
        })),
        conditions: conditionsOf(memo),
        stateBase64: document ? stateOf(document) : (stored?.stateBase64 ?? ''),
        versions: stored?.versions ?? [],
      }
    },

    /** Changes the conditions; what is not named stays as it is. What was held back goes out when its hold ends. */
    setConditions(memo: string, change: Partial<Conditions>) {
      const next = { ...conditionsOf(memo), ...change }
      conditions.set(memo, next)
      if (next.linkDown) this.dropLinks(memo)
      if (next.publicAccessRevoked) closeFor(memo, 'memo-access-revoked', isGuest)
      for (const link of linksOf(memo)) {
        if (!next.holdAcknowledgements) link.release('acknowledgements')
        if (!next.holdFirstSync) link.release('first sync')
      }
    },

    /** Cuts every link to the memo once; pages may connect again. */
    dropLinks(memo: string) {
      for (const link of linksOf(memo)) link.socket.terminate()
    },

    /** Ends the memo for everybody who has it open, with a reason that their pages are told. */
    close: (memo: string, reason: string) => closeFor(memo, reason),

    /** Adds content to a memo: blocks as JSON, a state in Base64, or both. */
    seed: (memo: string, seed: { content?: readonly ContentNode[]; stateBase64?: string }) =>
      changeMemo(memo, document => {
        if (seed.stateBase64) Y.applyUpdate(document, Buffer.from(seed.stateBase64, 'base64'))
        if (seed.content) appendContent(document, seed.content)
      }),

    /** Writes into a meeting card, as the summary service does. */
    writeCard: (memo: string, change: CardChange) =>
      changeMemo(memo, document => changeCard(document, change)),

    /** Sends a notification to everybody who has the memo open. */
    notify(memo: string, notification: unknown) {
      server.documents.get(memo)?.broadcastStateless(JSON.stringify(notification))
    },

    keepVersion: (memo: string) => changeMemo(memo, keepVersion),

    /** Cuts all links and ends when everything is stored. */
    async end() {
      const stored = new Promise<void>(done => {
        allStored = done
      })
      for (const link of links) link.socket.terminate()
      if (server.documents.size) await stored
    },
  }
}
