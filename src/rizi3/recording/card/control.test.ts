import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { asRecorder, openTestBrowser, TestRecorder, TestSocket, testCard } from '../../testing/testMeeting.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { assignTranscriptSpeaker } from '../speakers/assignSpeakers.ts'
import { currentRecordingOwner } from '../storage/localRecordings.ts'
import { callOpfsWorker } from '../storage/workerChannel.ts'
import { readSentences } from '../transcript/cardTranscript.ts'
import { onUploadOfApp } from '../upload/meetingUpload.ts'
import { cardPhase } from './cardState.ts'
import { MeetingCardControl } from './control.ts'

vi.mock('../storage/workerChannel.ts', () => ({ callOpfsWorker: vi.fn(async () => undefined) }))
vi.mock('./serverRequests.ts', () => ({
  requestSummaryRetry: async () => ({ code: 0 }),
  annotateVoiceprint() {},
}))
vi.mock('../storage/rememberedCards.ts', () => ({
  rememberedCards: { remember: async () => {}, forget: async () => {} },
}))

let control: MeetingCardControl | undefined
let recorder: TestRecorder

beforeEach(() => {
  vi.useFakeTimers()
  openTestBrowser()
})
afterEach(async () => {
  control?.dispose()
  await vi.advanceTimersByTimeAsync(0)
  vi.mocked(callOpfsWorker).mockReset().mockResolvedValue(undefined)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

function open(attributes?: Partial<MeetingCardAttributes>) {
  const block = testCard(attributes)
  control = new MeetingCardControl(block, options => {
    recorder = new TestRecorder(options)
    return asRecorder(recorder)
  })
  return {
    card: control,
    block,
    texts: () => readSentences(block.document, 'card', null).map(({ text }) => text),
  }
}

const sentence = (text: string, speakAt = 0) => ({ code: 102, segmentId: text, text, speakAt })

type Emitted = { mock: { calls: unknown[][] } }

/** What the host has heard of the card's recording. */
function statusesIn({ mock }: Emitted) {
  const reports = mock.calls.filter(([event]) => event === 'editor.record.aiMeetingStatus')
  return reports.map(([, report]) => {
    const { status, toastType } = report as { status: string; toastType?: string }
    return toastType ? `${status} ${toastType}` : status
  })
}

const listen = vi.spyOn(hostBus, 'on')
// The page listens for results once.
onUploadOfApp(() => {})
const receiveResult = listen.mock.calls[0][1]

async function answerUpload(result: object) {
  receiveResult({ cardId: 'card', ...result } as never)
  await vi.advanceTimersByTimeAsync(0)
}

/** How the recording was left on the device. */
function finalState() {
  const finish = vi.mocked(callOpfsWorker).mock.calls.find(([op]) => op === 'finish')
  return (finish?.[1] as { meta: { state: string } } | undefined)?.meta.state
}

test('whoever leaves the page tells the others, and leaves the last words, before the connection ends', async () => {
  const { card, block, texts } = open()
  await card.handleStart()
  recorder.hear(10)
  TestSocket.current.say({ ...sentence('half a'), code: 101 })
  beforeLeaving.emit('page ends')
  expect(block.attributes()).toMatchObject({ recordingStatus: 'STOPPED', recordEndTime: null })
  expect(texts()).toEqual(['half a'])
})

test('a meeting is written down as it is said, with its last words, and leaves only its sound to upload', async () => {
  const { card, block, texts } = open()
  await card.handleStart()
  expect(block.attributes()).toMatchObject({ recordingStatus: 'RECORDING', recordEndTime: null })
  recorder.hear(60)
  TestSocket.current.say(sentence('one'))
  TestSocket.current.say({ ...sentence('two and'), code: 101 })
  expect(card.view.interim).toHaveLength(1)
  await card.handleStop()
  expect(texts()).toEqual(['one', 'two and'])
  expect(TestSocket.current.closedWith).toEqual({ code: 1000, reason: 'generate' })
  expect(block.attributes().recordingStatus).toBe('STOPPED')
  expect(block.attributes().recordEndTime).not.toBeNull()
  expect(finalState()).toBe('archive-pending')
})

test('a voice that is named during the meeting keeps its name, and one sentence that was corrected names nobody else', async () => {
  // Another recording has voices of its own.
  const earlier = { ...sentence('zero'), speaker: 'Speaker 1', userId: 'Bo', userName: 'Bo' }
  const { card, block } = open({ recordStartTime: 1, transcriptContent: JSON.stringify([earlier]) })
  await card.handleStart()
  const say = (text: string, speaker: string) => TestSocket.current.say({ ...sentence(text), speaker })
  const sentences = () => readSentences(block.document, 'card', null)
  say('one', 'Speaker 1')
  say('two', 'Speaker 2')
  const name = (at: number, id: string, onlyThis: boolean) =>
    assignTranscriptSpeaker(block, card.transcript(), sentences()[at], { id, label: id }, onlyThis)
  expect(sentences().map(({ userName }) => userName)).toEqual(['Bo', undefined, undefined])
  name(1, 'Anna', false)
  name(2, 'Mei', true)
  say('three', 'Speaker 1')
  say('four', 'Speaker 2')
  expect(sentences().map(({ userName }) => userName)).toEqual(['Anna', 'Anna', 'Mei', 'Anna', undefined])
})

test('a card that others have taken for broken off while its recorder was offline says again that it records', async () => {
  const { card, block } = open()
  await card.handleStart()
  block.write({ recordingStatus: 'STOPPED', recordEndTime: 2 })
  card.followBlock()
  expect(block.attributes()).toMatchObject({ recordingStatus: 'RECORDING', recordEndTime: null })
  await card.handleStop()
  card.followBlock()
  expect(block.attributes().recordingStatus).toBe('STOPPED')
})

test('whoever records hears that the card was deleted', async () => {
  const { card, block } = open()
  const emit = vi.spyOn(hostBus, 'emit')
  await card.handleStart()
  block.isDeleted = () => true
  card.dispose()
  const toasts = emit.mock.calls.filter(([event]) => event === 'editor.show.toast')
  expect(toasts).toMatchObject([[expect.anything(), { title: expect.stringContaining('deleted') }]])
})

test('when the sound of a finished meeting can not be uploaded, the card says so until it is', async () => {
  const { card, block } = open({ recordStartTime: 1, recordEndTime: 2, summaryContent: 'Done' })
  const report = { dir: 'card__1', purpose: 'archive' } as const
  card.summary.handleRecoveryStatus({ ...report, type: 'failed', retryable: true })
  block.write({ summaryContent: 'Corrected' })
  card.summary.handleSummary()
  expect(card.summary.view.error).toContain('still on this device')
  card.summary.handleRecoveryStatus({ ...report, type: 'completed' })
  expect(card.summary.view.error).toBeNull()
})

test('what the live transcript misses has the summary written from the sound', async () => {
  const { card } = open()
  await card.handleStart()
  recorder.hear(10)
  TestSocket.opensAtOnce = false
  TestSocket.current.drop(1006)
  expect(card.view.isConnectionLost).toBe(true)
  recorder.hear(2)
  TestSocket.opensAtOnce = true
  await vi.advanceTimersByTimeAsync(1000)
  TestSocket.current.say({ code: 100 })
  await vi.advanceTimersByTimeAsync(0)
  expect(card.view.isConnectionLost).toBe(false)
  recorder.hear(10)
  await card.handleStop()
  expect(TestSocket.current.closedWith?.reason).toBe('end')
  expect(finalState()).toBe('pending')
})

test('a start that fails takes nothing away, and frees the microphone for other tabs', async () => {
  const before = { summaryContent: 'Old', recordStartTime: 1, recordEndTime: 2 }
  const { card, block } = open({ ...before, transcriptContent: JSON.stringify([sentence('old')]) })
  const emit = vi.spyOn(hostBus, 'emit')
  TestRecorder.failsWith = 'NotAllowedError'
  expect(await card.handleStart()).toBe(false)
  expect(block.attributes()).toMatchObject(before)
  expect(readSentences(block.document, 'card', block.attributes().transcriptContent)).toHaveLength(1)
  expect(card.view.notice).toBe('MIC_PERMISSION_DENIED')
  expect(card.isRecording).toBe(false)
  expect(statusesIn(emit)).toEqual([])
  TestRecorder.failsWith = null
  expect(await card.handleStart()).toBe(true)
  expect(block.attributes()).toMatchObject({ summaryContent: '', recordEndTime: null })
})

test('a recording that broke off is gone on with, and a finished one gives way', async () => {
  for (const [recordEndTime, kept] of [
    [null, ['old']],
    [2, []],
  ] as const) {
    const transcriptContent = JSON.stringify([sentence('old')])
    const { card, block, texts } = open({ recordStartTime: 1, recordEndTime, transcriptContent })
    await card.handleStart()
    expect(texts()).toEqual(kept)
    expect(block.attributes().recordStartTime === 1).toBe(recordEndTime === null)
    card.dispose()
    await vi.advanceTimersByTimeAsync(0)
  }
})

test('a recording does not wait for a slow transcript service', async () => {
  const { card } = open()
  TestSocket.opensAtOnce = false
  const start = card.handleStart()
  await vi.advanceTimersByTimeAsync(1000)
  expect(await start).toBe(true)
  recorder.hear(1)
  TestSocket.current.open()
  recorder.hear(9)
  expect(TestSocket.current.sent).toHaveLength(9)
  await card.handleStop()
  expect(finalState()).toBe('pending')
})

test('a card that may not start leaves the one that records alone, and the app waits until that is stored', async () => {
  const { held } = openTestBrowser()
  const emit = vi.spyOn(hostBus, 'emit')
  const isWaiting = () =>
    emit.mock.calls.findLast(([event]) => event === 'memo:recording:quit-register')?.[1] as {
      enabled: boolean
    }
  const { card } = open()
  await card.handleStart()
  recorder.hear(1)
  const other = new MeetingCardControl({ ...testCard(), cardId: 'other', isOtherCardRecording: () => true })
  expect(await other.handleStart()).toBe(false)
  other.dispose()
  expect([...held]).toContain('orvik-memo-recording-tab')

  let store = () => {}
  vi.mocked(callOpfsWorker).mockReturnValue(new Promise(resolve => (store = () => resolve(undefined))))
  void card.handleStop()
  await vi.advanceTimersByTimeAsync(0)
  expect(isWaiting().enabled).toBe(true)
  store()
  await vi.advanceTimersByTimeAsync(0)
  expect(isWaiting().enabled).toBe(false)
  expect([...held]).not.toContain('orvik-memo-recording-tab')
})

test('a stop during the start cancels it', async () => {
  const { card } = open()
  const start = card.handleStart()
  card.applyHostRecordingStatus('STOPPED')
  expect(await start).toBe(false)
  expect(card.isRecording).toBe(false)
})

test('without the file store the sound is uploaded from memory, again until it has arrived', async () => {
  vi.mocked(callOpfsWorker).mockRejectedValue(new Error('refused'))
  const emit = vi.spyOn(hostBus, 'emit')
  const uploads = () =>
    emit.mock.calls.flatMap(([event, upload]) => (event === 'editor.upload.audio' ? [upload] : []))
  const { card, block } = open()
  await card.handleStart()
  recorder.hear(5)
  await card.handleStop()
  await vi.advanceTimersByTimeAsync(0)
  expect(uploads()).toMatchObject([{ cardId: 'card', purpose: 'archive', audioBase64: ['AAAAAAA='] }])
  await answerUpload({ status: 'failed' })
  block.write({ summaryContent: 'Old' })
  card.summary.view.retryUpload!()
  await vi.advanceTimersByTimeAsync(0)
  expect(uploads()[1]).toMatchObject({ purpose: 'archive' })
  expect(block.attributes().summaryContent).toBe('Old')
  await answerUpload({ status: 'failed' })
  void card.summary.retrySummary()
  await vi.advanceTimersByTimeAsync(0)
  expect(uploads()).toHaveLength(3)
  expect(block.attributes().summaryContent).toBe('')
  await answerUpload({
    status: 'success',
    summaryBusinessSucceeded: false,
    downloadUrl: ['https://a/1', '', 'https://a/1'],
  })
  expect(block.attributes().audioFiles).toEqual([{ url: 'https://a/1', source: 'client' }])
  expect(block.attributes().summaryContent).toBe('Old')
  void card.summary.retrySummary()
  await vi.advanceTimersByTimeAsync(0)
  expect(uploads()).toHaveLength(3)
})

test('a summary that is written again is awaited until it comes, also while the sound is being uploaded', async () => {
  const { card, block } = open({ recordStartTime: 1, recordEndTime: 2, summaryContent: 'Old' })
  const meta = { cardId: 'card', state: 'archive-pending' }
  const waiting = [{ dir: 'card__1', owner: currentRecordingOwner(), meta }]
  vi.mocked(callOpfsWorker).mockResolvedValue(waiting as never)
  await card.summary.retrySummary()
  card.summary.handleSummary()
  expect(card.summary.view).toMatchObject({ request: null, promisedAt: Date.now() })
  block.write({ summaryContent: 'New' })
  card.summary.handleSummary()
  expect(card.summary.view.promisedAt).toBeNull()
})

test('leaving the organisation stops the recording for good and deletes it, and the next one is reported', async () => {
  const emit = vi.spyOn(hostBus, 'emit')
  const { card, block } = open()
  await card.handleStart()
  recorder.hear(5)
  card.applyHostRecordingStatus('ABORTED')
  await vi.advanceTimersByTimeAsync(0)
  const operations = vi.mocked(callOpfsWorker).mock.calls.map(([op]) => op)
  expect(operations).toContain('discardRecording')
  expect(operations).not.toContain('finish')
  expect(TestSocket.current.closedWith?.reason).toBe('end')
  expect(block.attributes().recordingStatus).toBe('STOPPED')
  expect(cardPhase(block.attributes(), card.view, false)).toBe('finished')
  expect(emit.mock.calls.at(-1)).toMatchObject([
    'editor.record.aiMeetingStatus',
    { status: 'STOPPED', duration: 0 },
  ])
  expect(await card.handleStart()).toBe(true)
  expect(statusesIn(emit)).toEqual(['RECORDING', 'STOPPED', 'RECORDING'])
  expect(block.attributes().recordingStatus).toBe('RECORDING')
})

test('the native app is told to record only when the old transcript is gone, after an abort as well', async () => {
  vi.stubGlobal('navigator', { ...navigator, userAgent: 'Mobile Orvik/1.0' })
  vi.spyOn(hostBus, 'emitAsync').mockResolvedValue({ data: { granted: '1' } } as never)
  const { card, block, texts } = open({ recordStartTime: 1, recordEndTime: 2 })
  const write = () => card.transcript(false)!.push([sentence('x')])
  write()
  const heard: string[] = []
  vi.spyOn(hostBus, 'emit').mockImplementation((event: string) => {
    if (event === 'editor.record.aiMeetingStatus') heard.push(texts().join())
  })
  expect(await card.handleStart()).toBe(true)
  write()
  card.applyHostRecordingStatus('ABORTED')
  await vi.advanceTimersByTimeAsync(0)
  expect(await card.handleStart()).toBe(true)
  expect(heard).toEqual(['', 'x', ''])
  expect(block.attributes().recordingStatus).toBe('RECORDING')
})

test('a lost microphone is one report with its reason, and the recording goes on with another one', async () => {
  const emit = vi.spyOn(hostBus, 'emit')
  const { card } = open()
  await card.handleStart()
  recorder.loseMicrophone()
  expect(card.view).toMatchObject({ status: 'PAUSED', notice: 'MIC_DISCONNECTED' })
  await card.handleResume()
  expect(card.view).toMatchObject({ status: 'RECORDING', notice: null })
  expect(statusesIn(emit)).toEqual(['RECORDING', 'PAUSED MIC_DISCONNECTED', 'RECORDING'])
})

/** The app and the browser as they close, with a device that can't store anything. */
async function recordWithoutStorage() {
  vi.mocked(callOpfsWorker).mockRejectedValue(new Error('full'))
  const emit = vi.spyOn(hostBus, 'emit')
  const on = vi.spyOn(hostBus, 'on')
  const page = new EventTarget()
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page))
  const { card } = open()
  await card.handleStart()
  recorder.hear(5)
  const emitted = (event: string) =>
    emit.mock.calls.flatMap(([name, value]) => (name === event ? [value] : []))
  return {
    card,
    uploads: () => emitted('editor.upload.audio').length,
    /** What the app hears when it wants to quit. */
    answers: () => emitted('memo:recording:quit-complete').map(answer => (answer as { ok: boolean }).ok),
    isHeld: () => (emitted('memo:recording:quit-register').at(-1) as { enabled: boolean }).enabled,
    asksBeforeLeaving: () => !page.dispatchEvent(new Event('beforeunload', { cancelable: true })),
    goOnline() {
      Object.assign(navigator, { onLine: true })
      page.dispatchEvent(new Event('online'))
    },
    async quit(requestId: string) {
      const { token } = emitted('memo:recording:quit-register')[0] as { token: string }
      const ask = on.mock.calls.find(([event]) => event === 'memo:recording:prepare-quit')![1]
      ask({ token, requestId } as never)
      await vi.advanceTimersByTimeAsync(0)
    },
    answerUpload: (status: string) => answerUpload({ status }),
  }
}

test('the app and the browser ask before they close until the sound is stored or uploaded', async () => {
  const { quit, answers, answerUpload, uploads, isHeld, asksBeforeLeaving } = await recordWithoutStorage()
  await quit('1')
  expect([uploads(), answers()]).toEqual([1, []])
  await answerUpload('failed')
  expect([answers(), isHeld(), asksBeforeLeaving()]).toEqual([[false], true, true])
  // It is tried again by itself.
  await vi.advanceTimersByTimeAsync(5000)
  await answerUpload('success')
  expect([uploads(), isHeld(), asksBeforeLeaving()]).toEqual([2, false, false])
})

test('without a connection the app hears that the sound is not safe, also when its card is closed', async () => {
  const { card, quit, answers, answerUpload, asksBeforeLeaving, goOnline } = await recordWithoutStorage()
  Object.assign(navigator, { onLine: false })
  TestSocket.current.drop(1006)
  card.dispose()
  await quit('1')
  expect([answers(), asksBeforeLeaving()]).toEqual([[false], true])
  goOnline()
  await vi.advanceTimersByTimeAsync(0)
  await answerUpload('success')
  expect([answers(), asksBeforeLeaving()]).toEqual([[false], false])
})
