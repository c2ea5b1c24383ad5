import { isInlineFormula } from '../../blocks/math/isInlineFormula.ts'

type TexSegment = string | { latex: string }

// Without limits, text full of beginnings would be searched to its end for each of them.
const TEX = /\$\$(.{0,5000}?)\$\$|\\\[(.{0,5000}?)\\\]|\\\((.{0,5000}?)\\\)|\$([^$\n]+)\$/gs

/** Splits text at the formulas in it: `$x$`, `$$x$$`, `\(x\)` and `\[x\]`. */
export function splitTexSegments(text: string): TexSegment[] {
  const segments: TexSegment[] = []
  const pattern = new RegExp(TEX)
  let end = 0
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const { 0: whole, 4: inline, index } = match
    if (inline !== undefined && !isInlineFormula(inline, text[index - 1], text[pattern.lastIndex])) continue
    const latex = match.slice(1).join('').trim()
    if (!latex) continue
    if (index > end) segments.push(text.slice(end, index))
    segments.push({ latex })
    end = index + whole.length
  }
  if (end < text.length || !segments.length) segments.push(text.slice(end))
  return segments
}
