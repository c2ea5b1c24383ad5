/** A comment's card beside the text, as far as its place depends on it. */
export interface CommentCardBox {
  id: string
  /** Where the commented text stands, in pixels from the top of what holds the cards. */
  anchorY: number
  height: number
  /** Tells cards at the same height apart. */
  order: number
}

/**
 * Finds the top of each card: beside its text, and clear of the others. The active one stands exactly there and pushes
 * the others up and down.
 */
export function layoutCommentCards(
  cards: readonly CommentCardBox[],
  activeId?: string | null,
  gap = 8,
): Map<string, number> {
  const sorted = [...cards].sort((one, other) => one.anchorY - other.anchorY || one.order - other.order)
  const tops = new Map<string, number>()
  const active = sorted.findIndex(card => card.id === activeId)

  let floor = Number.NEGATIVE_INFINITY
  for (const card of sorted.slice(Math.max(active, 0))) {
    const top = Math.max(card.anchorY, floor)
    tops.set(card.id, top)
    floor = top + card.height + gap
  }
  if (active < 0) return tops

  let ceiling = sorted[active].anchorY - gap
  for (const card of sorted.slice(0, active).reverse()) {
    const top = Math.min(card.anchorY, ceiling - card.height)
    tops.set(card.id, top)
    ceiling = top - gap
  }
  return tops
}
