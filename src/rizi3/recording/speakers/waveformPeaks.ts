import { getOrAdd } from '../../../common/getOrAdd.ts'

const MOST_WAIT = 15_000

const known = new Map<string, Promise<readonly number[] | null>>()

/** The loudness along a sound, as heights between 0 and 1. Null where it can't be had. */
export function fetchWaveformPeaks(url: string, bars: number): Promise<readonly number[] | null> {
  return getOrAdd(known, `${bars} ${url}`, () => load(url, bars))
}

async function load(url: string, bars: number): Promise<readonly number[] | null> {
  const limit = new AbortController()
  setTimeout(() => limit.abort(), MOST_WAIT)
  try {
    const response = await fetch(url, { signal: limit.signal })
    if (!response.ok) throw new Error(`fetch failed: ${response.status}`)
    // Decoding needs a context, but no loudspeaker.
    const context = new OfflineAudioContext(1, 1, 16_000)
    const sound = await context.decodeAudioData(await response.arrayBuffer())
    return peaksOf(sound.getChannelData(0), bars)
  } catch {
    return null
  }
}

function peaksOf(samples: Float32Array, bars: number): number[] {
  const size = samples.length / bars
  const peaks = Array.from({ length: bars }, (_, bar) => {
    let peak = 0
    const end = Math.min(samples.length, Math.ceil((bar + 1) * size))
    for (let at = Math.floor(bar * size); at < end; at++) peak = Math.max(peak, Math.abs(samples[at]))
    return peak
  })
  const loudest = Math.max(...peaks)
  return peaks.map(peak => (loudest ? peak / loudest : 0))
}
