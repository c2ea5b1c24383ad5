import type { CommandProps } from '@tiptap/core'

/** Turns headings, code and what was lifted out of lists before into plain lines. They stay in their quote. */
export function turnIntoText({ tr, commands }: CommandProps): boolean {
  const { $from, $to } = tr.selection
  const isPlainLine = $from.parent.type.name === 'paragraph' && $to.parent === $from.parent
  return isPlainLine || commands.setParagraph() || tr.docChanged
}
