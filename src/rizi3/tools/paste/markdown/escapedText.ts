/** Signs that writers of Markdown escape, with and without that. Before a blank, `\[` begins a formula. */
const SIGNS = /\\[\\`*_\]~]|\\\[(?!\s)|&(?:amp|lt|gt|nbsp);|[\\`*_[\]~<>&]/g

const ENTITIES: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&nbsp;': ' ' }

/**
 * The text that was written as Markdown without any marks or blocks: all its signs are escaped. Null for any other, such
 * as code with a single `&lt;`.
 */
export function escapedText(markdown: string): string | null {
  const signs = markdown.match(SIGNS)
  if (!signs?.every(({ length }) => length > 1)) return null
  return markdown.replace(SIGNS, sign => ENTITIES[sign] ?? sign.slice(1))
}
