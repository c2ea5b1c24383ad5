import { FIXED_PIECE } from './initialise.ts'
import { listenInNote, noteRoot } from './noteRoot.ts'

/**
 * Spares fixed pieces that are selected only in part when somebody writes over a selection, or deletes it. Chromium would
 * delete the whole line before such a piece, and take no letters.
 */
export function spareHalfSelected() {
  listenInNote('beforeinput', () => {
    const selection = getSelection()!
    if (selection.isCollapsed) return
    const range = selection.getRangeAt(0)
    const pieces = [...noteRoot().querySelectorAll(FIXED_PIECE)]
    const first = pieces.find(piece => piece.contains(range.startContainer))
    const last = pieces.find(piece => piece.contains(range.endContainer))
    if (first === last) return
    if (first) range.setStartAfter(first)
    if (last) range.setEndBefore(last)
  })
}
