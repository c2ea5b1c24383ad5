import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import type { Context } from 'quill/modules/keyboard.js'

/**
 * Handles Delete at the end of a line like Backspace at the start of the next one: the first line keeps its list and
 * alignment. With Quill's own `handleDelete` it takes those of the next one.
 */
export function joinNextLine(this: { quill: Quill }, { index, length }: Range, context: Context): boolean {
  const { quill } = this
  const isAtEnd = context.offset === context.line.length() - 1
  if (!isAtEnd || index === quill.getLength() - 1) return true
  quill.keyboard.handleBackspace({ index: index + 1, length }, { ...context, offset: 0, prefix: '' })
  return false
}
