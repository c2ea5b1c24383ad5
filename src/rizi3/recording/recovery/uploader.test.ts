import { afterEach, expect, test, vi } from 'vitest'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openTestBrowser, testCard } from '../../testing/testMeeting.ts'
import type { RecordingSessionMeta } from '../storage/recordingFiles.ts'
import { callOpfsWorker } from '../storage/workerChannel.ts'
import { uploadMeetingSound } from '../upload/meetingUpload.ts'
import { startRecoveryUploader } from './uploader.ts'

const block = vi.hoisted(() => ({ current: null as unknown }))
vi.mock('../storage/workerChannel.ts', () => ({ callOpfsWorker: vi.fn() }))
vi.mock('../upload/meetingUpload.ts', () => ({ uploadMeetingSound: vi.fn() }))
vi.mock('../card/cardBlock.ts', async importActual => ({
  ...(await importActual<object>()),
  cardBlockIn: () => block.current,
}))

afterEach(() => {
  useEditorStore.setState({ provider: null, compatBlocked: false })
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** A card in an open memo, and a recording of it on this device. */
function openCard() {
  vi.useFakeTimers()
  openTestBrowser()
  vi.stubGlobal('window', new EventTarget())
  const provider = { isSynced: false, hasUnsyncedChanges: false }
  useEditorStore.setState({ provider: provider as never })
  const card = testCard()
  block.current = card
  const owner = { userId: 'anna', docLocalId: 'memo' }
  const meta = { ...owner, cardId: 'card', lang: 'en', noteContent: '', state: 'pending' }
  const files = [{ name: 'segment-1.webm', size: 1 }]
  const recording = { dir: 'card__1', files, meta: meta as RecordingSessionMeta, owner }
  return { card, provider, owner, recording }
}

test('a recording waits until its memo can be written, and stays on the device until the server knows where its sound is', async () => {
  const { card, provider, owner, recording } = openCard()
  const steps: string[] = []
  let isReadable = false
  vi.mocked(callOpfsWorker).mockImplementation(async op => {
    if (op === 'readFile') return { file: new Blob(['a']), owner } as never
    if (op !== 'list') steps.push(op)
    else if (!isReadable) throw new Error('The file store is busy')
    return [recording] as never
  })
  vi.mocked(uploadMeetingSound).mockImplementation(async () => {
    steps.push('upload')
    provider.hasUnsyncedChanges = true
    return { status: 'success', downloadUrl: ['https://a/2'] }
  })

  vi.mocked(uploadMeetingSound).mockImplementationOnce(async () => {
    steps.push('refused')
    useEditorStore.setState({ compatBlocked: true })
    throw new Error('The host is busy')
  })

  const end = startRecoveryUploader(null as never)
  await vi.advanceTimersByTimeAsync(500)
  isReadable = true
  await vi.advanceTimersByTimeAsync(5000)
  expect(steps).toEqual([])
  card.write({ audioFiles: [{ url: 'https://a/1' }] })
  provider.isSynced = true
  useEditorStore.setState({ compatBlocked: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(steps).toEqual([])
  useEditorStore.setState({ compatBlocked: false })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(steps.splice(0)).toEqual(['refused'])
  useEditorStore.setState({ compatBlocked: false })
  await vi.advanceTimersByTimeAsync(5000)
  expect(steps).toEqual(['upload'])
  expect(card.attributes().audioFiles).toMatchObject([{ url: 'https://a/1' }, { url: 'https://a/2' }])
  provider.hasUnsyncedChanges = false
  await vi.advanceTimersByTimeAsync(5000)
  expect(steps).toEqual(['upload', 'saveMeta', 'discardRecording'])
  end()
})

test.each([
  ['has a summary written', '', undefined],
  ['leaves the summary alone that colleagues have by now', 'We move.', 'archive'],
])('a recording that broke off %s', async (_name, summaryContent, purpose) => {
  const { card, provider, owner, recording } = openCard()
  provider.isSynced = true
  card.write({ summaryContent })
  vi.mocked(callOpfsWorker).mockImplementation(
    async op => (op === 'readFile' ? { file: new Blob(['a']), owner } : [recording]) as never,
  )
  vi.mocked(uploadMeetingSound).mockReset().mockResolvedValue({ status: 'success' })
  const end = startRecoveryUploader(null as never)
  await vi.advanceTimersByTimeAsync(500)
  end()
  expect(vi.mocked(uploadMeetingSound).mock.calls.map(([sound]) => sound.purpose)).toEqual([purpose])
})
