import * as Y from 'yjs'
import { isLine, type OwnInsertions } from './insertionsToUndo.ts'
import { typeOf } from './sharedItems.ts'

/** Gives a block that undo restores what others have set and written since in its copy, which goes. */
export function bringToRestored(block: Y.XmlElement, item: Y.Item, { insertions, written }: OwnInsertions) {
  const copy = typeOf(item)!
  if (block.nodeName === copy.nodeName)
    for (const [name, attribute] of copy._map)
      if (!attribute.deleted && !Y.isDeleted(insertions, attribute.id))
        block.setAttribute(name, attribute.content.getContent()[0])
  if (!written.includes(item) || !isLine(item)) return
  const [text, latest] = [block, copy].map(line => (line.length === 1 ? line.get(0) : null))
  if (text instanceof Y.XmlText && latest instanceof Y.XmlText) return rewrite(text, latest)
  block.delete(0, block.length)
  block.insert(0, copy.toArray().map(child => child.clone()) as (Y.XmlElement | Y.XmlText)[])
}

/** Letters that are in both stay, for other undo steps and comments name them. */
function rewrite(text: Y.XmlText, latest: Y.XmlText) {
  const before = lettersOf(text)
  const after = lettersOf(latest)
  const isSame = (one: number, other: number) =>
    JSON.stringify(before.at(one)) === JSON.stringify(after.at(other))
  const least = Math.min(before.length, after.length)
  let start = 0
  while (start < least && isSame(start, start)) start++
  let end = 0
  while (end < least - start && isSame(-1 - end, -1 - end)) end++
  const lengthOf = (letters: typeof before) => letters.reduce((sum, { insert }) => sum + insert.length, 0)
  const gone = lengthOf(before.slice(start, before.length - end))
  text.applyDelta([
    { retain: lengthOf(before.slice(0, start)) },
    // Yjs throws where it shall delete nothing in an empty text.
    ...(gone ? [{ delete: gone }] : []),
    ...after.slice(start, after.length - end),
  ])
}

function lettersOf(text: Y.XmlText): { insert: string; attributes?: object }[] {
  return text
    .toDelta()
    .flatMap(({ insert, attributes }: { insert: string; attributes?: object }) =>
      [...insert].map(letter => ({ insert: letter, attributes })),
    )
}
