import { Fragment, type Node } from '@tiptap/pm/model'
import { randomId } from '../../../common/randomId.ts'
import { RecordingStatus } from '../status.ts'
import { cardIdOf } from './attributes.ts'

/** How many blocks stand for a card: 0, 1, or 2 for several. */
export function countCardsWithId(document: Node, typeName: string, cardId: string): number {
  let count = 0
  document.descendants(node => {
    if (node.type.name === typeName && cardIdOf(node) === cardId) count++
    return count < 2 && !node.isTextblock
  })
  return Math.min(2, count)
}

/**
 * Gives each card of pasted content an id that no other card has, and lets none of them arrive recording. With `dropAll`
 * the cards are left out.
 */
export function repairDuplicateCardIds(
  content: Fragment,
  typeName: string,
  dropAll: boolean,
  used: Set<string>,
  isFree: (cardId: string) => boolean,
): Fragment {
  let isChanged = false
  const nodes: Node[] = []
  content.forEach(node => {
    if (node.type.name !== typeName) {
      const inside = repairDuplicateCardIds(node.content, typeName, dropAll, used, isFree)
      isChanged ||= inside !== node.content
      // What held nothing else gets an empty line: it couldn't be inserted without one.
      const kept = inside === node.content ? node : node.type.createAndFill(node.attrs, inside, node.marks)
      if (kept) nodes.push(kept)
      return
    }
    isChanged = true
    if (dropAll) return
    const own = cardIdOf(node)
    const isCopy = !own || used.has(own) || !isFree(own)
    const cardId = isCopy ? randomId() : own
    used.add(cardId)
    const { recordStartTime, recordEndTime } = node.attrs
    const attributes = {
      ...node.attrs,
      cardId,
      recordingStatus: RecordingStatus.IDLE,
      // The recording can only be gone on with where it was made.
      ...(isCopy && { recordEndTime: recordEndTime ?? recordStartTime }),
    }
    nodes.push(node.type.create(attributes, node.content, node.marks))
  })
  return isChanged ? Fragment.from(nodes) : content
}
