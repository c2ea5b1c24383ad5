type MarkerKind = 'numeric' | 'alpha' | 'roman'

const ROMAN = /^(i{1,3}|iv|vi{0,3}|ix|x{1,3}|xi{1,3}|xiv|xv)\.\s/
const FENCE = /^\s*(`{3,}|~{3,})/

interface Line {
  text: string
  indent: number
  kind?: MarkerKind
}

/** Numbers the lists that count with letters or roman numerals: Markdown knows only digits. */
export function normalizeAlphaRomanLists(text: string): string {
  const lines = readLines(text)
  const counts = new Map<string, number>()
  for (const { indent, kind } of lines)
    counts.set(`${kind} ${indent}`, (counts.get(`${kind} ${indent}`) ?? 0) + 1)
  const numericIndent = lines.reduce(
    (least, { indent, kind }) => (kind === 'numeric' ? Math.min(least, indent) : least),
    Number.POSITIVE_INFINITY,
  )
  const isRewritten = ({ indent, kind }: Line) =>
    (kind === 'alpha' || kind === 'roman') && (counts.get(`${kind} ${indent}`)! > 1 || numericIndent < indent)
  if (!lines.some(({ kind }) => kind === 'alpha' || kind === 'roman')) return text
  return lines
    .map(line => (isRewritten(line) ? line.text.replace(/^(\s*)[a-z]+\.\s+/, '$11. ') : line.text))
    .join('\n')
}

function readLines(text: string): Line[] {
  let fence = ''
  const lines = text.split('\n').map((text): Line => {
    const content = text.trimStart()
    const indent = text.length - content.length
    const [, marks] = FENCE.exec(text) ?? []
    if (fence || marks) {
      if (!fence) fence = marks
      else if (marks?.startsWith(fence)) fence = ''
      return { text, indent }
    }
    if (/^\d+\.\s/.test(content)) return { text, indent, kind: 'numeric' }
    if (/^[a-z]\.\s/.test(content)) return { text, indent, kind: 'alpha' }
    return { text, indent, ...(ROMAN.test(content) && { kind: 'roman' }) }
  })
  // A single i, v or x is a letter, unless it stands among roman numerals.
  const romanIndents = new Set(lines.filter(({ kind }) => kind === 'roman').map(({ indent }) => indent))
  return lines.map(line =>
    romanIndents.has(line.indent) && ROMAN.test(line.text.trimStart()) && line.kind === 'alpha'
      ? { ...line, kind: 'roman' }
      : line,
  )
}

/** Moves the items that were rewritten below the text of the item above. With less indent they belong to its list. */
export function indentRewrittenItems(original: string, rewritten: string): string {
  if (original === rewritten) return rewritten
  const before = original.split('\n')
  const above: { indent: number; textColumn: number }[] = []
  return rewritten
    .split('\n')
    .map((line, index) => {
      const [marker, blanks] = /^(\s*)(?:\d+[.)]|[-*+])\s+/.exec(line) ?? []
      if (marker === undefined) return line
      while (above.length && above.at(-1)!.indent >= blanks.length) above.pop()
      const isMoved = line !== before[index]
      const indent = isMoved ? Math.max(blanks.length, above.at(-1)?.textColumn ?? 0) : blanks.length
      above.push({ indent: blanks.length, textColumn: indent + marker.length - blanks.length })
      return ' '.repeat(indent) + line.slice(blanks.length)
    })
    .join('\n')
}

const ITEM_OR_QUOTE = /^\s*(([-*+]|\d+[.)]) |>)/
/** Also one in a list or quote. */
const ANY_FENCE = /^[\s>*+\d.)-]*(```|~~~(?!~))/

/** Mails wrap longer lines, and write the rest without indent. */
const SHORTEST_WRAP = 65

/**
 * Ends a list or quote above a line without indent, such as the next name in notes by person, or the answer in a mail: few
 * write an empty line there.
 */
export function endListsAndQuotes(text: string): string {
  let isCode = false
  let isBelowList = false
  let above = ''
  const lines: string[] = []
  for (const line of text.split('\n')) {
    const isFence = ANY_FENCE.test(line)
    if (isFence) isCode = !isCode
    const isText = !isCode && !isFence && /^\S/.test(line) && !ITEM_OR_QUOTE.test(line)
    // Behind two blanks or a backslash, Markdown goes on in the same item.
    const isRestOfItem = /( {2}|\\)$/.test(above) || `${above} ${line.split(' ')[0]}`.length > SHORTEST_WRAP
    const endsList: boolean = isText && !isBelowList && ITEM_OR_QUOTE.test(above) && !isRestOfItem
    // Right behind text, only the number 1 begins a list.
    if (endsList || (isBelowList && ITEM_OR_QUOTE.test(line))) lines.push('')
    lines.push(line)
    isBelowList = endsList || (isBelowList && isText)
    above = line
  }
  return lines.join('\n')
}
