/** More letters in a row than the screen of a phone has room for: an address, a key, a drawn line. */
const LONG_WORD = /[!-~]{45}/

/**
 * Keeps long words from widening what stands around them, which would then be drawn tiny. Other texts go on asking for
 * the room of their words, or a wide table would be squeezed to a letter a line. An animation that has ended shows
 * nowhere in the mail's HTML.
 */
export function breakLongWords(root: HTMLElement) {
  const holders = new Set<Element>()
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    if (LONG_WORD.test(walker.currentNode.nodeValue!)) holders.add(walker.currentNode.parentElement!)
  }
  holders.delete(root)
  const broken = { overflowWrap: 'anywhere' }
  for (const holder of holders) holder.animate([broken, broken], { fill: 'forwards' })
}
