let copied: string | undefined

/** Remembers what this page has copied as Markdown. */
export function rememberCopiedMarkdown(markdown: string) {
  copied = markdown
}

/** Whether a text with Unix line ends is that Markdown. Its backslashes are escapes; those of other texts may be code. */
export const isCopiedMarkdown = (text: string): boolean => text === copied
