import { Extension } from '@tiptap/core'
import { AllSelection, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { copySelectionTo } from '../../editing/content/copyAsJson.ts'
import { pageSelection } from '../../editing/selection/pageSelection.ts'
import { guardGridTableCopy } from './gridBlocks.ts'

const WRITABLE = 'input, textarea, select, [contenteditable="true"], [role="textbox"]'

/** Browsers select the whole page with Ctrl+A where nothing can be written. Here it selects the memo, and copies that. */
export const ReadOnlySelectAllCopy = Extension.create({
  name: 'readOnlySelectAllCopy',

  addProseMirrorPlugins() {
    const { editor } = this
    return [
      new Plugin({
        props: {
          // ProseMirror would read it as the text from the first line to the last, without the cards above and below.
          createSelectionBetween: ({ editable, state: { doc } }, $anchor, $head) =>
            !editable && $anchor.pos === 0 && $head.pos === doc.content.size ? new AllSelection(doc) : null,
        },
        view(view) {
          const selectAll = (event: KeyboardEvent) => {
            const isKey = event.key.toLowerCase() === 'a' || event.code === 'KeyA'
            const isCombination = (event.metaKey || event.ctrlKey) && !event.altKey && !event.shiftKey
            if (view.editable || !isKey || !isCombination || !shouldHandleReadOnlySelectAll(view, event))
              return
            event.preventDefault()
            view.dispatch(view.state.tr.setSelection(new AllSelection(view.state.doc)))
            const selection = view.dom.ownerDocument.getSelection()
            selection?.selectAllChildren(view.dom)
          }
          const copy = (event: ClipboardEvent) => {
            if (event.defaultPrevented || view.editable || !isSelectedInside(view)) return
            const { selection } = view.state
            if (selection.empty) return
            if (!guardGridTableCopy(editor, selection.content().content, true).ok)
              return event.preventDefault()
            if (!event.clipboardData) return
            event.preventDefault()
            event.clipboardData.clearData()
            copySelectionTo(event.clipboardData, view)
          }
          const page = view.dom.ownerDocument
          page.addEventListener('keydown', selectAll, true)
          page.addEventListener('copy', copy, true)
          return {
            destroy() {
              page.removeEventListener('keydown', selectAll, true)
              page.removeEventListener('copy', copy, true)
            },
          }
        },
      }),
    ]
  },
})

/** Not in a table that selects for itself, nor while somebody writes or has selected something elsewhere. */
export function shouldHandleReadOnlySelectAll(view: EditorView, event: KeyboardEvent): boolean {
  const [target] = event.composedPath()
  const root = view.root as Document | ShadowRoot
  for (const element of [target, root.activeElement]) {
    if (!(element instanceof Element)) continue
    if (element.closest('[data-grid-selectall]')) return false
    const control = element.closest(WRITABLE)
    if (control && !view.dom.contains(control)) return false
  }
  return selectedNode(view) === null || isSelectedInside(view)
}

function isSelectedInside(view: EditorView): boolean {
  return view.dom.contains(selectedNode(view))
}

/** Where the page's selection begins; null for a mere caret. */
function selectedNode(view: EditorView): Node | null {
  const selection = pageSelection(view)
  if (!selection) return null
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  return anchorNode === focusNode && anchorOffset === focusOffset ? null : anchorNode
}
