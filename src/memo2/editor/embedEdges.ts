import Cursor from 'quill/blots/cursor.js'
import Embed from 'quill/blots/embed.js'
import type Quill from 'quill/core.js'
import { Range } from 'quill/core.js'
import type { Context } from 'quill/modules/keyboard.js'
import { OldMemoBlot } from '../blots/htmlBlots.ts'

export const MODIFIERS = { altKey: null, ctrlKey: null, metaKey: null, shiftKey: null }

/**
 * Deletes beside a picture or card, also with the keys for a whole word. Browsers would take it for a paragraph of its own
 * there, and pull it apart or into the text.
 */
export function deleteAtEmbedEdges(editor: Quill): void {
  const { keyboard, scroll } = editor
  type Delete = (range: Range, context: Context) => void
  const bind = (key: string, leafAfter: number, act: Delete) =>
    keyboard.addBinding({ key, ...MODIFIERS }, { collapsed: true }, (range: Range, context: Context) => {
      const node = document.getSelection()?.anchorNode
      const leaves = [node && scroll.find(node, true), scroll.leaf(range.index + leafAfter)[0]]
      if (!leaves.some(leaf => leaf instanceof Embed || leaf instanceof Cursor)) return true
      act.call(keyboard, range, context)
      return false
    })
  bind('Backspace', 0, keyboard.handleBackspace)
  bind('Delete', 1, keyboard.handleDelete)
}

/**
 * Handles an arrow beside a picture or card, which the caret or the selection takes in one step. Quill's own handlers do so
 * with the break of an empty line, too: they would turn a selection round there, or move a caret on from the end of one.
 */
export function crossEmbed(this: { quill: Quill }, { index, length }: Range, context: Context): boolean {
  const { quill } = this
  const { event, offset } = context
  const isBack = event.key === 'ArrowLeft'
  const next = isBack ? index - 1 : index + length + 1
  const isOnMark = document.getSelection()!.focusNode === quill.selection.cursor.textNode
  // From the mark of a format at the start of a line. `keepCaretBehindEmbeds` would put the caret back behind it.
  const leavesLine = isBack && !event.shiftKey && isOnMark && offset === 0 && index > 0
  // Browsers stop in front of a table or behind it, where letters would begin a new line.
  const tableAt = (place: number) => quill.getLeaf(place)[0]?.domNode.parentElement?.closest('table')
  const crossesTable = !event.shiftKey && !length && tableAt(index) !== tableAt(next)
  if (!leavesLine && !crossesTable && !(quill.getLeaf(isBack ? index : next)[0] instanceof Embed)) return true
  if (event.shiftKey) quill.setSelection(isBack ? next : index, length + 1, 'user')
  else quill.setSelection(next, 'user')
  return false
}

/**
 * Keeps a caret or selection that seems to end behind a picture or card from reaching in front of it. Browsers put it at the
 * start of the element's last guard after a tap there, which Quill takes for the start of the element. Where a format was
 * just chosen, Quill expects letters behind its mark, too.
 */
export function keepCaretBehindEmbeds(editor: Quill): void {
  const behindGuard = (node: Node | null, offset: number) => {
    const blot = node && offset === 0 && editor.scroll.find(node, true)
    // A selection may reach over Quill's mark to the text before it.
    if (blot instanceof Cursor) return document.getSelection()!.isCollapsed ? 1 : 0
    return blot instanceof Embed && node === blot.rightGuard ? 1 : offset
  }
  document.addEventListener('selectionchange', () => {
    const selection = document.getSelection()!
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
    const [anchor, focus] = [behindGuard(anchorNode, anchorOffset), behindGuard(focusNode, focusOffset)]
    if (anchor !== anchorOffset || focus !== focusOffset)
      selection.setBaseAndExtent(anchorNode!, anchor, focusNode!, focus)
  })
}

/**
 * Lets a selection that was drawn from the text into a picture or card end beside it, and puts a caret that stands in one
 * behind it. Else browsers take no letters.
 */
export function endSelectionBesideEmbeds(editor: Quill): void {
  document.addEventListener('selectionchange', () => {
    const selection = document.getSelection()!
    const { anchorNode, anchorOffset, focusNode, isCollapsed } = selection
    const blot = focusNode && editor.isEnabled() && editor.scroll.find(focusNode, true)
    if (!(blot instanceof Embed) || !blot.contentNode.contains(focusNode)) return
    // The words of a card can be copied.
    if (isCollapsed && !blot.contentNode.textContent) selection.setPosition(...blot.position(1))
    if (!editor.root.contains(anchorNode) || blot.contentNode.contains(anchorNode)) return
    const isFromAbove = blot.domNode.compareDocumentPosition(anchorNode!) & Node.DOCUMENT_POSITION_PRECEDING
    selection.setBaseAndExtent(anchorNode!, anchorOffset, ...blot.position(isFromAbove ? 0 : 1))
  })
}

/**
 * Takes some selected words of an older memo or card for a caret behind it. Quill takes those that begin a paragraph for the
 * whole piece: any key would delete or replace it.
 */
export function standBehindSelectedWords({ scroll, selection }: Quill): void {
  const toRange = selection.normalizedToRange.bind(selection)
  selection.normalizedToRange = place => {
    const range = toRange(place)
    return range.length && pieceAroundWords(scroll, place.native) ? new Range(range.index + 1) : range
  }
}

/** Keeps an older memo, which may hold years of notes, from one key too many: only who selects all of it can delete it. */
export function keepOldMemo(this: { quill: Quill }, { index }: Range, { event }: Context): boolean {
  const { scroll } = this.quill
  const isBack = event.key === 'Backspace'
  const piece = pieceAroundWords(scroll, document.getSelection()!.getRangeAt(0))
  // Delete would take what stands below the piece.
  if (piece) return isBack && !(piece instanceof OldMemoBlot)
  return !scroll.descendants(OldMemoBlot, isBack ? index - 1 : index, 1).length
}

/** The older memo or card that has the place among its words. A place with all of them stands for the piece itself. */
function pieceAroundWords(scroll: Quill['scroll'], place: AbstractRange): Embed | undefined {
  const range = document.createRange()
  range.setStart(place.startContainer, place.startOffset)
  range.setEnd(place.endContainer, place.endOffset)
  const piece = scroll.find(range.commonAncestorContainer, true)
  if (!(piece instanceof Embed) || !piece.contentNode.contains(range.commonAncestorContainer)) return
  const hasAll = String(range).trim() === piece.contentNode.textContent!.trim()
  return hasAll ? undefined : piece
}
