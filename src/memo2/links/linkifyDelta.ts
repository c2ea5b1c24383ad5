import Delta, { type Op } from 'quill-delta'
import { findMemoLinkCandidates, findMemoLinkMatches, type MemoLinkMatch } from './findLinks.ts'

/** The delta with every address in its texts as a link. Texts that already are links stay as they are. */
export function linkifyMemoDelta(delta: Delta): Delta {
  return new Delta(delta.ops.flatMap(linkifyOp))
}

/** Whether the delta holds a link, or a text that may be one. */
export function memoDeltaHasLinks(delta: Delta): boolean {
  return delta.ops.some(
    ({ insert, attributes }) =>
      typeof insert === 'string' && (attributes?.link || findMemoLinkCandidates(insert.trim()).length > 0),
  )
}

function linkifyOp(op: Op): Op | Op[] {
  const { insert: text, attributes } = op
  if (typeof text !== 'string' || attributes?.link) return op
  const links = findMemoLinkMatches(text)
  if (!links.length) return op

  const pieces: Op[] = []
  let end = 0
  const addPlain = (to: number) => {
    if (to > end) pieces.push({ ...op, insert: text.slice(end, to) })
  }
  for (const link of links) {
    addPlain(link.position)
    pieces.push({ insert: link.url, attributes: { ...attributes, link: addressOf(link) } })
    end = link.position + link.url.length
  }
  addPlain(text.length)
  return pieces
}

function addressOf({ url, type }: MemoLinkMatch): string {
  if (type === 'email') return `mailto:${url}`
  return type === 'url' ? url : `http://${url}`
}
