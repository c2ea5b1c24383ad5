/**
 * Empties the browser's undo history of an editable element. Undo would bring lines that were deleted before into what
 * the element shows next. Browsers forget the history of an element that leaves the page.
 */
export function forgetUndo(root: HTMLElement) {
  const hasFocus = document.activeElement === root
  root.replaceWith(root)
  if (hasFocus) root.focus({ preventScroll: true })
}
