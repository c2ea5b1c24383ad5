import type { Editor } from '@tiptap/core'

/** Whether the selection stands in a heading of any level. */
export function isHeadingActive(editor: Editor | null | undefined): boolean {
  return editor?.isActive('heading') ?? false
}
