/** What became of the audio frames of a recording. */
export interface TranscriptFrameStats {
  framesSent: number
  framesDropped: number
  /** Frames loud enough to be speech. */
  voicedFrames: number
  /** The loudest frame's root mean square. */
  peakRms: number
}

const VOICED = 0.003

/** The loudness of 16-bit samples, from 0 to 1. */
export function pcmFrameRms(samples: Int16Array): number {
  let sum = 0
  for (const sample of samples) sum += (sample / 32768) ** 2
  return samples.length ? Math.sqrt(sum / samples.length) : 0
}

export const newFrameStats = (): TranscriptFrameStats => ({
  framesSent: 0,
  framesDropped: 0,
  voicedFrames: 0,
  peakRms: 0,
})

export function noteTranscriptFrame(stats: TranscriptFrameStats, samples: Int16Array, isSent: boolean): void {
  if (!isSent) {
    stats.framesDropped++
    return
  }
  const loudness = pcmFrameRms(samples)
  stats.framesSent++
  if (loudness >= VOICED) stats.voicedFrames++
  stats.peakRms = Math.max(stats.peakRms, loudness)
}

export function roundedFrameStats(stats: TranscriptFrameStats): TranscriptFrameStats {
  return { ...stats, peakRms: Math.round(stats.peakRms * 10_000) / 10_000 }
}
