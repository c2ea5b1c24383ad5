/**
 * Puts a new copy of an editable element in its place, and gives it the focus once it's filled. What the browser's undo
 * history holds of the content before belongs to the old element: undo and redo bring nothing of it into the new one.
 */
export function renewRoot(root: HTMLElement, fill: (fresh: HTMLElement) => void) {
  const hasCaret = document.activeElement === root && getSelection()!.rangeCount > 0
  const fresh = root.cloneNode(false) as HTMLElement
  fill(fresh)
  root.replaceWith(fresh)
  if (hasCaret) fresh.focus({ preventScroll: true })
}
