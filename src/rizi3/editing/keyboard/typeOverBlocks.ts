import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Replaces selected blocks and cells by what an input method or the keyboard of a phone writes, as ProseMirror does for the letters
 * of other keyboards. The browser would put the text into the nearest line, or into a cell of the selected table.
 */
export function typeOverBlocks(): Plugin {
  return new Plugin({
    key: new PluginKey('typeOverBlocks'),
    props: {
      handleDOMEvents: {
        compositionstart(view) {
          if (!areBlocksSelected(view)) return
          const transaction = view.state.tr.insertText(' ')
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
          view.dispatch(view.state.tr.insertText(event.data).scrollIntoView())
          return true
        },
      },
    },
  })
}

function areBlocksSelected({ editable, state: { selection } }: EditorView): boolean {
  // Text in several cells or columns has a range in each.
  const isText = selection.$from.parent.inlineContent && selection.ranges.length === 1
  return editable && !selection.empty && !isText
}
