import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { buildCaptureGraph, createAudioContext } from './captureGraph.ts'
import { AudioRecorder } from './recorder.ts'

let recorder: AudioRecorder
let microphones: MediaStreamTrack[]
/** Opens the next microphone. */
let openMicrophone: () => Promise<MediaStream>
let frames: number

beforeEach(async () => {
  // Without it, browsers play and process no sound.
  await userEvent.click(document.body)
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('OrvikDesktop')
  microphones = []
  openMicrophone = async () => tone()
  frames = 0
  const devices = navigator.mediaDevices
  vi.spyOn(devices, 'getUserMedia').mockImplementation(async () => {
    const stream = await openMicrophone()
    microphones.push(...stream.getTracks())
    return stream
  })
  vi.spyOn(devices, 'getDisplayMedia').mockImplementation(async () => tone())
  plugIn('first')
  recorder = new AudioRecorder({
    onChange() {},
    onFrame: () => frames++,
    onSilencePause() {},
    onMicDisconnect() {},
    transcriptProgress: () => undefined,
  })
})
afterEach(async () => {
  await recorder.stop()
  vi.restoreAllMocks()
})

function tone(): MediaStream {
  const context = new AudioContext()
  const destination = context.createMediaStreamDestination()
  const sound = new OscillatorNode(context)
  sound.connect(destination)
  sound.start()
  return destination.stream
}

/** Makes another microphone the computer's own. */
function plugIn(groupId: string) {
  const device = { kind: 'audioinput', deviceId: 'default', groupId } as MediaDeviceInfo
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([device])
  navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
}

async function expectSound() {
  const before = frames
  await expect.poll(() => frames).toBeGreaterThan(before + 2)
}

test('a pause holds while another microphone is being opened, and the recording goes on after it', async () => {
  expect(await recorder.start(null)).toEqual({ ok: true, hasSystemAudio: true })
  await expectSound()
  let plugged = () => {}
  openMicrophone = () =>
    new Promise(resolve => {
      plugged = () => resolve(tone())
    })
  plugIn('second')
  await expect.poll(() => vi.mocked(navigator.mediaDevices.getUserMedia).mock.calls.length).toBe(2)
  recorder.pause()
  plugged()
  await expect.poll(() => microphones.map(({ readyState }) => readyState)).toEqual(['ended', 'ended'])
  expect(recorder.status).toBe('PAUSED')
  openMicrophone = async () => tone()
  expect(recorder.resume()).toBe(false)
  expect(await recorder.start(null)).toMatchObject({ ok: true })
  await expectSound()
  await recorder.stop()
  expect(recorder.getRecordingData().filter(({ size }) => size > 0)).toHaveLength(2)
})

test('the sound of the computer alone does not go on for a microphone that was unplugged in a pause', async () => {
  await recorder.start(null)
  await expectSound()
  recorder.pause()
  expect(recorder.resume()).toBe(true)
  recorder.pause()
  microphones[0].stop()
  expect(recorder.resume()).toBe(false)
})

test('a voice that is heard on the right side only is written down', async () => {
  const context = await createAudioContext()
  const destination = context.createMediaStreamDestination()
  const sides = new ChannelMergerNode(context, { numberOfInputs: 2 })
  const voice = new OscillatorNode(context)
  voice.connect(sides, 0, 1).connect(destination)
  voice.start()
  let loudest = 0
  const graph = buildCaptureGraph(context, destination.stream, null, samples => {
    loudest = Math.max(loudest, ...samples)
  })
  await expect.poll(() => loudest).toBeGreaterThan(0.1)
  graph.close()
})
