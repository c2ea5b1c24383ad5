import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { HocuspocusProvider, HocuspocusProviderWebsocket } from '@hocuspocus/provider'
import { afterEach, beforeEach, expect, test } from 'vitest'
import * as Y from 'yjs'
import { newToken, people } from '../../people.ts'
import { type CollaborationServer, createCollaborationServer } from './server.ts'
import { createTestNetwork } from './testNetwork.ts'

let folder: string
let server: CollaborationServer
let network: ReturnType<typeof createTestNetwork>
let pages: HocuspocusProvider[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'memos-'))
  pages = []
  start()
})

afterEach(async () => {
  for (const page of pages) page.destroy()
  await server.end()
  rmSync(folder, { recursive: true })
})

function start() {
  server = createCollaborationServer(folder)
  network = createTestNetwork(server.accept)
}

function open(person = people[0], memo = 'memo') {
  const websocketProvider = new HocuspocusProviderWebsocket({
    url: 'ws://host/collaboration',
    WebSocketPolyfill: network.WebSocket,
  })
  const page = new HocuspocusProvider({ websocketProvider, name: memo, token: newToken(person) })
  page.manageSocket = true
  page.attach()
  pages.push(page)
  return page
}

const textOf = (doc: Y.Doc) => doc.getXmlFragment('default').toString()

test('people share a memo, which outlives the server', async () => {
  await server.seed('memo', { content: [{ type: 'paragraph', content: [{ type: 'text', text: 'Hello' }] }] })
  const [anna, ben] = [open(people[0]), open(people[1])]
  await network.settle()
  expect(textOf(anna.document)).toBe('<paragraph>Hello</paragraph>')

  anna.document.getXmlFragment('default').push([new Y.XmlElement('divider')])
  await network.settle()
  expect(textOf(ben.document)).toBe('<paragraph>Hello</paragraph><divider></divider>')
  expect(anna.unsyncedChanges).toBe(0)

  await server.end()
  start()
  const later = open()
  await network.settle()
  expect(textOf(later.document)).toBe(textOf(ben.document))
})

test('a reader gets the memo and changes nothing; a stranger gets nothing', async () => {
  server.setConditions('memo', { readers: [people[1].userId] })
  const [reader, stranger] = [open(people[1]), open({ ...people[0], key: 'stranger' })]
  await network.settle()
  expect(reader.authorizedScope).toBe('readonly')
  expect(stranger.isAuthenticated).toBe(false)

  reader.document.getXmlFragment('default').push([new Y.XmlElement('divider')])
  await network.settle()
  expect(server.report('memo').people).toEqual([{ userId: people[1].userId, readOnly: true }])
  const kept = new Y.Doc()
  Y.applyUpdate(kept, Buffer.from(server.report('memo').stateBase64, 'base64'))
  expect(textOf(kept)).toBe('')
})

test('acknowledgements and the first sync wait until they are let go', async () => {
  server.setConditions('memo', { holdAcknowledgements: true, holdFirstSync: true })
  const page = open()
  await network.settle()
  expect([page.isSynced, page.unsyncedChanges]).toEqual([false, 1])
  server.setConditions('memo', { holdFirstSync: false })
  await network.settle()
  expect([page.isSynced, page.unsyncedChanges]).toEqual([true, 1])
  server.setConditions('memo', { holdAcknowledgements: false })
  await network.settle()
  expect(page.unsyncedChanges).toBe(0)
})

test('a version is kept when the last person leaves, and shows the memo as it was', async () => {
  const page = open()
  await network.settle()
  page.document.getXmlFragment('default').push([new Y.XmlElement('first')])
  await network.settle()
  page.destroy()
  await network.settle()
  await server.seed('memo', { content: [{ type: 'second' }] })

  const { stateBase64, versions } = server.report('memo')
  const now = new Y.Doc({ gc: false })
  Y.applyUpdate(now, Buffer.from(stateBase64, 'base64'))
  const then = Y.createDocFromSnapshot(
    now,
    Y.decodeSnapshot(Buffer.from(versions[0].snapshotBase64, 'base64')),
  )
  expect([textOf(then), textOf(now)]).toEqual(['<first></first>', '<first></first><second></second>'])
})
