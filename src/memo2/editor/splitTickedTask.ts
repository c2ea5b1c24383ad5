import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import type { Context } from 'quill/modules/keyboard.js'

/** Handles Enter in a ticked task. The new task isn't ticked, also when it comes above. Quill unticks the lower one then. */
export function splitTickedTask(this: { quill: Quill }, range: Range, context: Context): void {
  const { quill } = this
  quill.keyboard.handleEnter(range, context)
  quill.formatLine(range.index + (context.offset ? 1 : 0), 1, 'list', 'unchecked', 'user')
}
