import { SETTINGS } from '../settings.ts'

/** Web Audio hands out blocks of 128 samples; they are gathered to frames of this many. */
const FRAME_SIZE = 4096

const FRAME_PROCESSOR = `registerProcessor('frames', class extends AudioWorkletProcessor {
  frame = new Float32Array(${FRAME_SIZE})
  filled = 0
  process([[samples]]) {
    if (!samples) return true
    this.frame.set(samples, this.filled)
    this.filled += samples.length
    if (this.filled < ${FRAME_SIZE}) return true
    this.port.postMessage(this.frame, [this.frame.buffer])
    this.frame = new Float32Array(${FRAME_SIZE})
    this.filled = 0
    return true
  }
})`

/** What one recording run hears, and what is made of it. */
export interface CaptureGraph {
  /** What the media recorder records. */
  recordStream: MediaStream
  /** Feeds the waveform of the card. */
  analyser: AnalyserNode
  microphoneLevel(): number
  /** -1 without system audio. */
  systemLevel(): number
  close(): void
}

/** The context of a recording, ready to cut frames. A data address is the only one that pages opened from a file may load. */
export async function createAudioContext(): Promise<AudioContext> {
  const context = new AudioContext()
  await context.audioWorklet.addModule(`data:text/javascript,${encodeURIComponent(FRAME_PROCESSOR)}`)
  return context
}

/** Mixes the microphone with the sound of the computer, if there is any, and cuts the mix into frames. */
export function buildCaptureGraph(
  context: AudioContext,
  microphone: MediaStream,
  system: MediaStream | null,
  onFrame: (samples: Float32Array) => void,
): CaptureGraph {
  const microphoneNode = context.createMediaStreamSource(microphone)
  const microphoneAnalyser = createLevelAnalyser(context)
  microphoneNode.connect(microphoneAnalyser)
  const mix = system && buildAudioMixGraph(context, microphoneNode, system)
  const recorded: AudioNode = mix?.mixNode ?? microphoneNode

  const analyser = createLevelAnalyser(context)
  analyser.smoothingTimeConstant = 0.7
  recorded.connect(analyser)

  // Both sides in one: otherwise whoever is heard on the right only would not be written down.
  const frames = new AudioWorkletNode(context, 'frames', { channelCount: 1, channelCountMode: 'explicit' })
  frames.port.onmessage = ({ data }) => onFrame(data as Float32Array)
  const spoken = mix?.pcmSource ?? microphoneNode
  spoken.connect(frames)
  // A node that leads nowhere isn't run. This one puts out silence.
  frames.connect(context.destination)

  let recordStream = microphone
  if (mix) {
    const destination = context.createMediaStreamDestination()
    mix.mixNode.connect(destination)
    recordStream = destination.stream
  }
  return {
    recordStream,
    analyser,
    microphoneLevel: () => analyserRms(microphoneAnalyser),
    systemLevel: () => analyserRms(mix?.sysTapNode),
    close() {
      frames.port.onmessage = null
      for (const node of [microphoneNode, frames, mix?.mixNode, mix?.pcmSource]) node?.disconnect()
    },
  }
}

/** Both sides of a meeting at the same loudness, without peaks; for the transcript also without what is above speech. */
function buildAudioMixGraph(context: AudioContext, microphone: AudioNode, system: MediaStream) {
  const sysTapNode = createLevelAnalyser(context)
  const mixNode = new DynamicsCompressorNode(context, {
    threshold: -3,
    knee: 0,
    ratio: 20,
    attack: 0.003,
    release: 0.25,
  })
  const pcmSource = new BiquadFilterNode(context, { type: 'lowpass', frequency: 7500 })
  const microphoneGain = new GainNode(context, { gain: 0.85 })
  const systemGain = new GainNode(context, { gain: 0.85 })
  microphone.connect(microphoneGain).connect(mixNode)
  context.createMediaStreamSource(system).connect(systemGain).connect(mixNode)
  systemGain.connect(sysTapNode)
  mixNode.connect(pcmSource)
  return { mixNode, pcmSource, sysTapNode }
}

function createLevelAnalyser(context: AudioContext): AnalyserNode {
  return new AnalyserNode(context, { fftSize: 256 })
}

/** The loudness at this moment, or -1 without an analyser. */
function analyserRms(analyser: AnalyserNode | null | undefined, buffer = new Float32Array(256)): number {
  if (!analyser) return -1
  analyser.getFloatTimeDomainData(buffer)
  return rms(buffer)
}

export function rms(samples: Float32Array): number {
  let sum = 0
  for (const sample of samples) sum += sample * sample
  return samples.length ? Math.sqrt(sum / samples.length) : 0
}

/** Turns frames of any rate into the 16-bit samples of the transcript service. What is left of a frame goes into the next. */
export function pcmConverter(rate: number): (samples: Float32Array) => Int16Array<ArrayBuffer> {
  const step = rate / SETTINGS.sampleRate
  let rest = new Float32Array(0)
  /** Where the next sample begins, in samples of `rest`. */
  let start = 0
  return samples => {
    const input = new Float32Array(rest.length + samples.length)
    input.set(rest)
    input.set(samples, rest.length)
    const count = Math.max(0, Math.floor((input.length - start) / step))
    const output = new Int16Array(count)
    for (let index = 0; index < count; index++) {
      const from = Math.floor(start + index * step)
      const to = Math.max(from + 1, Math.floor(start + (index + 1) * step))
      let sum = 0
      for (let at = from; at < to; at++) sum += input[at]
      const mean = Math.max(-1, Math.min(1, sum / (to - from)))
      output[index] = Math.round(mean * (mean < 0 ? 32768 : 32767))
    }
    const end = start + count * step
    rest = input.slice(Math.floor(end))
    start = end - Math.floor(end)
    return output
  }
}
