import { Plugin } from '@tiptap/pm/state'

/** Beyond this distance, in px, prosemirror-view takes a move of the pressed mouse for a new selection. */
const LONG = 8

/**
 * Lets selected text be dragged however fast the mouse starts. prosemirror-view would begin a new selection at the first long
 * move, which the browser tells of right before it begins the drag.
 */
export function dragSelectedText(): Plugin {
  let press: MouseEvent | null = null
  return new Plugin({
    props: {
      handleDOMEvents: {
        mousedown(view, event) {
          const { from, to, empty } = view.state.selection
          const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
          press = !empty && place && from <= place.pos && place.pos <= to ? event : null
          return false
        },
        mousemove(_view, move) {
          if (!press || Math.max(Math.abs(move.x - press.x), Math.abs(move.y - press.y)) <= LONG) return false
          press = null
          // prosemirror-view listens on the document.
          move.stopPropagation()
          return false
        },
        // WebKit may tell late of a move. The pressed mouse would select other text with it, and the drop would delete that.
        selectstart({ dragging, dom }, event) {
          if (dragging && dom.matches(':active')) event.preventDefault()
        },
      },
    },
  })
}
