import Delta, { type Op } from 'quill-delta'
import { findMemoLinkMatches, type MemoLinkMatch } from './findLinks.ts'

const ALL_KINDS: readonly MemoLinkMatch['type'][] = ['url', 'www', 'email', 'domain']

/** The delta with every address in its texts as a link. Texts that already are links stay as they are. */
export function linkifyMemoDelta(delta: Delta, kinds = ALL_KINDS): Delta {
  return new Delta(delta.ops.flatMap(op => linkifyOp(op, kinds)))
}

/** The address that a found text leads to. */
export function normalizeURL(text: string): string {
  // Phones begin a line with a capital letter.
  const scheme = /^(https?:\/\/|tel:)/i.exec(text)?.[0]
  if (scheme) return scheme.toLowerCase() + text.slice(scheme.length)
  return /^[\w.%+-]+@/.test(text) ? `mailto:${text}` : `http://${text}`
}

function linkifyOp(op: Op, kinds: typeof ALL_KINDS): Op | Op[] {
  const { insert: text, attributes } = op
  if (typeof text !== 'string' || attributes?.link) return op
  const links = findMemoLinkMatches(text).filter(link => kinds.includes(link.type))
  if (!links.length) return op

  const pieces: Op[] = []
  let end = 0
  const addPlain = (to: number) => {
    if (to > end) pieces.push({ ...op, insert: text.slice(end, to) })
  }
  for (const link of links) {
    addPlain(link.position)
    pieces.push({ insert: link.url, attributes: { ...attributes, link: normalizeURL(link.url) } })
    end = link.position + link.url.length
  }
  addPlain(text.length)
  return pieces
}
