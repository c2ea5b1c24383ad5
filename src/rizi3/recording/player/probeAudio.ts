import { createEmitter } from '../../../common/createEmitter.ts'
import { emitRecordingDiagnostic, type Segment } from '../diagnostics.ts'
import { MIME_TYPES, sniffAudioFormat } from './audioFormat.ts'

/** Whether this browser can play a remote file, by its first bytes. */
export interface AudioPlayability {
  playability: 'supported' | 'unsupported' | 'unknown'
  reason?: 'network' | 'http_error' | 'unknown_format'
  httpStatus?: number
  contentType?: string
  sniffedFormat?: string
}

const probed = new Set<string>()
let unsupported: ReadonlySet<string> = new Set()
const changes = createEmitter()

/** The remote files of which it is known that this browser can't play them. A new set with each change. */
export const getUnsupportedUrls = (): ReadonlySet<string> => unsupported
export const subscribeUnsupportedUrls = (listener: () => void): (() => void) => changes.subscribe(listener)

export function markUnsupported(url: string): void {
  unsupported = new Set([...unsupported, url])
  changes.emit()
}

/** Looks at each file once. The first finding that a card's recording can't be played is reported. */
export async function probeRecording(cardId: string, url: string, segment: Segment): Promise<void> {
  if (probed.has(url)) return
  probed.add(url)
  const { playability, ...found } = await probeAudioPlayability(url)
  if (playability !== 'unsupported') return
  markUnsupported(url)
  emitRecordingDiagnostic('playback_failed', cardId, {
    audioSource: 'remote',
    ...segment,
    phase: 'probe',
    ...found,
    reason: 'unsupported_format',
  })
}

export async function probeAudioPlayability(url: string): Promise<AudioPlayability> {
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
