import type { EditorView } from '@tiptap/pm/view'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** The app moves its own view: `top` counts in px from the beginning of the page. */
    'editor.content.scroll.to': { top: number }
  }
}

/** What stays free above a place that the app scrolls to, for its own bar. */
const MARGIN = 100

/** Brings a place into sight. `element` shows it, and comes to stand at the given edge where the page scrolls itself. */
export function scrollToPlace(
  view: EditorView,
  position: number,
  element: unknown,
  edge: ScrollLogicalPosition,
) {
  if (getHostProps()?.isPC) {
    if (element instanceof Element) element.scrollIntoView({ behavior: 'smooth', block: edge })
    return
  }
  // A page that is as high as its content, inside a view that scrolls, has no scroll of its own.
  const top = view.coordsAtPos(position).top + window.scrollY
  hostBus.emit('editor.content.scroll.to', { top: Math.max(0, top - MARGIN) })
}
