import { type Editor, getHTMLFromFragment } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'

/** For tests: puts the caret where a "|" stands in the memo's text, or selects what stands between two of them. */
export function takeCaret(editor: Editor): Editor {
  const marks: number[] = []
  editor.state.doc.descendants((node, position) => {
    for (const { index } of node.text?.matchAll(/\|/g) ?? []) marks.push(position + index - marks.length)
  })
  const { tr: transaction } = editor.state
  for (const mark of marks) transaction.delete(mark, mark + 1)
  const [anchor, head = anchor] = marks
  transaction.setSelection(TextSelection.create(transaction.doc, anchor, head))
  // The marks are no text that the user deletes.
  editor.view.dispatch(transaction.setMeta('preventAutolink', true).setMeta('addToHistory', false))
  editor.view.focus()
  return editor
}

/** For tests: the memo as HTML without ids, with a "|" at the caret or at both ends of a selection. */
export function withCaret({ state, schema }: Editor): string {
  const { from, to, empty } = state.selection
  const { doc } = state.tr.insertText('|', to).insertText(empty ? '' : '|', from)
  return getHTMLFromFragment(doc.content, schema).replace(/ data-id="[^"]*"/g, '')
}
