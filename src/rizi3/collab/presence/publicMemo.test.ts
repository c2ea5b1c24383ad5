import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import {
  type CollaborationServer,
  createCollaborationServer,
} from '../../../../devhost/services/collaboration/server.ts'
import { createTestNetwork } from '../../../../devhost/services/collaboration/testNetwork.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { connectPublicMemo } from './publicMemo.ts'

const emit = vi.spyOn(hostBus, 'emit')

let folder: string
let server: CollaborationServer
let network: ReturnType<typeof createTestNetwork>
let yDoc: Y.Doc
let stop = () => {}
const onEvent = vi.fn()
const onEnd = vi.fn()

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  vi.clearAllMocks()
  folder = mkdtempSync(join(tmpdir(), 'memos-'))
  server = createCollaborationServer(folder)
  network = createTestNetwork(server.accept)
  vi.stubGlobal('WebSocket', network.WebSocket)
  vi.stubGlobal('navigator', {})
  await server.seed('memo', { content: [{ type: 'first' }] })
  yDoc = new Y.Doc()
  Y.applyUpdate(yDoc, Buffer.from(server.report('memo').stateBase64, 'base64'))
})

afterEach(async () => {
  stop()
  yDoc.destroy()
  const ended = server.end()
  await vi.advanceTimersByTimeAsync(5000)
  await ended
  rmSync(folder, { recursive: true })
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function open(memo = yDoc) {
  stop = connectPublicMemo({
    yDoc: memo,
    url: 'ws://host/collaboration?userId=a&orgId=b',
    localId: 'memo',
    memoId: 'id',
    userName: 'Guest',
    onProvider: () => onEnd,
    onEvent,
  })
  await network.settle()
}

test('a guest follows the memo and is seen as one', async () => {
  await open()
  expect(network.addresses).toEqual(['ws://host/collaboration?anonymous=1&memoVer=1'])
  await server.seed('memo', { content: [{ type: 'second' }] })
  await network.settle()
  expect(yDoc.getXmlFragment('default').toString()).toBe('<first></first><second></second>')
  expect(server.report('memo').people).toEqual([{ userId: 'anonymous', readOnly: true }])
  stop()
  await network.settle()
  expect(server.report('memo').people).toEqual([])
  expect(onEnd).toHaveBeenCalledTimes(1)
  expect(onEvent).not.toHaveBeenCalled()
})

test('without the known state of the memo nothing is opened', async () => {
  await open(new Y.Doc())
  stop()
  expect(network.addresses).toEqual([])
})

test.each<[string, () => void]>([
  ['the end of the memo', () => server.setConditions('memo', { publicAccessRevoked: true })],
  ['the end of the socket', () => network.cut(undefined, 4403, 'memo-access-revoked')],
  ['a notification', () => server.notify('memo', { type: 'memo:access_revoked', payload: { memoId: 'id' } })],
  [
    'a refused login',
    () => {
      server.setConditions('memo', { refusedTokens: ['*'] })
      server.dropLinks('memo')
    },
  ],
])('revoked access, told by %s, is reported once and ends everything', async (_how, revoke) => {
  await open()
  revoke()
  await network.settle()
  await vi.advanceTimersByTimeAsync(5000)
  await network.settle()
  server.notify('memo', { type: 'memo:access_revoked', payload: {} })
  await vi.advanceTimersByTimeAsync(60_000)
  await network.settle()
  expect(onEvent.mock.calls).toEqual([['memo:access_revoked']])
  expect(network.lines).toHaveLength(0)
})

test.each([
  ['permission:changed', { memoId: 'id' }, ['permission:changed'], 0],
  ['permission:changed', undefined, ['permission:changed'], 0],
  ['permission:changed', { memoId: 'other' }, [], 0],
  ['document:editor_changed', { id: 'id', by: 'anna' }, [], 1],
  ['document:editor_changed', { localId: 'memo' }, [], 1],
  ['document:editor_changed', { by: 'anna' }, [], 0],
  ['something:else', { id: 'id' }, [], 0],
])('the notification %s with %o', async (type, payload, events, toHost) => {
  await open()
  server.notify('memo', { type, payload })
  await network.settle()
  expect(onEvent.mock.calls.flat()).toEqual(events)
  expect(emit.mock.calls).toEqual(toHost ? [['editor.content.stateless', { type, ...payload }]] : [])
})
