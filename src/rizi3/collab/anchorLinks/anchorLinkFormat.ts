import { base64ToBytes, bytesToBase64 } from '../../../common/base64.ts'

/** A place in a memo, as a link names it: by block ids and text offsets, and by the text itself for when those are gone. */
export interface AnchorLinkAnchor {
  startBlockId: string | null
  /** The block that holds the end, when that is another one. */
  endBlockId: string | null
  /** Length of the text between the start of the block and the range, in UTF-16 code units. */
  startOffset: number
  endOffset: number
  /** Length of the text sample in UTF-16 code units. */
  textLength: number
  textHash: TextHash | null
  /** The range holds a block without text of its own, such as a picture. */
  hasAtom: boolean
}

export interface TextHash {
  a: number
  b: number
}

export const HASH_MULTIPLIERS = { a: 131, b: 1_000_003 }

/** Both hashes of a text; `searchAnchorText` rolls them over a document. */
export function hashAnchorText(text: string): TextHash {
  let a = 0
  let b = 0
  for (let at = 0; at < text.length; at++) {
    a = (Math.imul(a, HASH_MULTIPLIERS.a) + text.charCodeAt(at)) >>> 0
    b = (Math.imul(b, HASH_MULTIPLIERS.b) + text.charCodeAt(at)) >>> 0
  }
  return { a, b }
}

const VERSION = 2
const FLAGS = { hasAtom: 1, startId: 2, endId: 4, textIds: 8 }
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/** Writes an anchor as a short text that can stand in a web address. */
export function encodeAnchorLink(anchor: AnchorLinkAnchor): string {
  const { startBlockId, endBlockId, startOffset, endOffset, textHash, hasAtom } = anchor
  const ids = startBlockId ? [startBlockId, ...(endBlockId ? [endBlockId] : [])] : []
  const areTexts = ids.some(id => !UUID.test(id))
  const textLength = textHash ? anchor.textLength : 0
  const flags =
    (hasAtom ? FLAGS.hasAtom : 0) |
    (ids.length > 0 ? FLAGS.startId : 0) |
    (ids.length > 1 ? FLAGS.endId : 0) |
    (areTexts ? FLAGS.textIds : 0)
  const bytes = [
    VERSION,
    flags,
    ...ids.flatMap(areTexts ? bytesOfText : bytesOfUuid),
    ...[startOffset, endOffset, textLength].flatMap(varint),
    ...(textHash && textLength > 0 ? [textHash.a, textHash.b].flatMap(bigEndian) : []),
  ]
  return bytesToBase64(Uint8Array.from(bytes)).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Reads what `encodeAnchorLink` wrote. Null for anything else. */
export function decodeAnchorLink(text: unknown): AnchorLinkAnchor | null {
  if (typeof text !== 'string' || !text) return null
  try {
    const anchor = readAnchor(base64ToBytes(text.replaceAll('-', '+').replaceAll('_', '/')))
    return anchor.startBlockId || anchor.textHash ? anchor : null
  } catch {
    return null
  }
}

function readAnchor(bytes: Uint8Array): AnchorLinkAnchor {
  let position = 0
  function take(count: number): Uint8Array {
    if (position + count > bytes.length) throw new RangeError('The anchor ends too early.')
    position += count
    return bytes.subarray(position - count, position)
  }
  function readVarint(): number {
    let value = 0
    for (let shift = 0; shift < 35; shift += 7) {
      const [byte] = take(1)
      value |= (byte & 0x7f) << shift
      if (byte < 0x80) return value >>> 0
    }
    throw new RangeError('A number of the anchor is too long.')
  }
  function readId(isText: boolean): string {
    if (!isText) {
      const digits = [...take(16)].map(byte => byte.toString(16).padStart(2, '0')).join('')
      return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
    }
    const length = readVarint()
    if (!length) throw new RangeError('An id of the anchor is empty.')
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(take(length))
  }
  function readHash(): number {
    const [first, second, third, fourth] = take(4)
    return ((first << 24) | (second << 16) | (third << 8) | fourth) >>> 0
  }

  const [version, flags] = take(4)
  if (version !== VERSION) throw new TypeError('The anchor is of another version.')
  position = 2
  const isText = (flags & FLAGS.textIds) !== 0
  const startBlockId = flags & FLAGS.startId ? readId(isText) : null
  const endBlockId = flags & FLAGS.endId ? readId(isText) : null
  const [startOffset, endOffset, textLength] = [readVarint(), readVarint(), readVarint()]
  const textHash = textLength ? { a: readHash(), b: readHash() } : null
  const hasAtom = (flags & FLAGS.hasAtom) !== 0
  return { startBlockId, endBlockId, startOffset, endOffset, textLength, textHash, hasAtom }
}

function bytesOfText(text: string): number[] {
  const bytes = new TextEncoder().encode(text)
  return [...varint(bytes.length), ...bytes]
}

const bytesOfUuid = (id: string): number[] =>
  id
    .replaceAll('-', '')
    .match(/../g)!
    .map(digits => Number.parseInt(digits, 16))

function varint(value: number): number[] {
  let rest = value > 0 ? Math.floor(value) >>> 0 : 0
  const bytes: number[] = []
  for (; rest > 0x7f; rest >>>= 7) bytes.push((rest & 0x7f) | 0x80)
  return [...bytes, rest]
}

const bigEndian = (value: number): number[] => [24, 16, 8, 0].map(shift => (value >>> shift) & 0xff)
