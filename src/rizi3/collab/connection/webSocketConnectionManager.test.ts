import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { newToken, people } from '../../../../devhost/people.ts'
import {
  type CollaborationServer,
  createCollaborationServer,
} from '../../../../devhost/services/collaboration/server.ts'
import { createTestNetwork } from '../../../../devhost/services/collaboration/testNetwork.ts'
import { hostBus, type Listener } from '../../shell/bus/hostBus.ts'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { getStoredToken, resetStoredToken } from '../../shell/services/tokens.ts'
import { type ConnectionEvent, WebSocketConnectionManager } from './webSocketConnectionManager.ts'

/** The host's side of the bus. */
const host = {
  emitted: [] as [string, unknown][],
  push: (_token: string) => {},
  /** Answers a request for a new token. */
  renew: vi.fn<(isForced: boolean) => string>(),
}

let folder: string
let server: CollaborationServer
let network: ReturnType<typeof createTestNetwork>
let manager: WebSocketConnectionManager
let events: ConnectionEvent[]
let page: EventTarget

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'memos-'))
  server = createCollaborationServer(folder)
  network = createTestNetwork(server.accept)
  page = new EventTarget()
  vi.stubGlobal('WebSocket', network.WebSocket)
  vi.stubGlobal('window', page)
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  useEditorStore.setState(createInitialEditorState())
  resetStoredToken()
  updateHostProps({ deviceId: 'this-device' })
  host.emitted = []
  host.renew.mockReset().mockReturnValue('')
  vi.spyOn(hostBus, 'emit').mockImplementation((name, payload) => void host.emitted.push([name, payload]))
  vi.spyOn(hostBus, 'emitAsync').mockImplementation(async (_name, question) => ({
    token: host.renew('forceRefresh' in question),
  }))
  vi.spyOn(hostBus, 'on').mockImplementation((_name, listener) => {
    host.push = token => (listener as Listener<{ token: string }>)({ token })
    return () => {}
  })
  manager = new WebSocketConnectionManager()
  events = []
  manager.subscribe(event => events.push(event))
})

