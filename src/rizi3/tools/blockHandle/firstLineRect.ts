/** How far below the top of a block its first line may lie, in px: a picture's title stands under the picture. */
const HEADER = 64

/** The first line of text in a block; of a block that doesn't begin with text, as much of its top as a line is high. */
export function firstLineRect(element: HTMLElement): DOMRect {
  const { left, top, width, height } = element.getBoundingClientRect()
  const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    if (!text.textContent?.trim()) continue
    const range = element.ownerDocument.createRange()
    range.selectNodeContents(text)
    const line = range.getClientRects()[0]
    // The box of text for screen readers only, such as the name of a checkbox, is one pixel high.
    if (!line?.height || text.parentElement!.getBoundingClientRect().height <= 1) continue
    if (line.top < top + HEADER) return line
    break
  }
  return new DOMRect(left, top, width, Math.min(height, 28))
}
