import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'

/**
 * Keeps the caret in place while others write in the same text. After a remote change y-tiptap distrusts the relative
 * position of a caret whose block has another text now, and falls back to the old offset, which leads into the middle of a
 * word. It gets no offset to fall back to while the caret's Y.XmlText still exists. Returns what ends this.
 */
export function keepCaretInText(binding: ProsemirrorBinding): () => void {
  const { doc } = binding

  function isInLiveText(position: Y.RelativePosition | null): boolean {
    const found = position && Y.createAbsolutePositionFromRelativePosition(position, doc)
    return Boolean(found && !found.type._item?.deleted)
  }

  function dropOffsets() {
    const selection = binding.beforeTransactionSelection
    if (!selection) return
    const { anchor, head, absAnchor, absHead } = selection
    binding.beforeTransactionSelection = {
      ...selection,
      absAnchor: isInLiveText(anchor) ? -1 : absAnchor,
      absHead: isInLiveText(head) ? -1 : absHead,
    }
  }

  doc.on('beforeObserverCalls', dropOffsets)
  return () => doc.off('beforeObserverCalls', dropOffsets)
}
