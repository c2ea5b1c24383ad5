import type { Node } from '@tiptap/pm/model'

/** Text of a line that is searched as one piece. A line break, a date or a formula ends one. */
interface SearchSegment {
  /** Where its first character stands in the line. */
  pos: number
  text: string
  /** A mention: found by its name, and only as a whole. */
  isAtom: boolean
}

export interface SearchResult {
  from: number
  to: number
  isAtom: boolean
}

/** Every place in a memo or in one of its blocks where the term stands. Places count from the start of its content. */
export type FindMatches = (node: Node) => readonly SearchResult[]

/**
 * Finds a term in capital or small letters. Blanks alone are never found. What was searched once is remembered: in a memo
 * that goes on changing, only the changed lines are looked at again.
 */
export function searchFor(term: string): FindMatches {
  const pattern = searchPattern(term)
  const known = new WeakMap<Node, readonly SearchResult[]>()
  if (!pattern) return () => []

  function find(node: Node): readonly SearchResult[] {
    let matches = known.get(node)
    if (!matches) {
      matches = node.isTextblock ? matchesInLine(node, pattern!) : matchesInBlocks(node)
      known.set(node, matches)
    }
    return matches
  }

  function matchesInBlocks(node: Node): SearchResult[] {
    const matches: SearchResult[] = []
    let start = 1
    for (const block of node.children) {
      for (const { from, to, isAtom } of find(block))
        matches.push({ from: start + from, to: start + to, isAtom })
      start += block.nodeSize
    }
    return matches
  }

  return find
}

/** It finds places in the text as it is written: small letters may be more or fewer than the capital ones. */
function searchPattern(term: string): RegExp | null {
  if (!term.trim()) return null
  const literal = term.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  // To patterns, the Turkish capital i is the capital of no letter.
  return new RegExp(literal.replace(/[iİ]/gi, '[iİ]'), 'giu')
}

function matchesInLine(line: Node, pattern: RegExp): SearchResult[] {
  return collectSearchSegments(line).flatMap(({ pos, text, isAtom }): SearchResult[] => {
    if (isAtom) return text.search(pattern) < 0 ? [] : [{ from: pos, to: pos + 1, isAtom }]
    return Array.from(text.matchAll(pattern), ({ index, 0: match }) => ({
      from: pos + index,
      to: pos + index + match.length,
      isAtom,
    }))
  })
}

function collectSearchSegments(line: Node): SearchSegment[] {
  const segments: SearchSegment[] = []
  let open: SearchSegment | undefined
  line.forEach((child, pos) => {
    if (child.isText && open) {
      open.text += child.text
    } else if (child.isText) {
      open = { pos, text: child.text!, isAtom: false }
      segments.push(open)
    } else {
      open = undefined
      const { label, id } = child.attrs
      if (child.type.name === 'mention') segments.push({ pos, text: `@${label || id}`, isAtom: true })
    }
  })
  return segments
}
