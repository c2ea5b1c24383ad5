import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { pageSelection } from './pageSelection.ts'

interface TapGuardOptions {
  isEditGranted(): boolean
  clearSelection(): void
  /** Drops what the host would still be told of the selection and the focus. */
  cancelPending(): void
  onDismiss?(reason: 'selection-collapsed' | 'cancel-tap'): void
}

interface Touch {
  time: number
  x: number
  y: number
  /** It began on selected text with one finger, and may still become a tap. */
  isTap: boolean
  isMultiFinger: boolean
}

const MOVE_THRESHOLD = 10
const LONG_PRESS = 500

/** What takes a tap for itself. */
const CONTROLS =
  'a, button, input, textarea, select, img, video, audio, [role="button"], [data-block-toolbar]'

/**
 * While somebody only reads in the app, a tap into the text drops what is selected, and the keyboard stays away. With
 * the right to write, a tap sets the caret as usual.
 */
export function installTapSelectionGuard(editor: Editor, options: TapGuardOptions): () => void {
  const { view } = editor
  const page = view.dom.ownerDocument
  const stop = new AbortController()
  let holdsText = false
  let isDismissing = false
  let touch: Touch | null = null

  const isActive = () =>
    !editor.isDestroyed && editor.isEditable && !options.isEditGranted() && view.hasFocus()

  function dismiss(reason: 'selection-collapsed' | 'cancel-tap') {
    if (isDismissing) return
    isDismissing = true
    holdsText = false
    options.cancelPending()
    view.dom.blur()
    options.clearSelection()
    options.cancelPending()
    options.onDismiss?.(reason)
    isDismissing = false
  }

  function lookAtSelection() {
    const before = holdsText
    holdsText = isActive() && !(editor.state.selection instanceof NodeSelection) && isTextSelected()
    if (before && !holdsText && !touch && isActive()) dismiss('selection-collapsed')
  }

  function isTextSelected(): boolean {
    const selection = pageSelection(view)
    if (!selection?.anchorNode || !selection.focusNode) return false
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
    const isInside = view.dom.contains(anchorNode) && view.dom.contains(focusNode)
    return isInside && !(anchorNode === focusNode && anchorOffset === focusOffset)
  }

  function isText(target: EventTarget | null): boolean {
    const element = target instanceof Text ? target.parentElement : target
    // Cards and other blocks that nobody writes in take a tap for themselves, too.
    return (
      element instanceof Element &&
      element.closest('[contenteditable]') === view.dom &&
      !element.closest(CONTROLS)
    )
  }

  function begin(event: TouchEvent) {
    const { clientX: x, clientY: y } = event.touches[0]
    const isMultiFinger = touch !== null || event.touches.length > 1
    const isTap = !isMultiFinger && isActive() && isTextSelected() && isText(event.target)
    touch = { time: event.timeStamp, x, y, isTap, isMultiFinger }
  }

  function move({ touches }: TouchEvent) {
    if (!touch) return
    const [{ clientX, clientY }] = touches
    const distance = Math.max(Math.abs(clientX - touch.x), Math.abs(clientY - touch.y))
    if (distance > MOVE_THRESHOLD || touches.length > 1) touch.isTap = false
  }

  function end(event: TouchEvent) {
    if (event.touches.length || !touch) return
    const { isTap, isMultiFinger, time } = touch
    touch = null
    if (isTap && event.timeStamp - time < LONG_PRESS && isText(event.target) && isActive()) {
      if (event.cancelable) event.preventDefault()
      dismiss('cancel-tap')
    } else if (!isMultiFinger) lookAtSelection()
  }

  const { signal } = stop
  page.addEventListener('selectionchange', lookAtSelection, { signal })
  page.addEventListener('touchstart', begin, { signal, capture: true, passive: true })
  page.addEventListener('touchmove', move, { signal, capture: true, passive: true })
  page.addEventListener('touchend', end, { signal, capture: true, passive: false })
  page.addEventListener('touchcancel', () => (touch = null), { signal, capture: true, passive: true })
  return () => stop.abort()
}
