import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { withBridgeTimeout } from './bridgeTimeout.ts'
import { openContainerChannel } from './containerChannel.ts'
import { createRemoteBridge } from './remoteBridge.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('editor and host call each other over the bus that they share with others', async () => {
  openTestContainer()
  const open = (channel: string) => createRemoteBridge(channel, openContainerChannel(channel))
  const [editor, host, stranger] = [open('memo-1'), open('memo-1'), open('memo-2')]
  const noticed = vi.fn()
  editor.implement({ noticed, stop: () => Promise.reject(new Error('still recording')) })
  host.implement({ double: (value: number) => value * 2 })
  stranger.implement({ double: () => 'not meant for me' })

  expect(await editor.call.double(21)).toBe(42)
  await expect(host.call.stop()).rejects.toThrow('still recording')
  host.notify.noticed('a', 'b')
  await vi.waitFor(() => expect(noticed).toHaveBeenCalledWith('a', 'b'))

  const unknown = expect(editor.call.noticed()).rejects.toThrow(
    'remote-bridge: call "noticed" timed out after 30000 ms',
  )
  await vi.advanceTimersByTimeAsync(30_000)
  await unknown

  const pending = editor.call.noticed()
  editor.destroy()
  await expect(pending).rejects.toThrow('remote-bridge: bridge destroyed')
})

test.each<[title: string, answer: () => Promise<unknown>, result: unknown]>([
  ['an answer', async () => ({ code: 0 }), { code: 0 }],
  ['a failure', () => Promise.reject(new Error('offline')), { code: -1, message: 'offline', data: null }],
  [
    'a failure without words',
    () => Promise.reject(new Error()),
    { code: -1, message: 'request failed', data: null },
  ],
  ['silence', () => new Promise(() => {}), { code: -1, message: 'bridge timeout', data: null }],
])('the wait for the host ends with %s', async (_title, answer, result) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const ended = withBridgeTimeout(answer())
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await ended).toEqual(result)
})
