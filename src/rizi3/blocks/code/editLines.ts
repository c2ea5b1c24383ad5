/** A small change in a text, so that a colleague's change in the same lines stays. Places are those before all changes. */
export interface TextEdit {
  at: number
  remove?: number
  insert?: string
}

const INDENT = '  '

/** The lines that a selection touches, which may end behind the text. */
function selectedLines(text: string, from: number, to: number): { start: number; line: string }[] {
  const first = text.slice(0, from).lastIndexOf('\n') + 1
  const end = text.indexOf('\n', to)
  const lines: { start: number; line: string }[] = []
  let start = first
  for (const line of text.slice(first, end < 0 ? undefined : end).split('\n')) {
    lines.push({ start, line })
    start += line.length + 1
  }
  return lines
}

/** Two blanks in the place of a selection within one line, or else before each line. */
export function indentLines(text: string, from: number, to: number): TextEdit[] {
  const lines = selectedLines(text, from, to)
  if (lines.length === 1 && to <= text.length) return [{ at: from, remove: to - from, insert: INDENT }]
  return lines.map(({ start }) => ({ at: start, insert: INDENT }))
}

/** Takes up to two blanks away at the start of each selected line. */
export function outdentLines(text: string, from: number, to: number): TextEdit[] {
  return selectedLines(text, from, to).flatMap(({ start, line }) => {
    const remove = /^ {0,2}/.exec(line)![0].length
    return remove ? [{ at: start, remove }] : []
  })
}

/** Comments the selected lines out, or all of them in again when each is a comment. */
export function toggleComments(text: string, from: number, to: number, prefix: string): TextEdit[] {
  const lines = selectedLines(text, from, to).map(({ start, line }) => {
    const code = line.trimStart()
    return { at: start + line.length - code.length, code }
  })
  if (!lines.every(({ code }) => code.startsWith(prefix)))
    return lines.map(({ at }) => ({ at, insert: `${prefix} ` }))
  return lines.map(({ at, code }) => {
    const rest = code.slice(prefix.length)
    return { at, remove: prefix.length + rest.length - rest.trimStart().length }
  })
}
