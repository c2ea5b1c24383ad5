import type { ResolvedPos } from '@tiptap/pm/model'
import { Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'

/**
 * Lets a held Backspace or Delete erase text only: it stops at the table or card that it has selected, and at the edge of the
 * column or cell in which it was pressed.
 */
export function stopHeldKeys(): Plugin {
  let pressedIn: unknown
  return new Plugin({
    key: new PluginKey('stopHeldKeys'),
    props: {
      handleDOMEvents: {
        keydown({ state: { selection } }, event) {
          if (event.key !== 'Backspace' && event.key !== 'Delete') return false
          const { id, isAtStart } = containerAround(selection.$from)
          if (!event.repeat) {
            // Erasing the last letter of a column removes the column, and takes the caret into another.
            pressedIn = id
            return false
          }
          const isAtEdge = id !== pressedIn || (event.key === 'Backspace' && isAtStart)
          if (selection instanceof TextSelection && !isAtEdge) return false
          event.preventDefault()
          return true
        },
      },
    },
  })
}

/** The column or cell around a position, or else the memo, which has no id. */
function containerAround($from: ResolvedPos) {
  let { depth } = $from
  while (depth > 0 && !$from.node(depth).type.spec.isolating) depth--
  return { id: $from.node(depth).attrs.id, isAtStart: $from.pos - $from.start(depth) === $from.depth - depth }
}
