import { type MemoLinkPatterns, memoLinkPatterns } from '../../common/linkPatterns.ts'

/** A link found in a text, HTML included. */
export interface MemoLinkMatch {
  url: string
  type: keyof MemoLinkPatterns
  /** Where it begins. */
  position: number
}

/** Everything in the text that may be a link, by position. Candidates may overlap. */
export function findMemoLinkCandidates(text: unknown): MemoLinkMatch[] {
  if (typeof text !== 'string' || !text) return []
  const context = contextIn(text)
  const kinds = ['url', 'www', 'email', 'domain'] as const
  return kinds
    .flatMap(type => search(text, type, memoLinkPatterns.candidate[type]))
    .filter(link => {
      if (context.isInAnchorText(link)) return false
      if (link.type === 'domain') return !context.isPartOfLink(link)
      return !context.isInHref(link) && !(link.type === 'email' && context.isInMailto(link))
    })
    .sort((a, b) => a.position - b.position)
}

/** The parts of the text to make links of, by position. Where kinds overlap, the more exact one wins. */
export function findMemoLinkMatches(text: unknown): MemoLinkMatch[] {
  if (typeof text !== 'string' || !text) return []
  const context = contextIn(text)
  const kinds = ['url', 'email', 'www', 'domain'] as const
  let taken: MemoLinkMatch[] = []
  for (const type of kinds) {
    const found = search(text, type, memoLinkPatterns.match[type]).filter(
      link =>
        !context.isInHref(link) &&
        !context.isInMailto(link) &&
        !context.isInAnchorText(link) &&
        !(type === 'domain' && context.isPartOfLink(link)),
    )
    taken = [...taken, ...withoutOverlaps(found, taken)].sort((a, b) => a.position - b.position)
  }
  return taken
}

function search(text: string, type: MemoLinkMatch['type'], pattern: RegExp): MemoLinkMatch[] {
  return Array.from(text.matchAll(pattern), match => {
    const url = match.at(-1)!
    return { url, type, position: match.index + match[0].length - url.length }
  })
}

const endOf = (link: MemoLinkMatch) => link.position + link.url.length

/** Both lists are sorted and free of overlaps within themselves. */
function withoutOverlaps(found: MemoLinkMatch[], taken: readonly MemoLinkMatch[]): MemoLinkMatch[] {
  let next = 0
  return found.filter(link => {
    while (next < taken.length && endOf(taken[next]) <= link.position) next++
    return next === taken.length || taken[next].position >= endOf(link)
  })
}

/** Tells where in HTML a match stands. In a text without any HTML that costs nothing. */
function contextIn(text: string) {
  const [hasHref, hasMailto, hasAnchors] = ['href=', 'mailto:', '</a>'].map(mark => text.includes(mark))

  const isAfterInTag = (mark: string, { position }: MemoLinkMatch) => {
    const before = text.slice(0, position)
    const at = before.lastIndexOf(mark)
    return at >= 0 && at > before.lastIndexOf('>')
  }

  return {
    isInHref: (link: MemoLinkMatch) => hasHref && isAfterInTag('href=', link),
    isInMailto: (link: MemoLinkMatch) => hasMailto && isAfterInTag('mailto:', link),

    isInAnchorText(link: MemoLinkMatch) {
      if (!hasAnchors) return false
      const closing = text.indexOf('</a>', endOf(link))
      const opening = text.indexOf('<a', endOf(link))
      return closing >= 0 && (opening < 0 || closing < opening)
    },

    /** Whether a domain belongs to a mail or web address that begins before it. */
    isPartOfLink({ position }: MemoLinkMatch) {
      let start = position
      while (start > 0 && /[\w.-]/.test(text[start - 1])) start--
      const before = text.slice(Math.max(0, start - 8), start)
      return /(@|https?:\/\/)$/i.test(before) || /www\./i.test(text.slice(start, position))
    },
  }
}
