/** Code between fences, tasks, lower headings, links and bold words: only Markdown has these. */
const MARKDOWN =
  /^[ \t]*([`~]{3}|[-*+] \[[ x]\] |#{2,6} )|\]\((https?:|mailto:)|\*\*[^\s*][^*\n]*\*\*(?=\s)/im

/** The first line of a script or diff, perhaps below the command that showed it. Both may hold Markdown. */
const SCRIPT_OR_DIFF = /^(\$ .*\n)?(#!\/|diff --git |--- \S.*\n\+\+\+ |@@ -\d)/

/** A line that is indented below another. Markdown does so in lists, and HTML in it. */
const INDENTED = /^([ \t]*)(?!#+ |[-*+>|<]|\d+[.)] )\S.*\n\1(?: {2}|\t)[ \t]*(?![-*+>|<]|\d+[.)] )\S/m

const COMMENT = /^\s*(#|\/[/*]|\*|--|;)/
/** An assignment, or the end of a statement. Contracts end the items of a list with a semicolon, too. */
const STATEMENT = /^\s*([\w$]+ ){0,3}[\w.$-]+ ?[:+?]?= ?\S|^(?!\s*([-*+]|\w{1,4}[.)]) ).*[;{}]$/
/** `$E = mc^2$`, but not `${a} = ${b}` or `$A=$B`. */
const FORMULA = /\$[^\s$]([^$]*[^\s$])?\$(?![\w{(])/

/**
 * Whether a text is a program, a diff, a log or a file of settings. Markdown would make headings of their comments,
 * lists of changed lines, and take the indentation away.
 */
export function isCode(text: string): boolean {
  if (SCRIPT_OR_DIFF.test(text)) return true
  if (MARKDOWN.test(text)) return false
  if (INDENTED.test(text)) return true
  const lines = text.split('\n').filter(line => line.trim() && !COMMENT.test(line))
  return lines.filter(line => STATEMENT.test(line) && !FORMULA.test(line)).length * 2 > lines.length
}
