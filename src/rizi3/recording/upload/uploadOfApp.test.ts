import { afterEach, expect, test, vi } from 'vitest'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { openTestBrowser, testCard } from '../../testing/testMeeting.ts'
import { MeetingCardControl } from '../card/control.ts'

vi.mock('../storage/workerChannel.ts', () => ({ callOpfsWorker: async () => undefined }))

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('what the native app has recorded and uploaded joins its card', () => {
  openTestBrowser()
  vi.stubGlobal('navigator', { ...navigator, userAgent: 'Orvik' })
  const hear = vi.spyOn(hostBus, 'on')
  const block = testCard()
  const card = new MeetingCardControl(block)
  const receive = hear.mock.calls.find(([event]) => event === 'editor.meeting.generate.result')![1]
  const tell = (url: string, fields: object = {}) =>
    receive({ cardId: 'card', status: 'success', downloadUrl: [url], ...fields } as never)
  tell('https://a/other-card', { cardId: 'other' })
  tell('https://a/other-memo', { docLocalId: 'other' })
  tell('https://a/other-upload', { uploadRequestId: 'unknown' })
  tell('https://a/1')
  tell('https://a/2')
  tell('', { status: 'failed', errorMsg: 'No sound' })
  expect(block.attributes().audioFiles).toEqual([
    { url: 'https://a/1', source: 'client' },
    { url: 'https://a/2', source: 'client' },
  ])
  expect(card.summary.view.error).toBe('No sound')
  card.dispose()
})
