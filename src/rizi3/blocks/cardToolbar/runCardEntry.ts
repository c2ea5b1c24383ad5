import type { Editor } from '@tiptap/core'
import { isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import type { CardAction } from '../../editing/features.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { getCardElementPos, readCardToolbarActions } from '../cards/cardElement.ts'
import {
  type CardToolbarEntry,
  getCardToolbarEntries,
  isCardToolbarEntryAvailable,
} from '../cards/cardToolbarEntries.ts'
import { runCardAction } from '../cards/runCardAction.ts'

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

/** Does what a button of a card's toolbar says, if the card offers it. Answers whether the toolbar has done its work. */
export function runCardEntry(editor: Editor, element: Element, action: CardAction): boolean {
  const position = getCardElementPos(editor, element)
  const isOffered = cardEntries(editor, element).some(entry => entry.action === action)
  return position !== null && isOffered && runCardAction(editor, { position, element }, action)
}
