import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, PluginKey, Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { Platform } from '../../shell/platform.ts'

/** Where a key or an input event erases. */
const SIDES: Readonly<Record<string, -1 | 1 | undefined>> = {
  Backspace: -1,
  deleteContentBackward: -1,
  Delete: 1,
  deleteContentForward: 1,
}

/** In ms. Android's keyboards press a held key anew for each letter, faster than a finger does. */
const PRESSED_ANEW = 120

/**
 * Lets a held Backspace or Delete erase text only: it stops before a table or card, which it would select and then delete, and
 * at the edge of the column or cell in which it was pressed.
 */
export function stopHeldKeys(): Plugin {
  let isHeld = false
  let pressedAt = 0
  let pressedIn: unknown
  function stop({ state: { selection } }: EditorView, event: Event, side?: -1 | 1): boolean {
    if (!isHeld || !side) return false
    if (containerAround(selection.$from).attrs.id === pressedIn && isTextNext(selection, side)) return false
    event.preventDefault()
    return true
  }
  return new Plugin({
    key: new PluginKey('stopHeldKeys'),
    props: {
      handleDOMEvents: {
        keydown(view, event) {
          const isAnew = Platform.isAndroid() && event.timeStamp - pressedAt < PRESSED_ANEW
          isHeld = event.repeat || isAnew
          pressedAt = event.timeStamp
          // Erasing the last letter of a column removes the column, and takes the caret into another.
          if (!isHeld) pressedIn = containerAround(view.state.selection.$from).attrs.id
          return stop(view, event, SIDES[event.key])
        },
        beforeinput: (view, event) => stop(view, event, SIDES[event.inputType]),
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
