import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, PluginKey, Selection, TextSelection } from '@tiptap/pm/state'

/**
 * Lets a held Backspace or Delete erase text only: it stops before a table or card, which it would select for the next letter to
 * replace, and at the edge of the column or cell in which it was pressed.
 */
export function stopHeldKeys(): Plugin {
  let pressedIn: unknown
  return new Plugin({
    key: new PluginKey('stopHeldKeys'),
    props: {
      handleDOMEvents: {
        keydown({ state: { selection } }, event) {
          if (event.key !== 'Backspace' && event.key !== 'Delete') return false
          const { id } = containerAround(selection.$from).attrs
          if (!event.repeat) {
            // Erasing the last letter of a column removes the column, and takes the caret into another.
            pressedIn = id
            return false
          }
          if (id === pressedIn && isTextNext(selection, event.key === 'Backspace' ? -1 : 1)) return false
          event.preventDefault()
          return true
        },
      },
    },
  })
}

/** Whether the key would erase a letter, or join the line with another in the same column or cell. */
function isTextNext({ $from, empty }: Selection, side: -1 | 1): boolean {
  const { parent, parentOffset } = $from
  if (!empty || !parent.isTextblock) return false
  if (parentOffset !== (side < 0 ? 0 : parent.content.size)) return true
  const next = Selection.findFrom($from.doc.resolve(side < 0 ? $from.before() : $from.after()), side)
  return next instanceof TextSelection && containerAround(next.$from) === containerAround($from)
}

/** The column or cell around a position, or else the memo, which has no id. */
function containerAround($from: ResolvedPos): Node {
  let { depth } = $from
  while (depth > 0 && !$from.node(depth).type.spec.isolating) depth--
  return $from.node(depth)
}
