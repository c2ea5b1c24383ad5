import type { Editor } from '@tiptap/core'
import { revealFoldedPos } from '../../editing/headings/revealFoldedPos.ts'
import { FLASH_DURATION, flashRange } from '../../editing/view/anchorFlash.ts'
import { pinnedAbove, scrollToPlace } from '../../editing/view/scrollToPlace.ts'
import { Platform } from '../../shell/platform.ts'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { decodeAnchorLink } from './anchorLinkFormat.ts'
import { type AnchorLinkTarget, resolveAnchorLink } from './anchorLinkPlace.ts'

/** When a browser without the event "scrollend" has finished scrolling smoothly, in ms. */
const SCROLL_DURATION = 700

/** How far from the edges the target has to be, in px. */
const MARGIN = 16

/** How a link was opened: the level of its target, or why there is none. */
export type AnchorLinkResult = AnchorLinkTarget['level'] | 'miss' | 'ignored'

export function findLinkTarget(editor: Editor, link: string): AnchorLinkTarget | null {
  const anchor = editor.isDestroyed ? null : decodeAnchorLink(link)
  return anchor && resolveAnchorLink(editor.state.doc, anchor)
}

/** Scrolls to the place of a link and lets it flash. */
export function scrollToAnchorLink(editor: Editor, link: string): AnchorLinkResult {
  if (editor.isDestroyed || !decodeAnchorLink(link)) return 'ignored'
  const target = findLinkTarget(editor, link)
  if (!target) return 'miss'
  revealFoldedPos(editor, target.from)
  if (scrollToDocPos(editor, target.from)) flashAfterScroll(editor, link)
  else flashRange(editor, target, FLASH_DURATION)
  return target.level
}

function scrollToDocPos(editor: Editor, position: number): boolean {
  if (!Platform.isApp() && isInSight(editor, position)) return false
  scrollToPlace(editor.view, position, anchorTargetElement(editor, position), 'start')
  return true
}

/** Whether the place can be read: not beyond the edge of what scrolls it, nor under a pinned table header. */
export function isInSight(editor: Editor, position: number): boolean {
  const bounds = getScrollerBounds(editor.view.dom)
  const { top, bottom } = editor.view.coordsAtPos(position)
  const element = anchorTargetElement(editor, position)
  const hidden = element ? pinnedAbove(element) : 0
  return top >= bounds.top + hidden + MARGIN && bottom <= bounds.bottom - MARGIN
}

/** Others may write while the page scrolls, so the target is looked up again. */
function flashAfterScroll(editor: Editor, link: string) {
  function flash() {
    clearTimeout(timer)
    window.removeEventListener('scrollend', flash, true)
    const target = findLinkTarget(editor, link)
    if (target) flashRange(editor, target, FLASH_DURATION)
  }
  const timer = setTimeout(flash, SCROLL_DURATION)
  window.addEventListener('scrollend', flash, true)
}

/** The block without text at the position, or the element of the text there. */
export function anchorTargetElement({ view, state }: Editor, position: number): Element | null {
  const node = state.doc.nodeAt(position)
  const dom = node?.isBlock && node.isAtom ? view.nodeDOM(position) : view.domAtPos(position).node
  return dom instanceof Element ? dom : (dom?.parentElement ?? null)
}
