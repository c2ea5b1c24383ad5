import type { EditorView } from '@tiptap/pm/view'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** The app scrolls its web view: `top` is in px from the top of the viewport. */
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
  const { top } = view.coordsAtPos(position)
  if (top >= 0) hostBus.emit('editor.content.scroll.to', { top: Math.max(0, top - MARGIN) })
  // The event can't name a place above the viewport. Only a page that scrolls by itself has one.
  else window.scrollBy({ top: top - MARGIN, behavior: 'smooth' })
}
