import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Replaces selected blocks by what an input method or the keyboard of a phone writes, as ProseMirror does for the letters of other
 * keyboards. The browser would put the text into the nearest line, or into a cell of the selected table. Of several cells, every
 * keyboard replaces the one where the selection began, as in a spreadsheet: a mouse that slips over the edge of a cell selects two.
 */
export function typeOverBlocks(): Plugin {
  return new Plugin({
    key: new PluginKey('typeOverBlocks'),
    props: {
      handleTextInput(view, _from, _to, text) {
        if (!(view.state.selection instanceof CellSelection)) return false
        view.dispatch(typeOver(view.state, text))
        return true
      },
      handleDOMEvents: {
        compositionstart(view) {
          if (!areBlocksSelected(view)) return
          const transaction = typeOver(view.state, ' ')
          const { head } = transaction.selection
          view.dispatch(transaction.delete(head - 1, head))
          const line = view.domAtPos(view.state.selection.head).node
          // Chromium has counted where the caret goes while the block was still there. ProseMirror reads it after the first
          // listener of the event.
          const placeCaret = () => document.getSelection()?.collapse(line, line.childNodes.length)
          window.addEventListener('input', placeCaret, { capture: true, once: true })
        },
        beforeinput(view, event) {
          if (event.inputType !== 'insertText' || !event.data || !areBlocksSelected(view)) return false
          event.preventDefault()
          view.dispatch(typeOver(view.state, event.data))
          return true
        },
      },
    },
  })
}

function typeOver({ selection, tr }: EditorState, text: string): Transaction {
  if (selection instanceof CellSelection) tr.setSelection(new CellSelection(selection.$anchorCell))
  return tr.insertText(text).scrollIntoView()
}

function areBlocksSelected({ editable, state: { selection } }: EditorView): boolean {
  // Text in several cells or columns has a range in each.
  const isText = selection.$from.parent.inlineContent && selection.ranges.length === 1
  return editable && !selection.empty && !isText
}
