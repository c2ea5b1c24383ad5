/** The empty line below content that ends in a table or a fixed piece. It's no part of that until somebody writes in it. */
const lastLine = document.createElement('br')

/** Offers a line below the last element if that fits the selector: without one, browsers lose letters there, or mix them up. */
export function offerLastLine(root: HTMLElement, selector: string) {
  if (root.isContentEditable && endsIn(root, selector)) root.append(lastLine)
}

/** Takes the line back where nobody writes any more. */
export function withdrawLastLine(root: HTMLElement) {
  if (root.lastChild === lastLine) lastLine.remove()
}

/** The HTML or text that was read from the element, without the line that is only offered. */
export function withoutLastLine(read: string, root: HTMLElement): string {
  return root.lastChild === lastLine ? read.replace(/(<br>|\n+)$/, '') : read
}

/**
 * HTML for the place of the selection, with a line to write on where it ends in an element that fits the selector, and no
 * text follows. As a part of what is inserted, the line comes and goes with it when somebody undoes and redoes.
 */
export function withLineBehind(html: string, root: HTMLElement, selector: string): string {
  const inserted = document.createRange().createContextualFragment(html)
  const selection = getSelection()!
  if (!endsIn(inserted, selector) || !selection.rangeCount) return html
  const rest = selection.getRangeAt(0).cloneRange()
  rest.collapse(false)
  rest.setEnd(root, root.childNodes.length)
  const leaves = leavesIn(rest.cloneContents())
  while (leaves.nextNode() && !isWithin(leaves.currentNode, selector))
    if (leaves.currentNode instanceof Text) return html
  return `${html}<br>`
}

/** Whether the last text, picture or line in the node belongs to an element that fits the selector. */
function endsIn(node: Node, selector: string): boolean {
  const last = leavesIn(node).lastChild()
  return last !== null && isWithin(last, selector)
}

/** A TreeWalker over the texts, pictures and line breaks in the node. */
export function leavesIn(node: Node): TreeWalker {
  return document.createTreeWalker(node, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, each => {
    const isLeaf = each instanceof Text ? /[^ \t\r\n]/.test(each.data) : !each.hasChildNodes()
    return isLeaf ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP
  })
}

function isWithin(leaf: Node, selector: string): boolean {
  return Boolean((leaf instanceof Element ? leaf : leaf.parentElement)?.closest(selector))
}
