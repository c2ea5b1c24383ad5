import { TextSelection } from '@tiptap/pm/state'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { idOf } from './sharedItems.ts'

/** Where the caret belongs in a line. */
interface Place {
  line: string
  anchor: number
  head: number
}

/**
 * Keeps the caret in place while others write in the same text. After a remote change y-tiptap distrusts the relative
 * position of a caret whose block has another text now, and falls back to the old offset, which leads into the middle of a
 * word, or into another cell. It gets no offset to fall back to while the caret's text or line still exists. Returns what ends
 * this.
 */
export function keepCaretInText(binding: ProsemirrorBinding): () => void {
  const { doc } = binding
  let place: Place | null = null

  function trustPosition({ local }: Y.Transaction) {
    const selection = binding.beforeTransactionSelection
    if (selection?.type !== 'text') return
    const { absAnchor, absHead } = selection
    const [from, to] = [selection.anchor, selection.head].map(position => findInLine(position, doc))
    binding.beforeTransactionSelection = {
      ...selection,
      absAnchor: from ? -1 : absAnchor,
      absHead: to ? -1 : absHead,
    }
    if (local || !(from?.type instanceof Y.XmlText) || from.type !== to?.type) return
    const text = to.type._item!
    const line = idOf((text.parent as Y.XmlElement)._item)
    if (line && text.left?.content instanceof Y.ContentType)
      place = { line, anchor: offsetInLine(from), head: offsetInLine(to) }
  }

  /** Where two people begin to write in an empty line, y-tiptap makes their two texts one, and loses the caret in the second. */
  function putBack() {
    const view = binding.prosemirrorView
    const line = place && view && findBlock(view.state.doc, place.line)
    if (line) {
      const [anchor, head] = [place!.anchor, place!.head].map(offset => line.position + 1 + offset)
      const { tr, selection } = view!.state
      const isThere = selection.anchor === anchor && selection.head === head
      if (!isThere && line.node.isTextblock && head < line.position + line.node.nodeSize)
        view!.dispatch(tr.setSelection(TextSelection.create(tr.doc, anchor, head)))
    }
    place = null
  }

  doc.on('beforeObserverCalls', trustPosition)
  doc.on('afterAllTransactions', putBack)
  return () => {
    doc.off('beforeObserverCalls', trustPosition)
    doc.off('afterAllTransactions', putBack)
  }
}

function findInLine(position: Y.RelativePosition, doc: Y.Doc): Y.AbsolutePosition | null {
  const found = Y.createAbsolutePositionFromRelativePosition(position, doc)
  return found?.type._item?.deleted === false ? found : null
}

function offsetInLine({ type, index }: Y.AbsolutePosition): number {
  let offset = index
  for (let before = type._item!.left; before; before = before.left) {
    if (before.deleted) continue
    const text = before.content instanceof Y.ContentType && before.content.type
    offset += text instanceof Y.XmlText ? text.length : 1
  }
  return offset
}
