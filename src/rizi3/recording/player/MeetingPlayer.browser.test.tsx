import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { MeetingPlayer } from './MeetingPlayer.tsx'
import {
  getMeetingPlayback,
  PlaybackStatus,
  pauseMeetingPlayback,
  playMeetingAudio,
} from './meetingPlayer.ts'

afterEach(() => vi.restoreAllMocks())

/** Ten seconds of silence. */
function silence(name: string): string {
  const samples = 80_000
  const file = new DataView(new ArrayBuffer(44 + samples))
  const write = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries()) file.setUint8(at + index, letter.charCodeAt(0))
  }
  write(0, 'RIFF')
  file.setUint32(4, 36 + samples, true)
  write(8, 'WAVEfmt ')
  for (const [at, value] of [
    [16, 16],
    [24, 8000],
    [28, 8000],
    [40, samples],
  ])
    file.setUint32(at, value, true)
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ])
    file.setUint16(at, value, true)
  write(36, 'data')
  new Uint8Array(file.buffer, 44).fill(128)
  return `${URL.createObjectURL(new Blob([file], { type: 'audio/wav' }))}#${name}`
}

test('what the browser cannot play is marked and skipped, and the sound goes on while another tab is read', async () => {
  const emit = vi.spyOn(hostBus, 'emit')
  const amr = URL.createObjectURL(new Blob(['#!AMR-WB\n..']))
  const files = [amr, silence('1'), silence('2')].map(url => ({ url }))
  const player = (isHidden: boolean, shown = files) => (
    <MeetingPlayer cardId="card" files={shown} isHidden={isHidden} />
  )
  const page = await render(player(false))
  const [first, , third] = page.getByRole('listitem').getByRole('button').all()
  await expect.element(first).toHaveAttribute('aria-disabled', 'true')
  expect(emit.mock.calls.map(([, value]) => value)).toMatchObject([
    { stage: 'playback_failed', reason: 'unsupported_format', phase: 'probe' },
  ])
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  await expect.poll(() => getMeetingPlayback()?.playStatus).toBe(PlaybackStatus.PLAYING)
  expect(getMeetingPlayback()?.url).toBe(files[1].url)
  ;(first.element() as HTMLElement).click()
  expect(getMeetingPlayback()?.url).toBe(files[1].url)
  await page.rerender(player(true))
  const before = getMeetingPlayback()!.currentTime
  await expect.poll(() => getMeetingPlayback()!.currentTime).toBeGreaterThan(before)
  await page.rerender(player(false))
  await third.click()
  await expect.poll(() => getMeetingPlayback()?.playStatus).toBe(PlaybackStatus.PLAYING)
  // It has been uploaded meanwhile.
  const uploaded = { url: 'https://a/3' }
  await page.rerender(player(false, [files[0], files[1], uploaded]))
  expect(getMeetingPlayback()).toMatchObject({ url: uploaded.url, playStatus: PlaybackStatus.PLAYING })
  await page.unmount()
  expect(getMeetingPlayback()).toBeNull()
})

test('keys move a recording while it plays', async () => {
  const page = await render(<MeetingPlayer cardId="card" files={[{ url: silence('1') }]} isHidden={false} />)
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  const time = () => getMeetingPlayback()?.currentTime
  await expect.poll(time).toBeGreaterThan(1)
  ;(page.getByRole('slider').element() as HTMLElement).focus()
  await userEvent.keyboard('{Home}')
  await expect.poll(time).toBeLessThan(1)
  await page.unmount()
})

test('a recording that is paused while it loads stays quiet', async () => {
  const file = { url: silence('1') }
  const loading = playMeetingAudio('card', file, [file])
  pauseMeetingPlayback()
  await loading
  expect(getMeetingPlayback()).toBeNull()
})

test('a recording of unknown length goes on where it was paused', async () => {
  vi.spyOn(HTMLMediaElement.prototype, 'duration', 'get').mockReturnValue(Number.POSITIVE_INFINITY)
  const page = await render(<MeetingPlayer cardId="card" files={[{ url: silence('1') }]} isHidden={false} />)
  const time = () => getMeetingPlayback()!.currentTime
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('Play')
  await expect.poll(() => getMeetingPlayback()?.playStatus).toBe(PlaybackStatus.PLAYING)
  await expect.poll(time).toBeGreaterThan(0.5)
  await press('Pause')
  await expect.poll(() => getMeetingPlayback()?.playStatus).toBe(PlaybackStatus.PAUSED)
  const paused = time()
  await press('Play')
  await expect.poll(() => getMeetingPlayback()?.playStatus).toBe(PlaybackStatus.PLAYING)
  expect(time()).toBeGreaterThanOrEqual(paused)
  await page.unmount()
})
