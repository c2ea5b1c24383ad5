import type { Editor } from '@tiptap/core'

/** Whether the caret's line holds nothing, or only the line break that some keyboards leave. */
export function isEmptyBlock(editor: Editor | null | undefined): boolean {
  const parent = editor?.state.selection.$from.parent
  if (!parent?.isTextblock) return false
  const [only, ...others] = parent.children
  return !only || (!others.length && only.type.name === 'hardBreak')
}

export function isEmptyParagraph(editor: Editor | null | undefined): boolean {
  const parent = editor?.state.selection.$from.parent
  return parent?.type.name === 'paragraph' && parent.content.size === 0
}

export function isCaretAtBlockStart(editor: Editor | null | undefined): boolean {
  return editor?.state.selection.$from.parentOffset === 0
}
