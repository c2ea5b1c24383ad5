import type { CommandProps } from '@tiptap/core'

/** Turns headings and code into plain lines, and takes list items out of their list. */
export function turnIntoText({ editor, commands }: CommandProps): boolean {
  const isInList = editor.isActive('listItem') || editor.isActive('taskItem')
  return isInList ? commands.clearNodes() : commands.setParagraph()
}
