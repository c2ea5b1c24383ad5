/** Code between fences, tasks and lower headings are signs that only Markdown has. */
const MARKDOWN = /^[ \t]*([`~]{3}|[-*+] \[[ x]\] |#{2,6} )/im

const SCRIPT_OR_DIFF = /^#!\/|^diff --git |^@@ -\d/m

/** A line that is indented below another. Markdown does so in lists, and HTML in it. */
const INDENTED = /^([ \t]*)(?!#+ |[-*+>|<]|\d+[.)] )\S.*\n\1(?: {2}|\t)[ \t]*(?![-*+>|<]|\d+[.)] )\S/m

const COMMENT = /^\s*(#|\/[/*]|\*|--|;)/
/** An assignment, or the end of a statement. */
const STATEMENT = /^\s*([\w$]+ ){0,3}[\w.$-]+ ?[:+?]?= ?\S|[;{}]$/

/**
 * Whether a text is a program, a diff, a log or a file of settings. Markdown would make headings of their comments,
 * lists of changed lines, and take the indentation away.
 */
export function isCode(text: string): boolean {
  if (MARKDOWN.test(text)) return false
  if (SCRIPT_OR_DIFF.test(text) || INDENTED.test(text)) return true
  const lines = text.split('\n').filter(line => line.trim() && !COMMENT.test(line))
  return lines.filter(line => STATEMENT.test(line)).length * 2 > lines.length
}
