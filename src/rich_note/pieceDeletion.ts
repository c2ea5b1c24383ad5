import { leavesIn } from '../common/lineBehind.ts'
import { FIXED_PIECE } from './initialise.ts'
import { inNote, listenInNote, noteRoot } from './noteRoot.ts'

/** Lets Backspace delete one fixed piece at a time. Browsers delete all in a row above the caret, and none behind a break. */
export function deletePieceByPiece() {
  // Soft keyboards don't name their keys, and WebKit sends no beforeinput at the start of a note.
  listenInNote('beforeinput', event => event.inputType.endsWith('Backward') && deletePieceAbove(event))
  listenInNote('keydown', event => event.key === 'Backspace' && deletePieceAbove(event))
}

function deletePieceAbove(event: Event) {
  const { isCollapsed, focusNode, focusOffset } = getSelection()!
  const next = focusOffset ? focusNode!.childNodes[focusOffset] : focusNode
  if (!isCollapsed || !next) return
  const leaves = leavesIn(noteRoot())
  leaves.currentNode = next
  const last = leaves.previousNode()
  const piece = inNote(FIXED_PIECE).find(each => each.contains(last))
  if (!piece) return
  leaves.currentNode = piece
  const above = leaves.previousNode()
  // The browser deletes a single piece below a text by itself, and undo leaves no line there.
  if (above instanceof Text && above.parentElement!.isContentEditable) return
  event.preventDefault()
  // Browsers delete nothing alone between two fixed pieces.
  piece.before(document.createElement('br'))
  getSelection()!.getRangeAt(0).selectNode(piece)
  document.execCommand('delete')
}
