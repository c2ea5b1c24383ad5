import type { Editor } from '@tiptap/core'
import { listItemAround } from '../commands/listItemAround.ts'
import { isEmptyBlock } from './caretPlace.ts'

/** Enter in an indented line: the next one is indented, too, and plain otherwise. In an empty one it ends the indent. */
export function handleIndentedEnter(editor: Editor): boolean {
  const { empty, $from } = editor.state.selection
  const { type, attrs } = $from.parent
  if (!empty || type.name !== 'paragraph' || !(attrs.indent > 0) || listItemAround($from)) return false
  const chain = editor.chain().focus()
  if (isEmptyBlock(editor)) return chain.clearNodes().run()
  return chain
    .splitBlock({ keepMarks: false })
    .command(({ tr }) => {
      const line = tr.selection.$from
      tr.setNodeMarkup(line.before(), undefined, { id: line.parent.attrs.id, indent: attrs.indent })
      return true
    })
    .run()
}
