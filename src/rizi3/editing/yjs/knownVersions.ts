import type * as Y from 'yjs'
import { latestItem, replacedItem } from './attributeItems.ts'
import { awarenessStatesOf } from './sharedDocument.ts'

/**
 * The versions of an attribute that this client has had. Yjs keeps one of two values that were written at once, and drops
 * the other: merging them takes the version that both began from.
 */
export interface KnownVersions<Version> {
  /** Call it right after writing a version, and with each one that comes from others. */
  note(version: Version): void
  /** The latest known version that the author of the present value had seen. None if that can't be told. */
  common(): Version | undefined
  /** Tells from now on whether whoever wrote the present value still has the memo open. */
  followWriter(): () => boolean
}

export function followVersions<Version>(
  yDoc: Y.Doc | undefined,
  isBlock: (element: Y.XmlElement) => boolean,
  attribute: string,
): KnownVersions<Version> {
  let known = new Map<string, Version>()
  let knownBlock: Y.XmlElement | undefined
  const keyOf = (id: Y.ID | null | undefined) => (id ? `${id.client} ${id.clock}` : 'unwritten')
  return {
    note(version) {
      const { block, item } = latestItem(yDoc, isBlock, attribute)
      if (block !== knownBlock) known = new Map()
      knownBlock = block
      known.set(keyOf(item?.id), version)
    },
    common() {
      const { block, item } = latestItem(yDoc, isBlock, attribute)
      if (!block || block !== knownBlock) return undefined
      let id = item?.id ?? null
      const isUnknownHere = id?.client === yDoc!.clientID && !known.has(keyOf(id))
      // These are a colleague's notes. The binding has brought them from the old place of a card that was moved offline.
      if (isUnknownHere && attribute === 'notesContent') return undefined
      while (id && !known.has(keyOf(id))) id = replacedItem(yDoc!, id)
      return known.get(keyOf(id))
    },
    followWriter() {
      const client = latestItem(yDoc, isBlock, attribute).item?.id.client
      return () => yDoc !== undefined && awarenessStatesOf(yDoc).has(client!)
    },
  }
}
