/*
 * Checks the message core through the published page object, with a faked user agent and faked app
 * handlers. `openIn` makes a fresh core for each case, since a core keeps the first device it
 * detects. What it posts lands in `sent`, and answers go back in through `onMessage`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { publishBridge } from './bridgeObject.ts'
import { createMessageCore } from './messageCore.ts'
import type { NativeMessage, NativeResult, PageBridge } from './messages.ts'

let sent: NativeMessage[]

/** Puts the page into a web view of the given device, with the handlers of both platforms. */
function openIn(userAgent: string): PageBridge {
  Object.defineProperty(navigator, 'userAgent', { get: () => userAgent, configurable: true })
  const core = createMessageCore()
  const { sendMessage, sendResponse, onMessage } = core
  publishBridge(core, { sendMessage, sendResponse, onMessage } as PageBridge)
  return window.vesk
}

beforeEach(() => {
  sent = []
  // Both handlers exist in each test, so the user agent alone decides; the added `handler` field
  // records which one was called.
  const take = (handler: string) => (text: string) => sent.push({ ...JSON.parse(text), handler })
  window.android = { onMessage: take('android') }
  window.webkit = { messageHandlers: { onMessage: { postMessage: take('ios') } } }
})

// The iPhone's text also contains "Mac OS", but its own mark stands earlier in the core's list.
// The Macintosh counts as an iPad and goes to ios. Android without "Orvik" is a known device
// outside the app, so nothing is sent.
test.each([
  ['Mozilla (iPhone; CPU iPhone OS 17 like Mac OS X) Orvik/3', 'ios'],
  ['Mozilla (Linux; Android 14) Orvik/3', 'android'],
  ['Mozilla (Macintosh; Intel Mac OS X) Orvik/3', 'ios'],
  ['Mozilla (Linux; Android 14)', undefined],
  ['Mozilla (Windows) Orvik/3', undefined],
])('in the web view %s a request goes to %s', (userAgent, handler) => {
  const success = vi.fn()
  openIn(userAgent).sendMessage({ cmdId: 'editor.ready', params: { a: 1, success } })
  expect(sent).toEqual(
    handler
      ? [{ id: expect.stringMatching(UUID), type: 0, cmdId: 'editor.ready', params: { a: 1 }, handler }]
      : [],
  )
})
const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/

test('a response reaches the app even when it is the first message', () => {
  // No "Orvik" is needed here: `sendResponse` wants only a device, and detects it itself.
  openIn('Android').sendResponse({ id: 'a', cmdId: 'editor.copy', res: { code: 0 } })
  expect(sent).toMatchObject([{ id: 'a', type: 1, cmdId: 'editor.copy', res: { code: 0 } }])
})

test.each<[cmdId: number, res: NativeResult | undefined, called: 'success' | 'fail']>([
  [1000, { code: 0 }, 'success'],
  [1000, { code: '0' }, 'success'],
  [1000, { code: 5 }, 'fail'],
  [1000, undefined, 'fail'],
  [1100, { code: 0, data: { statusCode: '0' } }, 'success'],
  [1100, { code: 0, data: { statusCode: 500 } }, 'fail'],
  [1100, { code: 0 }, 'fail'],
])('command %i answered with %o calls %s and complete, once', (cmdId, res, called) => {
  const bridge = openIn('Android Orvik')
  const calls: string[] = []
  const note = (name: string) => () => {
    calls.push(name)
    // The throw shows that `complete` still runs after a failing `success` or `fail`.
    throw new Error('a fault of the page')
  }
  vi.spyOn(console, 'error').mockReturnValue()
  const callbacks = { success: note('success'), fail: note('fail'), complete: note('complete') }
  bridge.sendMessage({ cmdId, params: callbacks })
  // Type and command go as text, which the core must accept like numbers. An undefined `res`
  // vanishes in the JSON and counts as a failure.
  const answer = JSON.stringify({ id: sent[0].id, type: '1', cmdId: String(cmdId), res })
  bridge.onMessage(answer)
  // The first answer removed the callbacks under this id, so the repeat finds none.
  bridge.onMessage(answer)
  expect(calls).toEqual([called, 'complete'])
})

test('requests wait for the hook that takes them, and keep their order', async () => {
  const bridge = openIn('Android Orvik')
  const taken: unknown[] = []
  bridge.onMessage(JSON.stringify({ id: '1', type: 0, cmdId: 'editor.config' }))
  bridge.onMessage('not a message')
  // Page events are not queued: with no `onPageShow` set yet this one is lost, so `shown` appears
  // once, from message 4.
  bridge.onMessage({ id: '2', type: 0, cmdId: 1400 })
  bridge.onPageShow = () => taken.push('shown')
  bridge.handleNativeMessage = message => taken.push(message.id)
  bridge.onMessage({ id: '3', type: 0, cmdId: 'diff.show' })
  bridge.onMessage({ id: '4', type: 0, cmdId: 1400 })
  await Promise.resolve()
  expect(taken).toEqual(['1', '3', 'shown'])
})
