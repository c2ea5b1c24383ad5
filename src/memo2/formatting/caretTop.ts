/** How far the lower end of the caret is below the top of the memo, in CSS pixels; 0 without a caret. */
export function getMemoCaretTop({ root }: { root: HTMLElement }): number {
  const selection = document.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  if (!range || !root.contains(range.startContainer)) return 0
  return rectOf(range).bottom - root.getBoundingClientRect().top
}

/** In an empty line, or beside an embed, a caret has no rectangle of its own. */
function rectOf(range: Range): DOMRect {
  const { startContainer, startOffset } = range
  if (!(startContainer instanceof Element) || !range.collapsed) return range.getBoundingClientRect()
  const neighbour = startContainer.childNodes[startOffset] ?? startContainer.lastChild
  return (neighbour instanceof Element ? neighbour : startContainer).getBoundingClientRect()
}
