import { type CommentCardBox, layoutCommentCards } from './layoutCommentCards.ts'

/** Between two cards, in px. */
const GAP = 12

/** The rail's header covers so much of the cards below it, in px. */
export const HEADER_HEIGHT = 44

/**
 * The top of each card in the rail. The open one stands beside its text, whatever stands above: the cards there may go
 * beyond the top, where the wheel brings them in. Without an open one, all stand below the header.
 */
export function placeCards(
  cards: readonly CommentCardBox[],
  openId: string | null,
): ReadonlyMap<string, number> {
  const belowHeader = cards.map(card => ({ ...card, anchorY: Math.max(card.anchorY, HEADER_HEIGHT) }))
  return layoutCommentCards(belowHeader, openId, GAP)
}

/** How far to scroll until a card is in sight, below the rail's header. Of one that is too high, the top counts. */
export function scrollToCard(
  card: { top: number; height: number },
  view: { top: number; bottom: number },
): number {
  const aboveTop = card.top - view.top - HEADER_HEIGHT
  const belowBottom = card.top + card.height + GAP - view.bottom
  return Math.min(aboveTop, Math.max(belowBottom, 0))
}
