import * as Y from 'yjs'
import type { Copies } from './copies.ts'
import { type Key, keyOf, livingUnits, type Unit } from './sharedUnits.ts'

/** Where something can be written in a line of text. */
export interface PlaceInLine {
  text: Y.XmlText
  index: number
}

/** Right behind a letter, or a mention or the like, or before it. */
export function placeBeside(list: Y.XmlText | Y.XmlElement, key: Key, isBehind: boolean): PlaceInLine {
  const index = livingUnits(list).findIndex(unit => unit.key === key) + (isBehind ? 1 : 0)
  if (list instanceof Y.XmlText) return { text: list, index }
  const next = list.toArray()[isBehind ? index : index - 1]
  if (next instanceof Y.XmlText) return { text: next, index: isBehind ? 0 : next.length }
  return newTextAt(list, index)
}

export function endOfLine(block: Y.XmlElement): PlaceInLine {
  const last = block.toArray().at(-1)
  return last instanceof Y.XmlText ? { text: last, index: last.length } : newTextAt(block, block.length)
}

export function letterAt(text: Y.XmlText, index: number): Key {
  return keyOf(Y.createRelativePositionFromTypeIndex(text, index).item!)
}

function newTextAt(block: Y.XmlElement, index: number): PlaceInLine {
  const text = new Y.XmlText()
  block.insert(index, [text])
  return { text, index: 0 }
}

/** Writes a letter, or a mention or the like, anew. Tells where it is now, and all that had to make room. */
export function writeAt({ text, index }: PlaceInLine, unit: Unit): Copies {
  if (unit.letter !== undefined) {
    text.insert(index, unit.letter, unit.marks)
    return new Map([[unit.key, letterAt(text, index)]])
  }
  const line = text.parent as Y.XmlElement
  const element = copyOf((unit.item.content as Y.ContentType).type as Y.XmlElement)
  const at = line.toArray().indexOf(text)
  line.insert(index > 0 ? at + 1 : at, [element])
  const copies: Copies = new Map([[unit.key, keyOf(element._item!.id)]])
  const following = index > 0 ? livingUnits(text).slice(index) : []
  if (!following.length) return copies

  // A text can't hold anything but letters, so what follows becomes a text of its own.
  const rest = new Y.XmlText()
  line.insert(at + 2, [rest])
  for (const { letter, marks } of following) rest.insert(rest.length, letter!, marks)
  text.delete(index, following.length)
  const written = livingUnits(rest)
  following.forEach(({ key }, offset) => void copies.set(key, written[offset].key))
  return copies
}

/** Also of a deleted element, until its document forgets it. */
function copyOf(element: Y.XmlElement): Y.XmlElement {
  const copy = new Y.XmlElement(element.nodeName)
  for (const [name, { content }] of element._map) copy.setAttribute(name, content.getContent().at(-1))
  return copy
}
