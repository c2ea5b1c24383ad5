import type { CommandProps } from '@tiptap/core'

/** Turns headings and code into plain lines, and takes list items out of their list. Plain lines stay in their quote. */
export function turnIntoText({ editor, tr, commands }: CommandProps): boolean {
  if (editor.isActive('listItem') || editor.isActive('taskItem')) return commands.clearNodes()
  const { parent } = tr.selection.$from
  return (parent.type.name === 'paragraph' && tr.selection.$to.parent === parent) || commands.setParagraph()
}
