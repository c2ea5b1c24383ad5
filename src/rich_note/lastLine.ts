/** The empty line below a note that ends in a fixed piece. It's no part of the note until somebody writes in it. */
const lastLine = document.createElement('br')

/**
 * Gives the caret a line behind a fixed piece at the end of the note, or at another place where a fixed piece follows, too.
 * Without one, letters go to the note's start or are lost.
 */
export function offerLine(root: HTMLElement, node: Node = root, offset = root.childNodes.length) {
  if (!root.isContentEditable) return
  const place = document.createRange()
  place.setStart(node, offset)
  const leaves = leavesIn(root)
  const before = leaves.filter(leaf => place.comparePoint(leaf, 0) < 0).at(-1)
  const after = leaves.find(leaf => place.comparePoint(leaf, 0) >= 0)
  if (!before || !isInFixedPiece(before, root)) return
  if (!after) root.append(lastLine)
  else if (isInFixedPiece(after, root)) place.insertNode(lastLine)
}

/** Offers the line to whoever comes to write, and takes it back when undoing has put other lines below it. */
export function keepLastLine(root: HTMLElement) {
  root.addEventListener('focus', () => offerLine(root))
  root.addEventListener('input', event => {
    if ((event as InputEvent).inputType === 'historyUndo' && lastLine.nextSibling) lastLine.remove()
  })
}

/** The HTML or text that was read from the note, without the line that is only offered. */
export function withoutLastLine(read: string, root: HTMLElement): string {
  return root.lastChild === lastLine ? read.replace(/(<br>|\n+)$/, '') : read
}

function leavesIn(node: Node): Node[] {
  if (node.hasChildNodes()) return [...node.childNodes].flatMap(leavesIn)
  return node instanceof Element || node.textContent!.trim() ? [node] : []
}

function isInFixedPiece(leaf: Node, root: HTMLElement): boolean {
  const piece = [...root.querySelectorAll('[contenteditable=false]')].find(each => each.contains(leaf))
  return piece !== undefined && !getComputedStyle(piece).display.startsWith('inline')
}
