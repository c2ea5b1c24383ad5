import { getOrAdd } from '../../../common/getOrAdd.ts'
import { MIME_TYPES, sniffAudioFormat } from './audioFormat.ts'

/** Whether this browser can play a remote file, by its first bytes. */
export interface AudioPlayability {
  playability: 'supported' | 'unsupported' | 'unknown'
  reason?: 'network' | 'http_error' | 'unknown_format'
  httpStatus?: number
  contentType?: string
  sniffedFormat?: string
}

const probes = new Map<string, Promise<AudioPlayability>>()

export function getAudioPlayability(url: string): Promise<AudioPlayability> {
  return getOrAdd(probes, url, () => probeAudioPlayability(url))
}

async function probeAudioPlayability(url: string): Promise<AudioPlayability> {
  try {
    const response = await fetch(url, { headers: { range: 'bytes=0-63' } })
    const contentType = response.headers.get('content-type') ?? undefined
    const found = { httpStatus: response.status, contentType }
    // Servers answer with JSON when a link has expired.
    if (!response.ok || /json/i.test(contentType ?? '')) {
      void response.body?.cancel()
      return { playability: 'unknown', reason: 'http_error', ...found }
    }
    const sniffedFormat = sniffAudioFormat(await firstBytes(response))
    if (!sniffedFormat) return { playability: 'unknown', reason: 'unknown_format', ...found }
    const canPlay = new Audio().canPlayType(MIME_TYPES[sniffedFormat]) !== ''
    return { playability: canPlay ? 'supported' : 'unsupported', sniffedFormat, ...found }
  } catch {
    return { playability: 'unknown', reason: 'network' }
  }
}

/** A server that knows no ranges sends the whole file: it is not waited for. */
async function firstBytes(response: Response): Promise<Uint8Array> {
  if (response.status === 206 || !response.body) return new Uint8Array(await response.arrayBuffer())
  const reader = response.body.getReader()
  const { value = new Uint8Array() } = await reader.read()
  void reader.cancel()
  return value
}
