import { isRecord } from '../../../common/isRecord.ts'
import { blockType } from '../../editing/blockTypes.ts'
import { CARD_COMMAND_ACTIONS } from './cardToolbarEntries.ts'

/** What the host has a card do: the user chose it in the menu that the host drew. */
export interface CardCommand {
  cardId: string
  cardType: string
  command: string
  /** What to paste after a message-link card. */
  clipboard?: unknown
}

const FOR_ALL = ['close', 'copy', 'cut']

/** Null for anything that is no command, such as the page's own message that opened the menu. */
export function parseCardCommand(message: unknown): CardCommand | null {
  if (!isRecord(message)) return null
  const { cardId, cardType, command, clipboard } = isRecord(message.params) ? message.params : message
  if (
    typeof cardId !== 'string' ||
    !cardId ||
    typeof cardType !== 'string' ||
    !blockType(cardType)?.cardActions
  )
    return null
  const isMessageLink = cardType === 'messageLinkBlot'
  const isKnown =
    typeof command === 'string' &&
    (FOR_ALL.includes(command) ||
      Object.hasOwn(CARD_COMMAND_ACTIONS, command) ||
      (command === 'paste' && isMessageLink))
  if (!isKnown) return null
  return { cardId, cardType, command, ...(isMessageLink && { clipboard }) }
}
