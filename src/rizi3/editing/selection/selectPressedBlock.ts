import { Extension } from '@tiptap/core'
import { NodeSelection, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Selects a pressed block before ProseMirror focuses the editor. ProseMirror itself selects it at mouseup; by then WebKit has
 * scrolled to the selection that the editor had without the focus, mostly a caret at the start of the memo.
 */
export const SelectPressedBlock = Extension.create({
  name: 'selectPressedBlock',

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          mousedown(view, event) {
            const isPlain = event.button === 0 && !event.shiftKey
            if (isPlain && view.editable && !view.hasFocus()) selectBlockAt(view, event)
            return false
          },
        },
      },
    }),
  ],
})

function selectBlockAt(view: EditorView, { target, clientX: left, clientY: top }: MouseEvent) {
  const { doc, tr: transaction } = view.state
  const position = view.posAtCoords({ left, top })?.inside ?? -1
  const node = position < 0 ? null : doc.nodeAt(position)
  // Beside a block, ProseMirror gives the nearest one.
  const isPressed = node && view.nodeDOM(position)?.contains(target as Node)
  if (!isPressed || !node.isBlock || !node.isAtom || !NodeSelection.isSelectable(node)) return
  view.dispatch(transaction.setSelection(NodeSelection.create(doc, position)).setMeta('pointer', true))
  // Where the browser focuses the editor, its caret goes to the start, and in a shadow root ProseMirror takes it over.
  view.focus()
}
