import type * as Y from 'yjs'
import { latestItem, replacedItem } from './attributeItems.ts'

/** Follows whether what this client wrote into an attribute of a block still counts. */
export interface OwnValue {
  /** Call it right after writing. */
  note(): void
  /**
   * Whether another value has taken its place whose author hadn't seen it, as after an offline stretch. Yjs keeps one of
   * two values that were written at once, and drops the other.
   */
  isDropped(): boolean
}

export function followOwnValue(
  yDoc: Y.Doc | undefined,
  isBlock: (element: Y.XmlElement) => boolean,
  attribute: string,
): OwnValue {
  let own: { id: Y.ID; origin: Y.ID | null; parent: Y.Item['parent'] } | undefined
  const current = () => latestItem(yDoc, isBlock, attribute).item
  return {
    note() {
      const item = current()
      own = item && { id: item.id, origin: item.origin, parent: item.parent }
    },
    isDropped() {
      const latest = current()
      if (!own || latest?.parent !== own.parent) return false
      // From each value to the one that its author replaced.
      let id: Y.ID | null = latest!.id
      while (id && !isSameId(id, own.origin)) {
        if (isSameId(id, own.id)) return false
        id = replacedItem(yDoc!, id)
      }
      return true
    },
  }
}

function isSameId(one: Y.ID, other: Y.ID | null): boolean {
  return other !== null && one.client === other.client && one.clock === other.clock
}
