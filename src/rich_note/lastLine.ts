import { endsIn } from '../common/lineBehind.ts'

export const FIXED_PIECE = '[contenteditable=false]'

/** The empty line below a note that ends in a fixed piece. It's no part of the note until somebody writes in it. */
const lastLine = document.createElement('br')

/** Offers a line below a fixed piece at the end of the note: without one, letters go to the note's start or are lost. */
export function offerLastLine(root: HTMLElement) {
  if (root.isContentEditable && endsIn(root, FIXED_PIECE)) root.append(lastLine)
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
