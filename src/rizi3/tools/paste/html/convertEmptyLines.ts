const BLOCK = /^(P|DIV|H\d|UL|OL|TABLE|PRE|BLOCKQUOTE|HR)$/

/**
 * Makes paragraphs of empty lines. Online office programs write a line break between two blocks, which would show two
 * lines in a paragraph of its own; mails write it alone in a block, where ProseMirror's parser ignores it. Word writes a
 * non-breaking space, behind which one would go on.
 */
export function convertEmptyLines(body: HTMLElement) {
  for (const line of body.querySelectorAll('p, td'))
    if (line.textContent === '\u00a0' && !line.querySelector('img')) line.replaceChildren()
  for (const lineBreak of body.querySelectorAll('br')) {
    const neighbors = [besides(lineBreak, 'previousSibling'), besides(lineBreak, 'nextSibling')]
    const isAlone = neighbors.every(node => !node) && lineBreak.parentNode!.nodeName === 'DIV'
    const isBetweenBlocks = neighbors.some(isBlock) && neighbors.every(node => !node || isBlock(node))
    // Browsers end what was copied with one. A picture is a block of its own.
    const isNeedless = lineBreak.className === 'Apple-interchange-newline' || neighbors.some(isPicture)
    if (isNeedless) lineBreak.remove()
    else if (isAlone || isBetweenBlocks) lineBreak.replaceWith(body.ownerDocument.createElement('p'))
  }
}

const isPicture = (node: Node | null) => node?.nodeName === 'IMG'

export const isBlock = (node: Node | null) => node !== null && BLOCK.test(node.nodeName)

/** The next node on a side that is more than blanks and line breaks. */
export function besides(node: Node, side: 'previousSibling' | 'nextSibling'): Node | null {
  let next = node[side]
  while (next && (next.nodeName === 'BR' || (next instanceof Text && !next.data.trim()))) next = next[side]
  return next
}
