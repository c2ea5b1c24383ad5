import { Plugin } from '@tiptap/pm/state'

/**
 * Ends the selecting of cells wherever the mouse button is released. prosemirror-tables listens within the editor's shadow root:
 * after a release outside, cells would go on being selected under the mouse.
 */
export function endCellDrag(): Plugin {
  return new Plugin({
    props: {
      handleDOMEvents: {
        mousedown({ root }) {
          const end = (event: MouseEvent) => {
            if (!event.composedPath().includes(root)) root.dispatchEvent(new MouseEvent('mouseup'))
          }
          window.addEventListener('mouseup', end, { capture: true, once: true })
        },
      },
    },
  })
}
