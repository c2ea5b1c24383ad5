/**
 * Empties the browser's undo history of an editable element. Undo would bring lines that were deleted before into what
 * the element shows next. Chromium forgets the history of an element that leaves the page; WebKit keeps it.
 */
export function forgetUndo(root: HTMLElement) {
  const hasCaret = document.activeElement === root && getSelection()!.rangeCount > 0
  root.replaceWith(root)
  if (hasCaret) root.focus({ preventScroll: true })
}
