/*
 * Runs the language switch and the no-text report against a fake socket and fake timers, so that
 * minutes of waiting pass at once. `requests` keeps only the text messages sent, as audio goes out
 * in binary, and `answer` plays the service.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestBrowser, TestSocket } from '../../testing/testMeeting.ts'
import { pcmFrameRms } from './frameStats.ts'
import { createLanguageSync } from './languageSync.ts'
import { connectMeetingSocket, dropMeetingSocket, sendPcmFrame } from './meetingSocket.ts'
import { createTranscriptWatchdog, TRANSCRIPT_NO_RESULT_MS } from './transcriptWatchdog.ts'

const onApplied = vi.fn()
const onFailed = vi.fn()

beforeEach(async () => {
  vi.useFakeTimers()
  openTestBrowser()
  await connectMeetingSocket({ baseUrl: 'ws://a/' })
})
// The socket is module state and would outlive the test. It is dropped while the stubbed globals
// still stand, because closing reads `WebSocket.OPEN`.
afterEach(() => {
  dropMeetingSocket()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.clearAllMocks()
  vi.useRealTimers()
})

const requests = () => TestSocket.current.sent.filter(each => typeof each === 'string')
const answer = (type: string, languageSeq: number) => TestSocket.current.say({ code: 200, type, languageSeq })

test('a switch is asked for three times, and only its own answer counts', () => {
  const sync = createLanguageSync({ initialLang: 'en', onApplied, onFailed })
  sync.request('de')
  sync.request('de')
  sync.request('ja')
  expect(requests()).toHaveLength(2)
  answer('languageChanged', 1)
  expect(onApplied).not.toHaveBeenCalled()
  // The waits are 5 s, then 1 s, 5 s, 2 s and 5 s, so the third attempt fails after 18 s. One
  // request for `de` and three for `ja` make four.
  vi.advanceTimersByTime(60_000)
  expect(requests()).toHaveLength(4)
  expect(onFailed).toHaveBeenCalledExactlyOnceWith(
    'ja',
    expect.objectContaining({ fromLang: 'en', attempts: 3, reason: 'ack_timeout' }),
  )
  sync.request('fr')
  answer('languageChanged', 3)
  expect(onApplied).toHaveBeenCalledExactlyOnceWith('fr', expect.objectContaining({ attempts: 1 }))
  expect(sync.getAppliedLang()).toBe('fr')
})

test('after a new connection sound waits until the language is set', async () => {
  const sync = createLanguageSync({ initialLang: '', onApplied, onFailed })
  sync.request('de')
  await connectMeetingSocket({ baseUrl: 'ws://b/' })
  sync.onConnected()
  sendPcmFrame(new ArrayBuffer(4))
  // This one is the language request; the frame is held until the answer releases it.
  expect(TestSocket.current.sent).toHaveLength(1)
  answer('languageChanged', 1)
  expect(TestSocket.current.sent).toHaveLength(2)
  // The first language is nothing that the user has switched.
  expect(onApplied).not.toHaveBeenCalled()
})

test('a recording without any text is reported once, and the first text of each', () => {
  const emit = vi.fn()
  const watchdog = createTranscriptWatchdog({
    isRecording: () => true,
    isConnected: () => true,
    isPaused: () => false,
    emit,
  })
  watchdog.reset()
  watchdog.onConnected()
  // 16384 / 32768 is 0.5, and squaring removes the sign, so the peak is 0.5.
  watchdog.noteFrame(new Int16Array([16384, -16384]), true)
  vi.advanceTimersByTime(TRANSCRIPT_NO_RESULT_MS - 1)
  watchdog.onConnected()
  expect(emit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(TRANSCRIPT_NO_RESULT_MS)
  expect(emit).toHaveBeenCalledExactlyOnceWith(
    'transcript_no_result',
    expect.objectContaining({ connectedSeconds: 180, framesSent: 1, voicedFrames: 1, peakRms: 0.5 }),
  )
  watchdog.onTranscript('late')
  watchdog.reset()
  watchdog.onConnected()
  // The blank text and the `a` together give one `first_transcript`; the other one comes from
  // `late`.
  watchdog.onTranscript(' ')
  watchdog.onTranscript('a')
  vi.advanceTimersByTime(TRANSCRIPT_NO_RESULT_MS)
  expect(emit.mock.calls.map(([event]) => event)).toEqual([
    'transcript_no_result',
    'first_transcript',
    'first_transcript',
  ])
  // Without the check for length this would be 0 / 0, so `NaN`.
  expect(pcmFrameRms(new Int16Array())).toBe(0)
})
