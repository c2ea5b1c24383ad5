import * as Y from 'yjs'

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
  const isElement = (type: unknown) => type instanceof Y.XmlElement && isBlock(type)
  let own: { id: Y.ID; origin: Y.ID | null; parent: Y.Item['parent'] } | undefined
  // Y.XmlElement._map holds the latest item of each attribute. Check when upgrading Yjs.
  const current = () => {
    const [block] = yDoc?.getXmlFragment('default').createTreeWalker(isElement) ?? []
    return block?._map.get(attribute)
  }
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
        id = originOf(yDoc!, id)
      }
      return true
    },
  }
}

/** Yjs joins deleted items that follow each other: inside of one, each clock replaced the one before. */
function originOf(yDoc: Y.Doc, { client, clock }: Y.ID): Y.ID | null {
  const item = Y.getItem(yDoc.store, Y.createID(client, clock))
  if (!(item instanceof Y.Item)) return null
  return clock > item.id.clock ? Y.createID(client, clock - 1) : item.origin
}

function isSameId(one: Y.ID, other: Y.ID | null): boolean {
  return other !== null && one.client === other.client && one.clock === other.clock
}
