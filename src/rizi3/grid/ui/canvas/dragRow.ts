import { getScrollerBounds } from '../../../ui/scrolling/getScrollerBounds.ts'
import { SIZE } from '../tokens.ts'
import type { Widget } from './createWidget.ts'

/** So near the edge of what can be seen a dragged row scrolls, in px. */
const EDGE = 48
/** In px per second. */
const FASTEST = 900
/** Whoever takes the row farther than this from the table's sides, in px, doesn't want it to scroll. */
const BESIDE = 64

/** Drags a row from a handle beside the table. Near an edge the table scrolls, and where it ends, the page. */
export function dragRow(widget: Widget, element: HTMLElement, row: number, start: PointerEvent): void {
  let pointer = start
  let last = performance.now()
  const ending = new AbortController()
  const { signal } = ending
  const { x, y } = widget._getMouseAbstractPoint(start)
  widget.stateManager.startMoveCol(0, row, x, y, start, 'row')
  widget.stateManager.updateInteractionState('grabing' as never)

  function look() {
    const page = getScrollerBounds(element)
    const box = element.getBoundingClientRect()
    const top = Math.max(page.top, box.top + SIZE.headerHeight)
    return { page, box, top, bottom: Math.min(page.bottom, box.bottom) }
  }

  /** Beside the rows, the first or last one that can be seen is meant. The widget itself finds none there. */
  function aim() {
    const { box, top, bottom } = look()
    const height = Math.max(top + 1, Math.min(pointer.clientY, bottom - 1))
    widget.eventManager.dealColumnMover(pointer.clientX - box.left, height - box.top, pointer)
  }

  function scroll(elapsed: number) {
    const { page, box, top, bottom } = look()
    const edge = Math.min(EDGE, (bottom - top) / 2)
    const beyond = Math.min(0, pointer.clientY - top - edge) + Math.max(0, pointer.clientY - bottom + edge)
    const aside = Math.max(box.left - pointer.clientX, pointer.clientX - box.right)
    if (!beyond || aside > BESIDE) return
    const speed = Math.min(1, Math.abs(beyond) / edge) * FASTEST
    const step = Math.sign(beyond) * Math.max(1, (speed * elapsed) / 1000)
    const before = widget.scrollTop
    widget.scrollTop += step
    const isPageNext = step > 0 ? box.bottom > page.bottom : box.top < page.top
    if (widget.scrollTop === before && isPageNext) page.scroller.scrollBy({ top: step })
  }

  function draw(time: number) {
    if (signal.aborted || !widget.stateManager.isMoveCol() || !element.isConnected) return end()
    // A page that was stuck for a while doesn't jump.
    scroll(Math.min(32, time - last))
    last = time
    aim()
    requestAnimationFrame(draw)
  }
  function follow(event: PointerEvent) {
    pointer = event
  }
  /** Comes before the widget puts the row down. */
  function drop(event: PointerEvent) {
    pointer = event
    aim()
    end()
  }
  const end = () => ending.abort()
  window.addEventListener('pointermove', follow, { capture: true, signal })
  window.addEventListener('pointerup', drop, { capture: true, signal })
  // Nobody holds the row any more, or nobody sees the table run.
  for (const type of ['pointercancel', 'blur']) window.addEventListener(type, end, { signal })
  requestAnimationFrame(draw)
}
