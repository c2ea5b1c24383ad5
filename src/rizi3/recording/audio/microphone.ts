import { SETTINGS } from '../settings.ts'

/** Every browser plays it, which is not so of what some of them record. */
const PREFERRED_TYPE = 'audio/mp4;codecs=mp4a.40.2'
const TYPES = [PREFERRED_TYPE, 'audio/mp4', 'audio/webm', 'audio/webm;codecs=opus']

/** How to record a stream, as far as this browser can. */
export function chooseRecorderOptions(stream: MediaStream): MediaRecorderOptions {
  const mimeType = TYPES.find(type => MediaRecorder.isTypeSupported(type))
  if (mimeType !== PREFERRED_TYPE) return { ...(mimeType && { mimeType }), audioBitsPerSecond: 24_000 }
  const { channelCount, sampleRate } = stream.getAudioTracks()[0]?.getSettings() ?? {}
  const isNarrow = channelCount === 1 && sampleRate !== undefined && sampleRate <= 24_000
  return { mimeType, audioBitsPerSecond: isNarrow ? 48_000 : 128_000 }
}

/** Failures that often pass when a device has just been changed. */
const RETRYABLE = ['NotReadableError', 'AbortError', 'NotFoundError']

export interface MicrophoneRetry {
  kind: 'mic_retry'
  phase: string
  errorName: string
  outcome: 'recovered' | 'failed'
}

/** Opens the microphone for speech, at the second attempt if the first one fails for a reason that may pass. */
export async function acquireMicrophone(
  phase: string,
  isCancelled: () => boolean = () => false,
  report: (event: MicrophoneRetry) => void = () => {},
): Promise<MediaStream> {
  const open = () =>
    navigator.mediaDevices.getUserMedia({
      audio: {
        channelCount: 1,
        sampleRate: SETTINGS.sampleRate,
        noiseSuppression: true,
        echoCancellation: true,
        autoGainControl: true,
      },
    })
  try {
    return await open()
  } catch (error) {
    if (!RETRYABLE.includes(nameOf(error))) throw error
    await new Promise(resolve => setTimeout(resolve, SETTINGS.microphoneRetryDelay))
    if (isCancelled()) throw error
    try {
      const stream = await open()
      report({ kind: 'mic_retry', phase, errorName: nameOf(error), outcome: 'recovered' })
      return stream
    } catch (second) {
      report({ kind: 'mic_retry', phase, errorName: nameOf(second), outcome: 'failed' })
      throw second
    }
  }
}

export function nameOf(error: unknown): string {
  return (error as Error | undefined)?.name ?? 'Error'
}

export function stopTracks(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
