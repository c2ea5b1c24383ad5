import type { Node } from '@tiptap/pm/model'
import { getCardId } from '../../editing/blockTypes.ts'
import { leafText } from '../../editing/content/leafText.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import type { ResolvedRange } from '../anchors/commentAnchor.ts'
import { type AnchorLinkAnchor, HASH_MULTIPLIERS, hashAnchorText, type TextHash } from './anchorLinkFormat.ts'

/** How many code points of its text a link remembers. */
const SAMPLE_LENGTH = 20

/** Leaves that read the same in every language. Labels and dates don't: each counts as one U+FFFC. */
const PLAIN_LEAVES = ['hardBreak', 'mention']

const linkText = (doc: Node, from: number, to: number): string => {
  if (from >= to) return ''
  return doc.textBetween(from, to, ' ', leaf => {
    const text = leafText(leaf)
    return text && !PLAIN_LEAVES.includes(leaf.type.name) ? '\ufffc' : text
  })
}

/** Describes a range so that `resolveAnchorLink` finds it after others have changed the memo. */
export function buildAnchorFromRange(doc: Node, { from, to }: ResolvedRange): AnchorLinkAnchor | null {
  if (from >= to) return null
  const start = findBlockWithId(doc, from)
  const end = findBlockWithId(doc, Math.max(from, to - 1))
  const startBlockId = start?.id ?? null
  const signature = anchorTextSignature(linkText(doc, from, to))
  if (!startBlockId && !signature.textHash) return null
  let hasAtom = false
  doc.nodesBetween(from, to, node => {
    hasAtom ||= node.isBlock && node.isAtom
  })
  return {
    startBlockId,
    endBlockId: startBlockId && end?.pos !== start?.pos ? (end?.id ?? null) : null,
    startOffset: start ? linkText(doc, start.pos + 1, from).length : 0,
    endOffset: end ? linkText(doc, end.pos + 1, to).length : 0,
    ...signature,
    hasAtom,
  }
}

/** The block at the position, or the innermost one around it, that has an id; else the top-level block there. */
function findBlockWithId(doc: Node, position: number): { pos: number; id: string | null } | null {
  const at = doc.nodeAt(position)
  if (at?.isBlock && getCardId(at)) return { pos: position, id: getCardId(at) }
  const $position = doc.resolve(position)
  for (let depth = $position.depth; depth > 0; depth--) {
    const id = getCardId($position.node(depth))
    if (id) return { pos: $position.before(depth), id }
  }
  return $position.depth ? { pos: $position.before(1), id: null } : null
}

function anchorTextSignature(text: string): Pick<AnchorLinkAnchor, 'textLength' | 'textHash'> {
  // A code point has at most two code units.
  const sample = [...text.slice(0, 2 * SAMPLE_LENGTH)].slice(0, SAMPLE_LENGTH).join('')
  return { textLength: sample.length, textHash: sample ? hashAnchorText(sample) : null }
}

export interface AnchorLinkTarget extends ResolvedRange {
  /** How it was found: unchanged, by its text in its blocks, or by its text anywhere. */
  level: 'exact' | 'inBlock' | 'fulltext'
}

/** Finds the place of a link in the memo as it is now. When its text has changed around, only the sample is found. */
export function resolveAnchorLink(doc: Node, anchor: AnchorLinkAnchor): AnchorLinkTarget | null {
  const { startBlockId, endBlockId, startOffset, endOffset, textHash, hasAtom } = anchor
  const start = startBlockId ? findBlock(doc, startBlockId) : null
  if (start) {
    const { position, node } = start
    if (node.isBlock && node.isAtom && !endBlockId)
      return { from: position, to: position + node.nodeSize, level: 'exact' }
    const end = (endBlockId && findBlock(doc, endBlockId)) || start
    const startOfText = position + 1
    const endOfText = end.position + end.node.nodeSize - 1
    const from = textOffsetToPos(doc, startOfText, position + node.nodeSize - 1, startOffset)
    const to = textOffsetToPos(doc, end.position + 1, endOfText, endOffset)
    if (from !== null && to !== null && from < to) {
      const now = textHash && anchorTextSignature(linkText(doc, from, to))
      const isSame = !now || (now.textLength === anchor.textLength && isSameHash(now.textHash, textHash))
      if (isSame) return { from, to, level: 'exact' }
    }
    const last = Math.max(position + node.nodeSize - 1, endOfText)
    const found = searchAnchorText(doc, startOfText, last, anchor, startOffset)
    if (found) return { ...found, level: 'inBlock' }
  }
  const found = hasAtom ? null : searchAnchorText(doc, 0, doc.content.size, anchor)
  return found && { ...found, level: 'fulltext' }
}

/** The first position in the range that has so much text before it. */
function textOffsetToPos(doc: Node, from: number, to: number, offset: number): number | null {
  if (offset <= 0) return from
  if (linkText(doc, from, to).length < offset) return null
  let low = from
  let high = to
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (linkText(doc, from, middle).length >= offset) high = middle
    else low = middle + 1
  }
  return low
}

/** Finds the text sample of an anchor in a range; of several places, the one nearest to the offset. */
function searchAnchorText(
  doc: Node,
  from: number,
  to: number,
  { textLength, textHash }: AnchorLinkAnchor,
  near = 0,
): ResolvedRange | null {
  if (!textHash || !textLength) return null
  const offset = findWindow(linkText(doc, from, to), textLength, textHash, near)
  if (offset === null) return null
  const start = textOffsetToPos(doc, from, to, offset)
  const end = textOffsetToPos(doc, from, to, offset + textLength)
  return start !== null && end !== null && start < end ? { from: start, to: end } : null
}

/** Rolls both hashes over the text, one code unit at a time. */
function findWindow(text: string, length: number, wanted: TextHash, near: number): number | null {
  if (text.length < length) return null
  const hash = hashAnchorText(text.slice(0, length))
  const powers = { a: power(HASH_MULTIPLIERS.a, length), b: power(HASH_MULTIPLIERS.b, length) }
  const roll = (name: keyof TextHash, out: number, next: number) => {
    hash[name] = (Math.imul(hash[name], HASH_MULTIPLIERS[name]) + next - Math.imul(out, powers[name])) >>> 0
  }
  let nearest: number | null = null
  for (let at = 0; ; at++) {
    const isNearer = nearest === null || Math.abs(at - near) < Math.abs(nearest - near)
    if (isNearer && isSameHash(hash, wanted)) nearest = at
    if (at + length >= text.length) return nearest
    const out = text.charCodeAt(at)
    const next = text.charCodeAt(at + length)
    roll('a', out, next)
    roll('b', out, next)
  }
}

/** Modulo 2^32. */
function power(base: number, exponent: number): number {
  let result = 1
  for (let count = 0; count < exponent; count++) result = Math.imul(result, base)
  return result
}

const isSameHash = (one: TextHash | null, other: TextHash | null): boolean =>
  one !== null && other !== null && one.a === other.a && one.b === other.b
