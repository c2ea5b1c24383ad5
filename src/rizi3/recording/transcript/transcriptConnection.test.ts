/*
 * Plays closes, silence and a slow network to the connection, on a fake socket and fake timers,
 * and counts the sockets that were opened. Each test begins with one open connection, and `isLost`
 * holds what the connection reported last. The later tests call the socket module directly, which
 * shares its one socket with the connection.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as tokens from '../../shell/services/tokenRefresh.ts'
import { openTestBrowser, TestSocket } from '../../testing/testMeeting.ts'
import { countCloseCode } from './closeCodes.ts'
import {
  connectMeetingSocket,
  dropMeetingSocket,
  holdAudioUplink,
  onMeetingMessage,
  onTranscriptMessage,
  releaseAudioUplink,
  sendPcmFrame,
} from './meetingSocket.ts'
import { TranscriptConnection } from './transcriptConnection.ts'

let connection: TranscriptConnection
let isLost = false

beforeEach(async () => {
  vi.useFakeTimers()
  openTestBrowser()
  isLost = false
  connection = new TranscriptConnection({
    cardId: 'card',
    reports: { scene: 'test', prefix: 'Transcript' },
    handshakeLimit: 8000,
    docLocalId: 'memo',
    elapsedSeconds: () => 100,
    connectLanguage: () => 'en',
    sentences: () => [],
    onConnected() {},
    setConnectionLost: lost => (isLost = lost),
    record() {},
  })
  await connection.open('initial-connect-failed')
})
afterEach(() => {
  connection.dispose()
  dropMeetingSocket()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** How many connections there were after the service had closed each one right after it had opened. */
async function connectionsAfter(code: number, closes: number): Promise<number> {
  for (let close = 0; close < closes; close++) {
    const count = TestSocket.opened.length
    TestSocket.current.drop(code)
    // Stops waiting as soon as a new socket appears. The next close then comes long before the 8 s
    // after which a silent connection counts as good.
    for (let time = 0; time < 31_000 && TestSocket.opened.length === count; time += 500)
      await vi.advanceTimersByTimeAsync(500)
  }
  return TestSocket.opened.length
}

// With nine closes ten connections are the most possible, which 1006 reaches. Code 4500 allows the
// first connection and three retries, and 4503 runs out of time one connection earlier than 1006.
test.each([
  [4001, 1],
  [4400, 1],
  [4500, 4],
  [4503, 9],
  [1006, 10],
])('after close code %d it connects %d times at most', async (code, most) => {
  expect(await connectionsAfter(code, 9)).toBe(most)
  // The service has closed on purpose with the first one: nothing is said of it.
  expect(isLost).toBe(code !== 4001)
})

test('an expired token is renewed once', async () => {
  const renew = vi.spyOn(tokens, 'tokenRefresh').mockResolvedValue('new')
  // The first 4401 leads to a refresh and a second connection; the next 4401 gives up, so the
  // third close changes nothing.
  expect(await connectionsAfter(4401, 3)).toBe(2)
  expect(renew).toHaveBeenCalledTimes(1)
})

test.each([
  ['as soon as the service speaks', () => TestSocket.current.say({ code: 100 }), 0],
  ['in silence, once it has stayed open', () => {}, 8000],
])('a connection counts as recovered %s', async (_when, answer, wait) => {
  TestSocket.current.drop(1006)
  await vi.advanceTimersByTimeAsync(1000)
  expect(TestSocket.opened).toHaveLength(2)
  expect(isLost).toBe(true)
  answer()
  // Even a wait of 0 is needed: `reconnect` goes on after its verdict only once pending promises
  // have run.
  await vi.advanceTimersByTimeAsync(wait)
  expect(isLost).toBe(false)
  expect(connection.finish()).toBe(true)
})

test('a slow network holds no more sound than the limit, and what waits at the stop is lost', () => {
  // 14 s of sound at 32,000 bytes a second. One more frame makes 480,000 bytes, which still fits;
  // the frame after that would make 512,000.
  TestSocket.current.bufferedAmount = 16_000 * 2 * 14
  expect(connection.sendFrame(new Int16Array(16_000))).toBe(true)
  TestSocket.current.bufferedAmount += 32_000
  expect(connection.sendFrame(new Int16Array(16_000))).toBe(false)
  // Lost are the 1 s that was dropped and the 15 s still in the buffer: 16 s of the 100 s
  // recorded.
  expect(connection.finish()).toBe(false)
})

test('sound that waits for a language goes out in order', () => {
  holdAudioUplink()
  for (const value of [1, 2]) sendPcmFrame(new Int16Array([value]).buffer)
  expect(TestSocket.current.sent).toEqual([])
  releaseAudioUplink()
  expect(TestSocket.current.sent).toEqual([new Int16Array([1]).buffer, new Int16Array([2]).buffer])

  holdAudioUplink()
  // More than may wait: no answer comes any more.
  for (let second = 0; second < 16; second++) sendPcmFrame(new ArrayBuffer(32_000))
  // The sixteenth frame brings the held sound to 512,000 bytes, over the limit, so all sixteen go
  // out behind the two from before.
  expect(TestSocket.current.sent).toHaveLength(2 + 16)
})

test('the address keeps what the host has put into it, and a draft has no target', async () => {
  await connectMeetingSocket({ baseUrl: 'ws://a/?lang=de&standalone=1', cardId: 'c', token: 't' })
  expect(TestSocket.current.url).toBe('ws://a/?lang=de&standalone=1&token=t&localId=&cardId=c&userId=&orgId=')
  await connectMeetingSocket({
    baseUrl: 'ws://a/?standalone=1',
    recordingDraft: true,
    targetType: 'x',
    title: 'T',
  })
  // `recordingDraft` follows `orgId` directly, so the `targetType` that was passed in has been
  // left out.
  expect(TestSocket.current.url).toMatch(/&orgId=&recordingDraft=1&title=T$/)
})

test('two calls for one address share its socket, and a listener that throws stops no other', async () => {
  const count = TestSocket.opened.length
  const options = { baseUrl: 'ws://b/' }
  // The second call finds the socket still connecting to the same address and gets the same
  // promise.
  expect(await Promise.all([connectMeetingSocket(options), connectMeetingSocket(options)])).toEqual([
    true,
    true,
  ])
  expect(TestSocket.opened).toHaveLength(count + 1)
  const heard = vi.fn()
  const ends = [
    onMeetingMessage(() => {
      throw new Error('no')
    }),
    onTranscriptMessage(heard),
  ]
  TestSocket.current.say({ code: 102, text: 'a' })
  for (const end of ends) end()
  expect(heard).toHaveBeenCalledTimes(1)
})

test('close codes are counted in few buckets', () => {
  const counts = {}
  for (const key of [4402, 1000, 4503, 'handshake_timeout']) countCloseCode(counts, key)
  // 4402 and 1000 have no bucket of their own and meet in `other`.
  expect(counts).toEqual({ other: 2, 4503: 1, handshake_timeout: 1 })
})
