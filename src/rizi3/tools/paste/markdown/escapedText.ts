import { isCopiedMarkdown } from '../../../editing/content/copiedMarkdown.ts'

/** Signs that writers of Markdown escape, with and without that. */
const SIGNS = /\\[\\`*_[\]~]|&(?:amp|lt|gt|nbsp);|[\\`*_[\]~<>&]/g

const ENTITIES: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&nbsp;': ' ' }

/**
 * The text of Markdown without any marks or blocks: all its signs are escaped. Null for any other text. Only backslashes
 * prove nothing, unless this page has written them: `find -name \*.ts`.
 */
export function escapedText(pasted: string): string | null {
  const markdown = pasted.replace(/\r\n?/g, '\n')
  const signs = markdown.match(SIGNS)
  if (!signs?.every(({ length }) => length > 1)) return null
  if (!signs.some(sign => sign in ENTITIES) && !isCopiedMarkdown(markdown)) return null
  return markdown.replace(SIGNS, sign => ENTITIES[sign] ?? sign.slice(1))
}
