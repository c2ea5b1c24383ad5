/** The empty line below a note that ends in a fixed piece. It's no part of the note until somebody writes in it. */
const lastLine = document.createElement('br')

/** Gives the caret a place below a fixed piece that ends the note: without one, letters go to the note's start. */
export function offerLastLine(root: HTMLElement) {
  if (root.isContentEditable && endsInFixedPiece(root)) root.append(lastLine)
}

/** Offers the line where the caret stands between two fixed pieces. */
export function offerLineBetween({ focusNode, focusOffset }: Selection) {
  const nodes = [...(focusNode?.childNodes ?? [])]
  const hasContent = (node: Node) => node instanceof Element || node.textContent!.trim()
  const before = nodes.slice(0, focusOffset).filter(hasContent).at(-1)
  const after = nodes.slice(focusOffset).find(hasContent)
  if ([before, after].every(isFixedBlock)) focusNode!.insertBefore(lastLine, nodes[focusOffset])
}

function isFixedBlock(node?: Node): boolean {
  return (
    node instanceof HTMLElement &&
    !node.isContentEditable &&
    !getComputedStyle(node).display.startsWith('inline')
  )
}

/** Offers the line to whoever comes to write, and takes it back when undoing has put other lines below it. */
export function keepLastLine(root: HTMLElement) {
  root.addEventListener('focus', () => offerLastLine(root))
  root.addEventListener('input', event => {
    if ((event as InputEvent).inputType === 'historyUndo' && lastLine.nextSibling) lastLine.remove()
  })
}

/** The HTML or text that was read from the note, without the line that is only offered. */
export function withoutLastLine(read: string, root: HTMLElement): string {
  return root.lastChild === lastLine ? read.replace(/(<br>|\n+)$/, '') : read
}

function endsInFixedPiece(element: HTMLElement): boolean {
  const last = [...element.childNodes]
    .filter(node => node instanceof Element || node.textContent!.trim())
    .at(-1)
  if (!(last instanceof HTMLElement) || getComputedStyle(last).display.startsWith('inline')) return false
  return !last.isContentEditable || endsInFixedPiece(last)
}
