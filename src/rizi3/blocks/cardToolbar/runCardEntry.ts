import type { Editor } from '@tiptap/core'
import { isCommentAvailable, openBlockComment } from '../../collab/anchors/commentServices.ts'
import { getCardId } from '../../editing/blockTypes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { deleteBlockAt } from '../actions/blockRange.ts'
import { GRID_BLOCK_DELETE_META } from '../actions/gridBlocks.ts'
import { alignCard } from '../cards/alignCard.ts'
import { dispatchCardToolbarAction, getCardElementPos, readCardToolbarActions } from '../cards/cardElement.ts'
import {
  type CardToolbarEntry,
  getCardToolbarEntries,
  isCardToolbarEntryAvailable,
} from '../cards/cardToolbarEntries.ts'

/** What a card offers now, as its toolbar shows it. A picture's caption and comments stand last. */
export function cardEntries(editor: Editor, card: Element): readonly CardToolbarEntry[] {
  const type = card.getAttribute('data-block-toolbar') ?? ''
  const conditions = {
    enabled: readCardToolbarActions(card),
    editable: editor.isEditable,
    commentAvailable: isCommentAvailable(editor) && !useEditorStore.getState().compatBlocked,
  }
  const entries = getCardToolbarEntries(type).filter(entry => isCardToolbarEntryAvailable(entry, conditions))
  if (type !== 'image') return entries
  const isLast = ({ action }: CardToolbarEntry) => action === 'caption' || action === 'comment'
  return [...entries.filter(entry => !isLast(entry)), ...entries.filter(isLast)]
}

/** Does what a button of a card's toolbar says. Answers whether the toolbar has done its work. */
export function runCardEntry(editor: Editor, card: Element, action: string): boolean {
  const position = getCardElementPos(editor, card)
  const node = position === null ? null : editor.state.doc.nodeAt(position)
  if (position === null || !node || !cardEntries(editor, card).some(entry => entry.action === action))
    return false
  const type = node.type.name
  if (action === 'comment') return openBlockComment(editor, position, type, getCardId(node))
  if (action === 'trash') {
    editor.commands.focus()
    return deleteBlockAt(
      editor,
      position,
      undefined,
      type === 'gridTable' ? GRID_BLOCK_DELETE_META : undefined,
    )
  }
  if (action.startsWith('align-')) {
    alignCard(editor, position, action.slice('align-'.length))
    return false
  }
  dispatchCardToolbarAction(card, action)
  return true
}
