import { isCopiedMarkdown } from '../../../editing/content/copiedMarkdown.ts'

/** Signs that writers of Markdown escape, with and without that. Some are escaped only where a line begins with them. */
const SIGNS = /^[ \t]*\d*\\[#+=.)-]|\\[\\`*_[\]~]|&(?:amp|lt|gt|nbsp);|[\\`*_[\]~<>&]/gm

/** What nobody writes by hand. Other backslashes may be code: `find -name \*.ts`. */
const PROOF = /&(?:amp|lt|gt|nbsp);|\w\\_\w|^(?:\\[#+-]|\d+\\[.)])[ \t]/m

const ENTITIES: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&nbsp;': ' ' }

/** The text of Markdown without any marks or blocks: all its signs are escaped. Null for any other text. */
export function escapedText(pasted: string): string | null {
  const markdown = pasted.replace(/\r\n?/g, '\n')
  const signs = markdown.match(SIGNS)
  if (!signs?.every(({ length }) => length > 1)) return null
  if (!PROOF.test(markdown) && !isCopiedMarkdown(markdown)) return null
  // Tiptap writes an empty line as a blank where two follow each other.
  const lines = markdown.replace(/^&nbsp;$/gm, '')
  return lines.replace(SIGNS, sign => ENTITIES[sign] ?? sign.replace('\\', ''))
}
