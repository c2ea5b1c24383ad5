import { Extension } from '@tiptap/core'
import { Plugin, PluginKey, type Selection, TextSelection } from '@tiptap/pm/state'
import { comesFromSharedDocument } from '../yjs/repairDocument.ts'

const key = new PluginKey<boolean>('enterAtLineEnd')

/**
 * Whoever presses Enter at the end of a line wants a new line below. What a colleague has added behind the caret meanwhile
 * stays in its line.
 */
export const EnterAtLineEnd = Extension.create({
  name: 'enterAtLineEnd',
  // Before the keys of lists and quotes.
  priority: 400,
  addProseMirrorPlugins: () => [
    new Plugin<boolean>({
      key,
      state: {
        init: () => false,
        apply(transaction, wasAtEnd) {
          if (comesFromSharedDocument(transaction)) return wasAtEnd && transaction.selection.empty
          const isMoved = transaction.docChanged || transaction.selectionSet || transaction.getMeta(key)
          return isMoved ? isAtLineEnd(transaction.selection) : wasAtEnd
        },
      },
      props: {
        handleDOMEvents: {
          // A click where the caret stands already changes no selection.
          mousedown(view) {
            const { state } = view
            if (key.getState(state) && !isAtLineEnd(state.selection))
              view.dispatch(state.tr.setMeta(key, true))
          },
        },
        handleKeyDown(view, event) {
          const { selection, tr } = view.state
          if (event.key === 'Enter' && key.getState(view.state) && selection.$from.parent.isTextblock)
            view.dispatch(tr.setSelection(TextSelection.create(tr.doc, selection.$from.end())))
          return false
        },
      },
    }),
  ],
})

function isAtLineEnd({ empty, $from }: Selection): boolean {
  return empty && $from.parent.isTextblock && $from.parentOffset === $from.parent.content.size
}
