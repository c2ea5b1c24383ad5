import type { Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import type { DeletedBlock } from './deletedBlocks.ts'
import { findLetters, LEAF } from './findLetters.ts'
import { mergedCell, type Span } from './mergedCell.ts'

/**
 * Brings what was late in a deleted block into its copy, and the selection. Without a copy, it makes a block of its own.
 * `before` is the document in which the block stood. Returns false where the block is gone: whoever deleted it may undo that.
 */
export function bringToCopy(tr: Transaction, block: DeletedBlock, before: Node): boolean {
  const { id, type, attributes, letters, node, selection } = block
  const copy = findBlock(tr.doc, id) ?? findBlock(tr.doc, lateLineOf(id))
  if (copy) {
    for (const [name, value] of Object.entries(attributes))
      if (name in copy.node.attrs && copy.node.attrs[name] !== value)
        tr.setNodeAttribute(copy.position, name, value)
    if (copy.node.isTextblock) addLetters(tr, copy.position + 1, copy.node, block)
    return copy.node.attrs.id !== lateLineOf(id)
  }
  const isLate = letters.some(({ isLate }) => isLate) || Object.keys(attributes).length > 0
  if (!node && !selection && !isLate) return true
  const ownPlace = placeIn(tr.doc, block)
  const place = ownPlace ?? endOfMergedCell(tr.doc, before, id)
  if (place === null) return false
  const joined = joinedTo(tr.doc, place, block, before)
  if (joined) addLetters(tr, joined.position, joined.node, block)
  if (joined) return true
  // What whoever deleted a line has seen goes with it. Merging a cell deletes none.
  const late = letters.filter(({ isLate, isUnseen }) => (ownPlace === null ? isLate : isUnseen))
  if (!node && !late.length) {
    if (selection) tr.setSelection(TextSelection.near(tr.doc.resolve(place), -1))
    return false
  }
  // Whoever deletes a list has seen its new lines. Where it was moved, the line before them is there again.
  const [nearest] = block.places
  const isSeen = !block.isUnseen && !late.length
  if (node && isSeen && nearest !== 'memo' && !findBlock(tr.doc, nearest?.id ?? '')) return true
  // What it holds may have been moved out.
  if (node && holds(node, ({ attrs }) => attrs.id && findBlock(tr.doc, attrs.id))) return true
  const line = tr.doc.type.schema.nodes[type]
  const $place = tr.doc.resolve(place)
  // Between the items of a list, a line would part it.
  const around = node ? [] : ($place.parent.contentMatchAt($place.index()).findWrapping(line) ?? [])
  const content =
    node ??
    line.create(
      { id: lateLineOf(id) },
      late.map(({ node }) => node),
    )
  tr.insert(
    place,
    around.reduceRight((inner, wrapper) => wrapper.create(null, inner), content),
  )
  const offset = node ? selection?.head : around.length + late.length
  if (selection) tr.setSelection(TextSelection.near(tr.doc.resolve(place + 1 + offset!), -1))
  return false
}

/** The id of the line in which the late letters of a deleted line stand, on whichever page it is made. */
export function lateLineOf(id: string): string {
  return `${id}-late`
}

function holds(node: Node, isWanted: (child: Node) => unknown): boolean {
  return node.children.some(child => isWanted(child) || holds(child, isWanted))
}

/** Adds the late letters that a line lacks, each behind the one that it stood behind, and deletes those that the user had deleted. */
function addLetters(tr: Transaction, start: number, line: Node, { letters, selection }: DeletedBlock) {
  const text = line.textBetween(0, line.content.size, '', LEAF)
  const places = findLetters(text, letters)
  // Else somebody has written on in the copy, maybe the same letters.
  const isUnchanged = places.filter(place => place >= 0).length === text.length
  /** The position behind each letter. */
  const positions = [start]
  // Where all that stood before was deleted first, and undo brings it back, its writer was behind it.
  let position = places.some(place => place >= 0) ? start : start + text.length
  let added = 0
  for (const [at, { isDeleted, isLate, node }] of letters.entries()) {
    const { size } = tr.doc.content
    if (places[at] >= 0) {
      position = start + places[at] + added
      if (isDeleted && isUnchanged) tr.delete(position, position + 1)
      else position++
    } else if (isLate) tr.insert(position, node)
    const growth = tr.doc.content.size - size
    added += growth
    position += Math.max(0, growth)
    if (!isDeleted) positions.push(position)
  }
  if (!selection) return
  const [$anchor, $head] = [selection.anchor, selection.head].map(offset =>
    tr.doc.resolve(positions[offset] ?? position),
  )
  tr.setSelection(TextSelection.between($anchor, $head, -1))
}

/** So few letters stand in any line. */
const FEW = 6

/**
 * Where the text of a line is now that was joined to the one above, unless that had the same words there `before`. Whoever did that
 * may have lacked its latest letters. A line that wasn't there was pasted: its writer has left them out.
 */
function joinedTo(doc: Node, place: number, { id, letters }: DeletedBlock, before: Node) {
  let end = place - 1
  let line = doc.resolve(place).nodeBefore
  for (; line && !line.isTextblock; end--) line = line.lastChild
  const old = line && findBlock(before, line.attrs.id)
  if (!line || !old) return null
  const textIn = (node: Node) => node.textBetween(0, node.content.size, '', LEAF)
  const text = textIn(line)
  // What this user has joined was there already.
  const textBefore = findBlock(before, id) ? textIn(old.node) : ''
  const find = (words: string) => {
    const at = text.lastIndexOf(words)
    if (at < 0 || textBefore.startsWith(words, at)) return null
    return { position: end - text.length + at, node: line.cut(at) }
  }
  const known = letters.filter(({ isDeleted }) => !isDeleted)
  while (known.length) {
    const found = find(known.map(({ sign }) => sign).join(''))
    if (found) return found
    const late = known.filter(({ isLate }) => isLate)
    if (!late.length || (late.length === known.length && known.length <= FEW)) break
    const latest = late.reduce((one, other) => (other.clock > one.clock ? other : one))
    known.splice(known.indexOf(latest), 1)
  }
  // Of a word that was being composed, they have seen letters that are gone.
  const lasting = letters.map(({ sign, isDeleted, isLate }) => (isDeleted || isLate ? '\n' : sign)).join('')
  const words = lasting.split('\n').find(({ length }) => length > FEW)
  return words ? find(words) : null
}

function placeIn(doc: Node, { places }: DeletedBlock): number | null {
  for (const place of places) {
    if (place === 'memo') return 0
    const found = findBlock(doc, place.id)
    if (found) return found.position + (place.isAround ? 1 : found.node.nodeSize)
  }
  return null
}

/** Merging leaves out the cells that are empty where somebody merges. */
function endOfMergedCell(doc: Node, before: Node, id: string): number | null {
  const old = findBlock(before, id)
  const spanOf = (id: string) => (findBlock(doc, id)?.node.attrs as Span | undefined) ?? null
  const cell = old && findBlock(doc, mergedCell(before.resolve(old.position), spanOf) ?? '')
  return cell && cell.position + cell.node.nodeSize - 1
}
