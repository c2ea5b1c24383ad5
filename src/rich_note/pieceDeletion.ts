import { leavesIn } from '../common/lineBehind.ts'
import { fixedPieceAround } from './initialise.ts'
import { listenInNote, noteRoot } from './noteRoot.ts'

/** A line above the piece while it is deleted: browsers delete nothing alone between two fixed pieces. */
const line = document.createElement('br')

/** Lets Backspace delete one fixed piece at a time. Browsers delete all in a row above the caret, and none behind a break. */
export function deletePieceByPiece() {
  // Soft keyboards don't name their keys, and WebKit sends no beforeinput at the start of a note.
  listenInNote('beforeinput', event => event.inputType.endsWith('Backward') && deletePieceAbove(event))
  listenInNote('keydown', event => event.key === 'Backspace' && deletePieceAbove(event))
  // Undo brings the line back with the piece, and selects both: the next letter would replace them.
  listenInNote('input', () => {
    if (!line.isConnected) return
    // Before the caret is set: WebKit wouldn't correct its offset, and the next Backspace would join the lines.
    line.remove()
    getSelection()!.collapseToEnd()
  })
}

function deletePieceAbove(event: Event) {
  const { isCollapsed, focusNode, focusOffset } = getSelection()!
  // What stands behind the caret. Within a text that is nothing, and the browser deletes a letter.
  const next = focusOffset ? focusNode!.childNodes[focusOffset] : focusNode
  if (!isCollapsed || !next || event.target !== noteRoot()) return
  const leaves = leavesIn(noteRoot())
  leaves.currentNode = next
  const piece = fixedPieceAround(leaves.previousNode())
  if (!piece) return
  event.preventDefault()
  piece.before(line)
  getSelection()!.getRangeAt(0).selectNode(piece)
  document.execCommand('delete')
}
