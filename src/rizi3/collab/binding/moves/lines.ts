import * as Y from 'yjs'
import { type List, type Unit, unitsOf } from './sharedUnits.ts'

/** All that ever stood in a line of text, in order: letters, and mentions and the like between them. */
export type Line = readonly Unit[]

/** The lines that the given places belong to. */
export function linesAt(places: Iterable<List>): Line[] {
  const blocks = new Set<Y.XmlElement>()
  for (const place of places) {
    if (place instanceof Y.XmlText) blocks.add(place.parent as Y.XmlElement)
    else if (isLine(place)) blocks.add(place as unknown as Y.XmlElement)
  }
  return [...blocks].map(lineOf)
}

export function lineOf(block: Y.XmlElement): Line {
  return unitsOf(block as unknown as List).flatMap(unit => {
    const { content } = unit.item
    const isText = content instanceof Y.ContentType && content.type instanceof Y.XmlText
    return isText ? unitsOf(content.type as unknown as List) : unit
  })
}

function isLine(list: List): boolean {
  // One with nothing but a mention in it has no text.
  if (list instanceof Y.XmlElement && ['paragraph', 'heading'].includes(list.nodeName)) return true
  for (let item = list._start; item; item = item.right)
    if (item.content instanceof Y.ContentType && item.content.type instanceof Y.XmlText) return true
  return false
}

/** The block whose line something stands in. */
export function blockAround({ item }: Unit): Y.XmlElement {
  const list = item.parent as Y.XmlText | Y.XmlElement
  return list instanceof Y.XmlText ? (list.parent as Y.XmlElement) : list
}
