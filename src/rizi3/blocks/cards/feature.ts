import type { Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { ReadOnlySelectAllCopy } from '../actions/readOnlySelectAllCopy.ts'
import { listenCardCommands } from './cardCommands.ts'
import cardStyles from './cards.css?inline'
import { CardsAsText } from './cardsAsText.ts'

addStyles(cardStyles, 'blocks')

/** What all cards share: the host's card menu, and copying from a memo that can only be read. */
export const cards: Feature = {
  extensions: {
    document: () => [ReadOnlySelectAllCopy],
    display: ({ selectable = true }) => (selectable ? [ReadOnlySelectAllCopy] : []),
    comment: () => [CardsAsText],
  },
  companions: { cardCommands: ({ editor }) => listenCardCommands(editor) },
}
