import * as Y from 'yjs'

/** The Yjs item with the latest value of an attribute of a block, deleted or not, and the block's element. */
export function latestItem(
  yDoc: Y.Doc | undefined,
  isBlock: (element: Y.XmlElement) => boolean,
  attribute: string,
): { block?: Y.XmlElement; item?: Y.Item } {
  const isElement = (type: unknown) => type instanceof Y.XmlElement && isBlock(type)
  const [block] = (yDoc?.getXmlFragment('default').createTreeWalker(isElement) ??
    []) as Iterable<Y.XmlElement>
  // Y.XmlElement._map holds the latest item of each attribute. Check when upgrading Yjs.
  return { block, item: block?._map.get(attribute) }
}

/** The value that the author of this one replaced. */
export function replacedItem(yDoc: Y.Doc, { client, clock }: Y.ID): Y.ID | null {
  const item = Y.getItem(yDoc.store, Y.createID(client, clock))
  if (!(item instanceof Y.Item)) return null
  // Yjs joins deleted items that follow each other: inside of one, each clock replaced the one before.
  return clock > item.id.clock ? Y.createID(client, clock - 1) : item.origin
}
