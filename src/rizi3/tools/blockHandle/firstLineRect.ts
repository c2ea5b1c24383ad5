/** The first line of text in a block; of a block without text, as much of its top as a line is high. */
export function firstLineRect(element: HTMLElement): DOMRect {
  const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    if (!text.textContent?.trim()) continue
    const range = element.ownerDocument.createRange()
    range.selectNodeContents(text)
    const line = range.getClientRects()[0]
    if (line?.height) return line
  }
  const { left, top, width, height } = element.getBoundingClientRect()
  return new DOMRect(left, top, width, Math.min(height, 28))
}
