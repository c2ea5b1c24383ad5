import { fixedPieceAround } from './initialise.ts'
import { listenInNote } from './noteRoot.ts'

/**
 * Spares fixed pieces that are selected only in part when somebody writes over a selection, or deletes it. Chromium would
 * delete the whole line before such a piece, and take no letters.
 */
export function spareHalfSelected() {
  const spare = () => {
    const selection = getSelection()!
    if (selection.isCollapsed) return
    const range = selection.getRangeAt(0)
    const first = fixedPieceAround(range.startContainer)
    const last = fixedPieceAround(range.endContainer)
    if (first === last) return
    if (first) range.setStartAfter(first)
    if (last) range.setEndBefore(last)
  }
  listenInNote('beforeinput', spare)
  // Where the selection begins in a piece, Chromium sends no beforeinput for a letter.
  listenInNote('keypress', spare)
  listenInNote('cut', spare)
}
