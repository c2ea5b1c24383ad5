import type { Editor } from '@tiptap/core'
import { openBlockComment } from '../../collab/anchors/commentServices.ts'
import { getCardId } from '../../editing/blockTypes.ts'
import type { CardAction } from '../../editing/features.ts'
import { deleteBlockAt } from '../actions/blockRange.ts'
import { alignCard } from './alignCard.ts'
import { dispatchCardToolbarAction } from './cardElement.ts'

/** Does what was chosen in a card's toolbar or in the host's menu. Answers whether whoever offered it may close. */
export function runCardAction(
  editor: Editor,
  { position, element }: { position: number; element: Element },
  action: CardAction,
): boolean {
  switch (action) {
    case 'comment': {
      const node = editor.state.doc.nodeAt(position)
      return node !== null && openBlockComment(editor, position, node.type.name, getCardId(node))
    }
    case 'trash':
      editor.commands.focus()
      return deleteBlockAt(editor, position)
    case 'align-left':
    case 'align-center':
    case 'align-right':
      alignCard(editor, position, action.slice('align-'.length))
      return false
    default:
      dispatchCardToolbarAction(element, action)
      return true
  }
}