afterEach(async () => {
  manager.destroy()
  const ended = server.end()
  await vi.advanceTimersByTimeAsync(5000)
  await ended
  rmSync(folder, { recursive: true })
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const anna = people[0]
const configFor = (token = newToken(anna), name = 'memo') => ({
  url: 'ws://host/collaboration',
  name,
  token,
  parameters: { userId: anna.userId, orgId: 'org' },
})

async function open(token?: string) {
  manager.createConnection(configFor(token))
  await network.settle()
}

/** Lets time pass, and the network deliver. */
async function pass(seconds: number) {
  for (let second = 0; second < seconds * 2; second++) {
    await vi.advanceTimersByTimeAsync(500)
    await network.settle()
  }
}

function write(word: string) {
  const content = manager.getYDoc()!.getXmlFragment('default')
  content.insert(content.length, [new Y.XmlElement(word)])
}

function serverText() {
  const yDoc = new Y.Doc()
  const state = server.report('memo').stateBase64
  if (state) Y.applyUpdate(yDoc, Buffer.from(state, 'base64'))
  return yDoc.getXmlFragment('default').toString()
}

test('tells what happens to the connection, in order', async () => {
  await open()
  write('word')
  await network.settle()
  manager.destroy()
  expect(events.map(event => [event.type, event.localId, 'number' in event ? event.number : ''])).toEqual([
    ['beforeDestroy', '', ''],
    ['detached', '', ''],
    ['document:attached', 'memo', ''],
    ['unsyncedChanges', 'memo', 1],
    ['unsyncedChanges', 'memo', 0],
    ['unsyncedChanges', 'memo', 1],
    ['unsyncedChanges', 'memo', 0],
    ['beforeDestroy', 'memo', ''],
    ['detached', 'memo', ''],
  ])
})

test('a token that is always refused is replaced a few times, ever slower, until the person has to log in', async () => {
  server.setConditions('memo', { refusedTokens: ['*'] })
  host.renew.mockImplementation(() => newToken(anna))
  await open()
  await pass(3)
  expect(network.addresses.length).toBeLessThanOrEqual(4)
  await pass(10)
  expect(network.addresses.length).toBeLessThanOrEqual(5)
  expect(manager.getState()).toMatchObject({
    isConnected: false,
    error: 'Token refresh failed, please log in again',
  })
  await pass(3600)
  expect(network.addresses.length).toBeLessThanOrEqual(100)

  server.setConditions('memo', { refusedTokens: [] })
  manager.syncHostToken(newToken(anna), 'another memo')
  await network.settle()
  expect(manager.getState().isConnected).toBe(false)
  manager.syncHostToken(newToken(anna), 'memo')
  await network.settle()
  expect(manager.getState()).toMatchObject({ isConnected: true, isSynced: true, error: null })
})

test('whoever logged in again elsewhere only has to come back to the page', async () => {
  server.setConditions('memo', { refusedTokens: ['*'] })
  host.renew.mockImplementation(() => newToken(anna))
  await open()
  await pass(60)
  server.setConditions('memo', { refusedTokens: host.renew.mock.results.map(({ value }) => value) })
  document.dispatchEvent(new Event('visibilitychange'))
  await pass(60)
  expect(manager.getState()).toMatchObject({ isConnected: true, error: null })
})

test('what people write while the login is out of reach arrives once it is back', async () => {
  server.setConditions('memo', { refusedTokens: ['*'] })
  await open()
  await pass(15)
  write('still')
  expect(manager.getState().error).toBe('Token refresh failed, please log in again')
  server.setConditions('memo', { refusedTokens: [] })
  await pass(20)
  expect(serverText()).toBe('<still></still>')
  expect(manager.getState()).toMatchObject({ isConnected: true, error: null })
})

test('a refresh that gives the refused token again is tried once by force, then counts as failed', async () => {
  const token = newToken(anna)
  server.setConditions('memo', { refusedTokens: [token] })
  host.renew.mockReturnValue(token)
  await open(token)
  await pass(9)
  expect(host.renew.mock.calls).toEqual([[false], [true]])
  expect(network.addresses).toHaveLength(1)
  expect(manager.getState().error).toBe('Token refresh failed, please log in again')
})

test('a token pushed while somebody types is used at once, over the same document', async () => {
  const token = newToken(anna)
  await open(token)
  const yDoc = manager.getYDoc()
  write('before')
  const renewed = newToken(anna)
  server.setConditions('memo', { refusedTokens: [token] })
  host.push(renewed)
  write('after')
  await network.settle()
  expect(manager.getYDoc()).toBe(yDoc)
  expect(events.filter(event => event.type === 'document:attached')).toHaveLength(2)
  expect(serverText()).toBe('<before></before><after></after>')
  expect(getStoredToken()).toBe(renewed)
  host.push(renewed)
  expect(network.addresses).toHaveLength(2)
  await pass(1)
  const statuses = host.emitted.map(([, report]) => (report as { status: string }).status)
  expect(statuses).not.toContain('disconnected')
})

test('what is written without a link arrives once it is back, and counts as stored only then', async () => {
  await open()
  network.setDown(true)
  write('one')
  write('two')
  write('three')
  await pass(5)
  expect(manager.getState()).toMatchObject({ isConnected: false, isSynced: false })
  network.setDown(false)
  server.setConditions('memo', { holdAcknowledgements: true })
  events = []
  await pass(30)
  expect(serverText()).toBe('<one></one><two></two><three></three>')
  expect(events.map(event => 'number' in event && event.number)).toEqual([1])
  server.setConditions('memo', { holdAcknowledgements: false })
  await network.settle()
  expect(events.map(event => 'number' in event && event.number)).toEqual([1, 0])
})

test('others hear of what was written without a link only once the page has heard of them, and could complete it', async () => {
  await open()
  write('first')
  const other = new WebSocketConnectionManager()
  other.createConnection(configFor(newToken(people[1])))
  await network.settle()
  network.cut(line => line === network.lines[0])
  write('own')
  other
    .getYDoc()!
    .getXmlFragment('default')
    .insert(0, [new Y.XmlElement('theirs')])
  const seen: string[] = []
  other.getYDoc()!.on('update', () => seen.push(other.getYDoc()!.getXmlFragment('default').toString()))
  manager.getYDoc()!.once('update', () => write('completion'))
  await pass(3)
  expect(seen).toEqual(['<theirs></theirs><first></first><own></own><completion></completion>'])
  other.destroy()
})

test('after the last attempt, the page still tries now and then, and at once when the network or the person is back', async () => {
  for (const wakeUp of [
    () => pass(30),
    () => page.dispatchEvent(new Event('online')),
    () => document.dispatchEvent(new Event('visibilitychange')),
  ]) {
    await open()
    network.setDown(true)
    write('word')
    while (manager.getState().error !== 'Connection failed') await pass(1)
    expect(manager.getState().isConnecting).toBe(false)
    network.setDown(false)
    await wakeUp()
    await network.settle()
    expect(manager.getState()).toMatchObject({ isConnected: true, isSynced: true, error: null })
  }
  expect(serverText()).toBe('<word></word><word></word><word></word>')
})

test('a page put away and brought back goes on with the same document', async () => {
  await open()
  const yDoc = manager.getYDoc()
  page.dispatchEvent(new Event('pagehide'))
  await network.settle()
  expect(server.report('memo').people).toEqual([])
  page.dispatchEvent(Object.assign(new Event('pageshow'), { persisted: true }))
  write('word')
  await network.settle()
  expect(manager.getYDoc()).toBe(yDoc)
  expect(serverText()).toBe('<word></word>')
})

test('when the server ends the memo alone and leaves the socket open, the page logs in again', async () => {
  await open()
  server.close('memo', 'Reset Connection')
  await pass(5)
  write('word')
  await network.settle()
  expect(serverText()).toBe('<word></word>')
})

test('revoked access ends the connection, makes the memo read-only and says so, until the person is let in again', async () => {
  await open()
  server.close('memo', 'memo-access-revoked')
  await pass(60)
  page.dispatchEvent(new Event('online'))
  await pass(60)
  expect(network.addresses).toHaveLength(1)
  expect(useEditorStore.getState().permissionReadOnly).toBe(true)
  expect(host.emitted.filter(([name]) => name === 'editor.show.toast')).toHaveLength(1)
  host.push(newToken(anna))
  await network.settle()
  expect(manager.getState()).toMatchObject({ isConnected: true, error: null })
  expect(useEditorStore.getState().permissionReadOnly).toBe(false)
})

test('whom the server lets only read may not write while the connection is renewed', async () => {
  server.setConditions('memo', { readers: [anna.userId] })
  await open()
  server.setConditions('memo', { readers: [] })
  host.push(newToken(anna))
  expect(useEditorStore.getState().permissionReadOnly).toBe(true)
  await network.settle()
  expect(useEditorStore.getState().permissionReadOnly).toBe(false)
})

test('a memo that waits for a published meeting connects after the merge, with the newest token', async () => {
  const published = new Y.Doc()
  published.getXmlFragment('default').insert(0, [new Y.XmlElement('published')])
  const state = Buffer.from(Y.encodeStateAsUpdate(published)).toString('base64')
  const config = configFor()
  manager.createConnection({ ...config, parameters: { ...config.parameters, fromType: 3 } }, undefined, true)
  host.push(newToken(anna))
  document.dispatchEvent(new Event('visibilitychange'))
  await pass(10)
  expect(network.addresses).toEqual([])

  manager.connectPublishedMeeting('memo', '', 0, null)
  manager.connectPublishedMeeting('another memo', state, 0, null)
  expect(network.addresses).toEqual([])
  manager.connectPublishedMeeting('memo', state, 0, null)
  manager.connectPublishedMeeting('memo', state, 0, null)
  await network.settle()
  expect(network.addresses).toHaveLength(1)
  expect(network.addresses[0]).not.toContain('fromType')
  expect(serverText()).toBe('<published></published>')
})

test('content of a newer build keeps the page from connecting again', async () => {
  await open()
  useEditorStore.setState({ compatBlocked: true })
  manager.getProvider()!.disconnect()
  await network.settle()
  host.push(newToken(anna))
  page.dispatchEvent(new Event('online'))
  document.dispatchEvent(new Event('visibilitychange'))
  await pass(10)
  expect(network.addresses).toHaveLength(1)
})

test('others see a person again at once after a lost link', async () => {
  await open()
  manager.getProvider()!.setAwarenessField('user', { name: 'Anna' })
  const other = new WebSocketConnectionManager()
  other.createConnection(configFor(newToken(people[1])))
  other.getProvider()!.setAwarenessField('user', { name: 'Ben' })
  await network.settle()
  const seenBy = (who: WebSocketConnectionManager) =>
    [...who.getProvider()!.awareness!.getStates().values()].map(({ user }) => user?.name).sort()
  network.cut(line => line === network.lines[0])
  await network.settle()
  expect([seenBy(manager), seenBy(other)]).toEqual([['Anna'], ['Ben']])
  await pass(2)
  expect([seenBy(manager), seenBy(other)]).toEqual([
    ['Anna', 'Ben'],
    ['Anna', 'Ben'],
  ])
  other.destroy()
})

test('the host hears of the connection at most every 300 ms, and always how it ended up', async () => {
  await open()
  const heard = host.emitted.length
  await vi.advanceTimersByTimeAsync(300)
  expect(heard).toBe(1)
  expect(host.emitted.at(-1)).toEqual([
    'editor.ws.status',
    { status: 'connected', localId: 'memo', isSynced: true, error: null },
  ])
})

test.each([
  ['of this memo', { localId: 'memo', memoId: 'other' }, true],
  ['of this memo by its server id', { localId: 'other', memoId: 'id' }, true],
  ['of another memo', { localId: 'other', memoId: 'other' }, false],
  ['caused by this device', { localId: 'memo', deviceId: 'this-device' }, false],
])('a notification %s', async (_which, payload, isHandedOn) => {
  useEditorStore.setState({ documentId: 'id' })
  await open()
  const received = vi.fn()
  manager.onNotification(received)
  server.notify('memo', { type: 'comment:added', payload })
  await network.settle()
  expect(received).toHaveBeenCalledTimes(isHandedOn ? 1 : 0)
})
