import { Extension } from '@tiptap/core'
import { Plugin, TextSelection } from '@tiptap/pm/state'
import { pageSelection } from '../../editing/selection/pageSelection.ts'

/** A touch whose end the web view never reported is forgotten after so many ms. */
const TOUCH_TIMEOUT = 2000
const END_DELAY = 100

/**
 * Keeps the selection when a long press opens the context menu, and takes the selection handles of phones away once the
 * editor has lost the focus.
 */
export const TouchSelectionGuard = Extension.create({
  name: 'touchSelectionGuard',
  addProseMirrorPlugins: () => {
    let isTouching = false
    let timer: ReturnType<typeof setTimeout>
    let kept: { from: number; to: number } | null = null
    const touch = (delay: number) => () => {
      isTouching = true
      clearTimeout(timer)
      timer = setTimeout(() => {
        isTouching = false
      }, delay)
    }
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            touchstart: touch(TOUCH_TIMEOUT),
            touchmove: touch(TOUCH_TIMEOUT),
            touchend: touch(END_DELAY),
            touchcancel: touch(0),
            contextmenu(view) {
              const { from, to, empty } = view.state.selection
              if (empty || !(view.state.selection instanceof TextSelection)) return
              kept = { from, to }
              requestAnimationFrame(() => {
                const range = kept
                kept = null
                if (!range || view.isDestroyed || !view.state.selection.empty) return
                const { doc, tr: transaction } = view.state
                if (range.to > doc.content.size) return
                view.dispatch(transaction.setSelection(TextSelection.create(doc, range.from, range.to)))
              })
            },
            blur(view) {
              if (view.state.selection.empty || isTouching || !matchMedia('(pointer: coarse)').matches) return
              requestAnimationFrame(() => {
                if (view.isDestroyed || view.hasFocus() || kept) return
                const selection = pageSelection(view)
                // It may have gone on to a field of somebody else, such as a comment's.
                if (selection && view.dom.contains(selection.anchorNode))
                  view.dom.ownerDocument.getSelection()?.removeAllRanges()
              })
            },
          },
        },
        view: () => ({ destroy: () => clearTimeout(timer) }),
      }),
    ]
  },
})
