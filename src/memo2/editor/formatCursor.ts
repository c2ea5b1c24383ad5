import Cursor from 'quill/blots/cursor.js'

/**
 * Quill's mark where a format was just chosen. It stays until something is written in it or the caret leaves it, also when a
 * composition in it is cancelled. When it goes, the caret keeps its place.
 */
export class FormatCursor extends Cursor {
  /** Takes the mark away. Gives the place of a caret that stood in it. */
  override restore() {
    const { parent, scroll, selection, textNode } = this
    const isUnused = textNode.data === Cursor.CONTENTS && selection.getNativeRange()?.start.node === textNode
    if (!parent || selection.composing || isUnused) return null
    const place = super.restore()
    const [range, native] = selection.getRange()
    if (place || !native) return place
    // The text behind the mark joins the text before it. Browsers would put a caret in either at an end of the line.
    scroll.optimize([], {})
    const { start, end } = native
    const isThere = start.node.isConnected && end.node.isConnected
    if (isThere) selection.setNativeRange(start.node, start.offset, end.node, end.offset)
    else selection.setRange(range, 'silent')
    return null
  }
}
