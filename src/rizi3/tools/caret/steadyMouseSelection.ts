import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'

/** Whether the latest transaction came from the mouse. */
const byMouse = new PluginKey<boolean>('steadyMouseSelection')

/**
 * Doesn't scroll while the mouse selects text that is in sight. ProseMirror would move lines off the edges of the page,
 * away from under the mouse, and a drag along one of them would select several.
 */
export const SteadyMouseSelection = Extension.create({
  name: 'steadyMouseSelection',
  addProseMirrorPlugins: () => [
    new Plugin({
      key: byMouse,
      state: {
        init: () => false,
        apply: (transaction, was) =>
          transaction.getMeta('appendedTransaction') ? was : Boolean(transaction.getMeta('pointer')),
      },
      props: {
        handleScrollToSelection(view) {
          if (!byMouse.getState(view.state)) return false
          const place = view.coordsAtPos(view.state.selection.head)
          const { top, bottom } = getScrollerBounds(view.dom)
          return place.bottom > top && place.top < bottom
        },
      },
    }),
  ],
})
