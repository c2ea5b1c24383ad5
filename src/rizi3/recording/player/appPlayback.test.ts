import { afterEach, expect, test, vi } from 'vitest'
import { hostBus } from '../../shell/bus/hostBus.ts'
import {
  followAppPlayback,
  getMeetingPlayback,
  PlaybackStatus,
  pauseMeetingPlayback,
  playMeetingAudio,
  stopMeetingPlayback,
} from './meetingPlayer.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test("the card shows how the native app's player stands, but nothing that is older than the last request", () => {
  vi.stubGlobal('navigator', { userAgent: 'Orvik' })
  vi.spyOn(hostBus, 'emit').mockReturnValue()
  const on = vi.spyOn(hostBus, 'on')
  const file = { url: 'https://a/1' }
  const end = followAppPlayback('card', () => [file])
  const receive = on.mock.calls.find(([event]) => event === 'editor.aiMeeting.playbackStatus')![1]
  const tell = (playStatus: number | string, change = {}) => {
    receive({ cardId: 'card', url: file.url, playStatus, currentTime: '3', duration: 9, ...change } as never)
    return getMeetingPlayback()?.playStatus
  }
  const { PLAYING, PAUSED, STOPPED } = PlaybackStatus
  expect([tell(PLAYING, { url: 'https://a/other' }), tell(PLAYING, { cardId: 'other' })]).toEqual([
    undefined,
    undefined,
  ])
  // The app's own buttons have started it.
  expect(tell(String(PLAYING))).toBe(PLAYING)
  expect(getMeetingPlayback()).toMatchObject({ currentTime: 3, duration: 9 })
  pauseMeetingPlayback()
  expect([tell(PLAYING, { currentTime: 4 }), getMeetingPlayback()?.currentTime, tell(PAUSED)]).toEqual([
    PLAYING,
    3,
    PAUSED,
  ])
  stopMeetingPlayback()
  expect([tell(PLAYING), tell(STOPPED), tell(PLAYING)]).toEqual([undefined, undefined, PLAYING])
  stopMeetingPlayback()
  void playMeetingAudio('card', file, [file])
  expect(tell(PLAYING)).toBe(PLAYING)
  end()
})
