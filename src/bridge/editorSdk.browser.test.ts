/*
 * Tests the editor's bridge to its two partners, the native app and the parent window, both
 * replaced by recorders. Messages to the app are parsed into `sent`, those to the parent window
 * land in `reported`, and the tests play the partners by calling `onMessage` or dispatching
 * events. The bridge is a single shared instance, so it is destroyed after each test and made anew
 * by the next one. Time is faked, so waiting for a resize takes no real second.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { EditorBridge } from './editorSdk.ts'
import { OrvikBridge } from './editorSdk.ts'
import type { IframeOptions } from './iframeBridge.ts'
import type { NativeMessage } from './messages.ts'
import { postCopyToNative } from './postCopyToNative.ts'

let sent: NativeMessage[] = []
let reported: unknown[] = []

beforeEach(() => {
  vi.useFakeTimers()
  sent = []
  reported = []
  // Has to be configurable, as it is defined again before every test.
  Object.defineProperty(navigator, 'userAgent', { get: () => 'Android Orvik', configurable: true })
  window.android = { onMessage: text => sent.push(JSON.parse(text)) }
  vi.spyOn(window.parent, 'postMessage').mockImplementation((message: unknown) => reported.push(message))
})

afterEach(() => {
  OrvikBridge.destroy()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('the editor goes on with what the first script of the page began', async () => {
  // Imported inside the test, so that its code runs with the user agent and `window.android`
  // already set up.
  await import('./pageSdk.ts')
  const calls: unknown[] = []
  window.vesk.getUserInfo({ success: () => calls.push('answer') })
  // No handler is set yet, so this message has to wait. It is the last entry in the expected
  // calls.
  window.vesk.onMessage({ id: 'early', type: 0, cmdId: 'editor.config', params: { docLocalId: 'a' } })
  window.vesk.onPageShow = () => calls.push('shown')

  OrvikBridge.getInstance()
  // Answers a question that was asked before the editor's bridge existed, by the id of the
  // recorded message. The callback must have survived the change of bridges.
  window.vesk.onMessage({ id: sent[0].id, type: 1, cmdId: 1001, res: { code: 0 } })
  window.onMessage!({ id: 'b', type: 0, cmdId: 1400 })
  window.vesk.handleNativeMessage = message => calls.push(message.params)
  // Setting the handler hands on waiting messages in a microtask, which runs before the test
  // continues here.
  await Promise.resolve()
  expect(calls).toEqual(['answer', 'shown', { docLocalId: 'a' }])

  const bridge = window.vesk as EditorBridge
  // Pins the number of functions on offer: adding or dropping one means changing it here.
  expect(Object.keys(bridge)).toHaveLength(23)
  bridge.selectSession({ selectedSessionIds: ['s'], success: () => calls.push('never sent') })
  expect(sent.at(-1)).toMatchObject({ cmdId: 1207, params: { selectedSessionIds: ['s'] } })
})

test('there is one editor bridge, made with the first configuration', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const first = OrvikBridge.getInstance({ iframe: { targetOrigin: 'https://a' } })
  expect(OrvikBridge.getInstance({ iframe: {} })).toBe(first)
  expect(warn).toHaveBeenCalledOnce()
  expect(OrvikBridge.getConfig()).toEqual({ iframe: { targetOrigin: 'https://a' } })
  // After a reset the first configuration is gone too, so the origin falls back to `*`.
  expect(OrvikBridge.reset().iframe.getOptions().targetOrigin).toBe('*')
})

/**
 * Puts fixed values on the elements themselves, which hide the real layout's height. They stay
 * configurable so that the next height can replace them.
 */
function showHeight(height: number) {
  for (const element of [document.body, document.documentElement])
    Object.defineProperty(element, 'scrollHeight', { value: height, configurable: true })
}

// In the second row 500 is posted as 510. The step to 506 is too small to report, the one to 515
// gives 525. In the third row 30 is posted as it is, below the 100 of the first row: giving only
// `padding` drops the limits. There 49 is held back, and 51 is posted.
test.each<[title: string, measured: number[], posted: number[], options?: Partial<IframeOptions>]>([
  ['between its limits', [40, 20000], [100, 10000]],
  ['only when it moved', [500, 506, 515], [510, 525]],
  ['without limits', [30, 49, 51], [30, 51], { resizeConfig: { padding: 0 } }],
])('the parent window hears of the height %s', async (_title, measured, posted, options) => {
  const { iframe } = OrvikBridge.getInstance({ iframe: options })
  for (const height of measured) {
    showHeight(height)
    // Redefining a property changes nothing in the document, so a new paragraph gives the bridge a
    // change to notice.
    document.body.append(document.createElement('p'))
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect(reported).toEqual(
    posted.map(height => ({
      type: 'iframe-message',
      data: { type: 'resize', height },
      source: 'orvik-bridge',
    })),
  )
  // One `destroy` has to end the reports even after `autoResize` was called again: the height of
  // 5000 adds no message.
  iframe.autoResize()
  iframe.destroy()
  showHeight(5000)
  document.body.append(document.createElement('p'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(reported).toHaveLength(posted.length)
})

test('only the parent window reaches the handlers of parent messages', () => {
  const { iframe } = OrvikBridge.getInstance()
  const heard: unknown[] = []
  const note = (data: unknown) => heard.push(data)
  vi.spyOn(console, 'warn').mockReturnValue()
  // This handler comes first and throws, to show that the next one still hears the message.
  iframe.onParentMessage(() => {
    throw new Error('a fault of the page')
  })
  iframe.onParentMessage(note)
  // Events are dispatched synchronously, so `heard` is complete at once. Message 2 comes from the
  // wrong window, 3 carries a foreign source name, and 4 arrives after the handler was taken off.
  const say = (data: unknown, source: Window) =>
    window.dispatchEvent(new MessageEvent('message', { data, source }))
  say({ source: 'orvik-bridge-parent', data: 1 }, window.parent)
  say({ source: 'orvik-bridge-parent', data: 2 }, window)
  say({ source: 'somebody else', data: 3 }, window.parent)
  iframe.offParentMessage(note)
  say({ source: 'orvik-bridge-parent', data: 4 }, window.parent)
  expect(heard).toEqual([1])
})

test('copied HTML goes to whichever handler the app has', async () => {
  expect(await postCopyToNative('a', '<b>1</b>')).toBe(true)
  expect(sent).toEqual([{ id: 'a', type: 0, cmdId: 'editor.content.copy', params: { html: '<b>1</b>' } }])
  // False tells the caller that the copy wasn't handed over, here for empty HTML and below for a
  // missing handler.
  expect(await postCopyToNative('a', '')).toBe(false)
  window.android = undefined
  expect(await postCopyToNative('a', 'text')).toBe(false)
})
