/** The Markdown of a block with its caption as a paragraph below. */
export function appendMarkdownDescription(markdown: string, caption: unknown): string {
  const text = typeof caption === 'string' ? caption.trim() : ''
  return text ? `${markdown}\n\n${text}` : markdown
}
