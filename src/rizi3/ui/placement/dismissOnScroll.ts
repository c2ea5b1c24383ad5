import { overlayLayer } from '../overlays/overlayLayer.ts'
import { listenToScrolls } from '../scrolling/listenToScrolls.ts'

interface DismissOptions {
  onDismiss(): void
  /** Without an anchor, any scroll closes except those that happen inside the popover itself. */
  isSelfScroll?(target: EventTarget | null): boolean
  isDetached?(): boolean
  onDetached?(): void
  anchorEl?: Element | null
  /** How far the anchor may move, in px. */
  threshold?: number
}

/** Closes a popover once, when the page scrolls its anchor away. Returns what ends the watching. */
export function dismissOnScroll({
  onDismiss,
  isSelfScroll,
  isDetached,
  onDetached,
  anchorEl,
  threshold = 4,
}: DismissOptions): () => void {
  if (typeof document === 'undefined') return () => {}
  const start = anchorEl?.getBoundingClientRect()
  let frame = 0

  function hasMoved() {
    const now = anchorEl!.getBoundingClientRect()
    return Math.abs(now.left - start!.left) >= threshold || Math.abs(now.top - start!.top) >= threshold
  }

  /** Answers whether the watching has ended. */
  function check(hasLeft: () => boolean): boolean {
    const detached = isDetached?.() ?? false
    if (!detached && !hasLeft()) return false
    stop()
    if (detached) onDetached?.()
    else onDismiss()
    return true
  }

  const onScroll = (event: Event) =>
    void check(anchorEl ? hasMoved : () => !isSelfScroll?.(event.composedPath()[0] ?? event.target))

  function watch() {
    if (!check(hasMoved)) frame = requestAnimationFrame(watch)
  }

  function stop() {
    endScrolls()
    cancelAnimationFrame(frame)
  }

  const endScrolls = listenToScrolls(anchorEl ?? overlayLayer(), onScroll)
  if (anchorEl) frame = requestAnimationFrame(watch)
  return stop
}
