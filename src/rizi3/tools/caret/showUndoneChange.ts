import type { EditorEvents } from '@tiptap/core'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { OpenMemo } from '../../editing/features.ts'
import { revealFoldedPos } from '../../editing/headings/revealFoldedPos.ts'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'

/**
 * Scrolls to what an undo or redo has changed when none of it is in sight, wherever caret and focus are. Returns what ends
 * it.
 */
export function showUndoneChange({ editor }: OpenMemo): () => void {
  function show({ transaction }: EditorEvents['transaction']) {
    if (!transaction.getMeta(ySyncPluginKey)?.isUndoRedoOperation) return
    const { content } = transaction.before
    const from = content.findDiffStart(editor.state.doc.content)
    if (from === null) return
    const to = Math.max(from, content.findDiffEnd(editor.state.doc.content)!.b)
    revealFoldedPos(editor, from)
    const { scroller, top, bottom } = getScrollerBounds(editor.view.dom)
    const [start, end] = [from, to].map(position => {
      const line = editor.view.coordsAtPos(position)
      return (line.top + line.bottom) / 2
    })
    if (start > bottom || end < top) scroller.scrollBy({ top: start - (top + bottom) / 2 })
  }

  editor.on('transaction', show)
  return () => editor.off('transaction', show)
}
