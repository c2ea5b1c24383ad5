import { Fragment, type Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import { childrenBetween } from './childrenBetween.ts'
import { keepOrder } from './keepOrder.ts'
import { relativeSelection } from './selectionsInHistory.ts'

/** y-tiptap needs so many unchanged blocks to see that those behind a change only moved. */
const NEIGHBOURS = 2

/**
 * Returns the function that writes the editor's document into the Y.Doc. It compares only the blocks that changed since it
 * last wrote them or y-tiptap drew them. By itself, y-tiptap compares all blocks, several times with each key.
 */
export function writeChangedBlocks(binding: ProsemirrorBinding): (doc: Node) => void {
  const { doc: yDoc, type: memo, mapping } = binding
  /** The nodes of the Y.Doc's blocks. */
  let known: readonly Node[] = []

  const drawing = binding as unknown as { createDocumentContent(): Fragment; hasSharedContent: boolean }
  const draw = drawing.createDocumentContent
  drawing.createDocumentContent = () => {
    // A memo of which everything is undone is like a new one. A line written into it would stay above what redo restores.
    drawing.hasSharedContent = false
    const content = draw.call(binding)
    known = content.content
    return content
  }

  Object.assign(binding, {
    beforeAllTransactions() {
      const view = binding.prosemirrorView
      if (!view || binding.invalidContentError || binding.beforeTransactionSelection) return
      // When y-tiptap itself writes, it does so for a change that the Y.Doc lacks: the selection is looked up after that.
      binding.mux(() => {
        binding.beforeTransactionSelection = relativeSelection(binding, view.state)
      })
    },
  })

  const write = binding._prosemirrorChanged
  return doc => {
    if (binding.invalidContentError || (!memo.length && isPlaceholder(doc))) return
    const blocks = doc.children
    // Nothing is known of blocks that can't be drawn.
    if (known.length && known.length === memo.length) {
      const { from, to, end } = changedRange(known, blocks)
      const shared = childrenBetween(memo, from, to)
      const shown = doc.copy(Fragment.from(blocks.slice(from, end)))
      keepOrder(binding, shared, shown)
      updateYFragment(yDoc, shared, shown, binding)
      mapping.delete(shared)
      mapping.set(memo, doc)
      binding.beforeTransactionSelection = relativeSelection(binding, binding.prosemirrorView!.state)
    } else {
      keepOrder(binding, memo, doc)
      write.call(binding, doc)
    }
    known = blocks
  }
}

/** Whether the editor shows just the empty line that an empty Y.Doc lacks. */
function isPlaceholder(doc: Node): boolean {
  return doc.eq(doc.type.createAndFill()!)
}

/** The indices between which two lists differ, with the neighbours: `to` in the first, `end` in the second. */
function changedRange(before: readonly Node[], after: readonly Node[]) {
  const least = Math.min(before.length, after.length)
  let start = 0
  while (start < least && before[start] === after[start]) start++
  let same = 0
  while (same < least - start && before[before.length - same - 1] === after[after.length - same - 1]) same++
  const rest = Math.max(0, same - NEIGHBOURS)
  return { from: Math.max(0, start - NEIGHBOURS), to: before.length - rest, end: after.length - rest }
}
