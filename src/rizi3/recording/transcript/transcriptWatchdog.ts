import {
  newFrameStats,
  noteTranscriptFrame,
  roundedFrameStats,
  type TranscriptFrameStats,
} from './frameStats.ts'

/** A recording that has been connected for this long without any text is reported, in ms. */
export const TRANSCRIPT_NO_RESULT_MS = 180_000

interface WatchedRecording {
  isRecording(): boolean
  isConnected(): boolean
  isPaused(): boolean
  emit(event: 'first_transcript' | 'transcript_no_result', payload: Record<string, unknown>): void
}

/** Reports the first text of each recording, and before it once when none has come for long. */
export function createTranscriptWatchdog(recording: WatchedRecording) {
  let isWaiting = false
  /** Present from `reset` until a report is made. */
  let stats: TranscriptFrameStats | null = null
  let connectedAt: number | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const connectedSeconds = () => connectedAt && Math.round((Date.now() - connectedAt) / 1000)

  function stop() {
    clearTimeout(timer)
    isWaiting = false
    stats = null
  }

  function reportSilence() {
    if (!stats || !recording.isRecording()) return
    recording.emit('transcript_no_result', {
      connectedSeconds: connectedSeconds(),
      connected: recording.isConnected(),
      paused: recording.isPaused(),
      ...roundedFrameStats(stats),
    })
    stats = null
  }

  return {
    /** Begins anew with a recording. */
    reset() {
      stop()
      isWaiting = true
      stats = newFrameStats()
      connectedAt = null
    },
    noteFrame(samples: Int16Array, isSent: boolean) {
      if (stats) noteTranscriptFrame(stats, samples, isSent)
    },
    /** The time runs from the first connection of the recording. */
    onConnected() {
      if (!stats || connectedAt) return
      connectedAt = Date.now()
      timer = setTimeout(reportSilence, TRANSCRIPT_NO_RESULT_MS)
    },
    onTranscript(text: string | undefined) {
      if (!isWaiting || !text?.trim()) return
      stop()
      recording.emit('first_transcript', { connectedSeconds: connectedSeconds() })
    },
    stop,
  }
}
