const ascii = (text: string, at = 0) =>
  [...text].map((letter, index) => [at + index, letter.charCodeAt(0)] as const)

/** Formats by their first bytes; the first that matches counts. */
const SIGNATURES: readonly (readonly [
  format: string,
  bytes: readonly (readonly [at: number, byte: number])[],
])[] = [
  ['webm', [0x1a, 0x45, 0xdf, 0xa3].map((byte, at) => [at, byte] as const)],
  ['3gp', ascii('ftyp3gp', 4)],
  ['3gp', ascii('ftyp3g2', 4)],
  ['mp4', ascii('ftyp', 4)],
  ['amr-wb', ascii('#!AMR-WB\n')],
  ['amr', ascii('#!AMR')],
  ['wav', [...ascii('RIFF'), ...ascii('WAVE', 8)]],
  ['ogg', ascii('OggS')],
  ['flac', ascii('fLaC')],
  ['caf', ascii('caff')],
  ['wma', [0x30, 0x26, 0xb2, 0x75, 0x8e, 0x66, 0xcf, 0x11].map((byte, at) => [at, byte] as const)],
  ['mp3', ascii('ID3')],
]

/** Tells what kind of sound a file holds. */
export function sniffAudioFormat(bytes: Uint8Array): string | undefined {
  const signed = SIGNATURES.find(([, signature]) => signature.every(([at, byte]) => bytes[at] === byte))
  if (signed) return signed[0]
  // Both begin with a frame header, which names the layer.
  if (bytes[0] !== 0xff || (bytes[1] & 0xe0) !== 0xe0) return undefined
  return bytes[1] & 0x06 ? 'mp3' : 'aac'
}

export const MIME_TYPES: Record<string, string> = {
  webm: 'audio/webm',
  '3gp': 'audio/3gpp',
  mp4: 'audio/mp4',
  'amr-wb': 'audio/amr-wb',
  amr: 'audio/amr',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  caf: 'audio/x-caf',
  wma: 'audio/x-ms-wma',
  mp3: 'audio/mpeg',
  aac: 'audio/aac',
}

/** The ending under which a recording is saved. */
export async function detectDownloadExtension(sound: Blob, url = ''): Promise<string> {
  const ofUrl = /\.([a-z0-9]{2,5})(?:[?#]|$)/i.exec(url)?.[1].toLowerCase()
  const [type] = sound.type.split(';')
  const format = sniffAudioFormat(new Uint8Array(await sound.slice(0, 16).arrayBuffer()))
  if (format === 'mp4') {
    if (ofUrl === 'mp4' || ofUrl === 'm4a') return ofUrl
    return type === 'video/mp4' ? 'mp4' : 'm4a'
  }
  if (format === 'amr-wb') return 'amr'
  return format ?? ofUrl ?? Object.keys(MIME_TYPES).find(each => MIME_TYPES[each] === type) ?? 'webm'
}
