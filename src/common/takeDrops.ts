/**
 * Lets whatever is dropped onto the page from outside enter the way that pasted content does. Left to itself, the
 * browser would insert it as it is, or leave the page for a dropped link.
 */
export function takeDrops(findRoot: () => HTMLElement, insert: (data: DataTransfer) => void) {
  let isFromHere = false
  addEventListener('dragstart', () => {
    isFromHere = true
  })
  addEventListener('dragend', () => {
    isFromHere = false
  })
  addEventListener('dragover', event => {
    if (!isFromHere) event.preventDefault()
  })
  addEventListener('drop', event => {
    if (isFromHere) return
    event.preventDefault()
    const root = findRoot()
    const place = document.caretRangeFromPoint(event.clientX, event.clientY)
    if (!event.dataTransfer || !place || !root.contains(place.startContainer) || !root.isContentEditable)
      return
    root.focus()
    getSelection()!.setBaseAndExtent(
      place.startContainer,
      place.startOffset,
      place.startContainer,
      place.startOffset,
    )
    insert(event.dataTransfer)
  })
}
