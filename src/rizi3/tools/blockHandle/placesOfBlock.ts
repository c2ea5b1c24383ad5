import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node } from '@tiptap/pm/model'
import { type Selection, TextSelection } from '@tiptap/pm/state'
import { getBlockRange } from '../../blocks/actions/blockRange.ts'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { placeGapCursor } from '../../editing/keyboard/gapCursor.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import type { PlaceInBlock } from '../slashMenu/slashItems.ts'
import type { FoundBlock } from './blockAtPoint.ts'

/** The selection at a place of a block. Null for a block that holds no text. */
export function selectionAt(
  editor: Editor,
  { node, position }: FoundBlock,
  place: PlaceInBlock,
): Selection | null {
  const { doc } = editor.state
  if (place === 'below') {
    // An empty line is replaced.
    if (node.type.name === 'paragraph' && !node.content.size) return TextSelection.create(doc, position + 1)
    // In a list, it comes to the end of the item and doesn't divide the list.
    const end = getBlockRange(editor, position)!.to
    return new GapCursor(doc.resolve(isListItem(node.type.name) ? end - 1 : end))
  }
  if (place === 'all') {
    const [$start, $end] = [position + 1, position + node.nodeSize - 1].map(edge => doc.resolve(edge))
    return TextSelection.between($start, $end)
  }
  const line = firstLine(node, position)
  return line && TextSelection.create(doc, line.position + line.node.nodeSize - 1)
}

/** Selects a place of a block, wherever the block is by now. Answers whether it is still there. */
export function selectAt(editor: Editor, block: FoundBlock, place: PlaceInBlock): boolean {
  const { doc, tr: transaction } = editor.state
  const { id } = block.node.attrs
  const now = id ? findBlock(doc, id) : block
  const selection = now && selectionAt(editor, now, place)
  if (!selection) return false
  // The host may insert there later: until then, the caret stays between the blocks.
  if (selection instanceof GapCursor) placeGapCursor(transaction, selection.head)
  else transaction.setSelection(selection)
  editor.view.dispatch(transaction)
  return true
}

function firstLine(node: Node, position: number): FoundBlock | null {
  let line: FoundBlock | null = node.isTextblock ? { node, position } : null
  node.descendants((inner, offset) => {
    if (!line && inner.isTextblock) line = { node: inner, position: position + 1 + offset }
    return !line
  })
  return line
}
