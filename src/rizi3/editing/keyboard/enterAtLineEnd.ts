import { Plugin, PluginKey, type Selection, TextSelection } from '@tiptap/pm/state'
import { typesOrMoves } from './keepStoredMarks.ts'

/** Whether the caret was at the end of its line when the user last typed or moved it. */
const key = new PluginKey<boolean>('enterAtLineEnd')

/** Enter at the end of a line begins a new one below, also when a colleague has meanwhile written behind the caret. */
export function enterAtLineEnd(): Plugin<boolean> {
  return new Plugin<boolean>({
    key,
    state: {
      init: () => false,
      apply: (transaction, wasAtEnd) =>
        typesOrMoves(transaction) ? isAtLineEnd(transaction.selection) : wasAtEnd,
    },
    props: {
      handleDOMEvents: {
        // Whoever clicks before the colleague's words means to split the line. The caret is there already, so that no event
        // tells of it.
        mousedown({ state, dispatch }) {
          const { selection, tr } = state
          if (key.getState(state) && !isAtLineEnd(selection)) dispatch(tr.setSelection(selection))
        },
      },
      handleKeyDown({ state, dispatch }, event) {
        const { selection, storedMarks, doc, tr } = state
        const { $from } = selection
        if (event.key === 'Enter' && key.getState(state) && $from.parent.isTextblock)
          // setSelection clears the stored marks, and bold that was switched off would be on again in the new line.
          dispatch(tr.setSelection(TextSelection.create(doc, $from.end())).setStoredMarks(storedMarks))
        return false
      },
    },
  })
}

function isAtLineEnd({ empty, $from }: Selection): boolean {
  const { isTextblock, type, content } = $from.parent
  return empty && isTextblock && !type.spec.code && $from.parentOffset === content.size
}
