import { findParentNodeClosestToPos } from '@tiptap/core'
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { insertPoint } from '@tiptap/pm/transform'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { holdsOnlyText } from '../../editing/commands/toggleCodeBlock.ts'
import { copiedText } from '../../editing/content/leafText.ts'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'
import { isAtStartOf } from '../../editing/selection/selectedLines.ts'

/**
 * Replaces the selection with text of one or more lines. Among items the lines are items, in a quote they go on with it, and the line
 * at whose start they are inserted stays what it is. False for whole blocks and cells, which stay what they are.
 */
export function insertLines(tr: Transaction, slice: Slice): boolean {
  if (!tr.doc.copy(slice.content).resolve(slice.openStart).parent.isTextblock) return false
  const { $from, $to } = tr.selection
  const depth = $from.sharedDepth($to.pos) + 1
  // What replaces a list from its first item on, together with lines below it, is no part of that list.
  if ($from.depth > depth && isAtStartOf(depth, $from)) tr.deleteSelection()
  const lines = fitPlace(slice, tr.selection.$from)
  if (!insertBeforeLine(tr, lines)) tr.replaceSelection(lines)
  return true
}

/** Gives lines the kind of the place. */
function fitPlace(slice: Slice, $place: ResolvedPos): Slice {
  const { type } = $place.parent
  if (type.spec.code && slice.content.content.every(holdsOnlyText)) {
    const text = copiedText(slice.content)
    return Slice.maxOpen(Fragment.from(type.create(null, text ? type.schema.text(text) : null)))
  }
  const quote = findParentNodeClosestToPos($place, ({ type }) => type.name === 'blockquote')
  const lines = unwrapNested(slice, quote !== undefined, { cells: ['blockquote'], frame: [] })
  const { content, openStart } = lines
  const first = content.firstChild!
  // Words go on with the line.
  if (first.isTextblock && content.childCount === 1) return lines
  if (isListItem($place.node(-1)?.type.name) && !$place.index(-1)) {
    const items = asItems(content, $place.node(-2))
    return items ? Slice.maxOpen(items) : lines
  }
  // Sub-items come without the item above them.
  const items = openStart > 3 && first.type.isInGroup('list') ? asItems(first.content, first) : null
  return items ? Slice.maxOpen(content.replaceChild(0, first.copy(items))) : lines
}

/** An item of the list for each line, but none for empty lines between others. Null for what can't be one, such as a picture. */
function asItems(lines: Fragment, list: Node): Fragment | null {
  const item = list.firstChild!.type
  const { paragraph } = item.schema.nodes
  const items = lines.content.flatMap((block, index) => {
    const { attrs, content, isTextblock, isAtom, type } = block
    if (isListItem(type.name) && item.validContent(content)) return item.create(attrs, content)
    if (type.spec.code || type.spec.isolating || isAtom) return block
    if (!isTextblock) return asItems(content, list)?.content ?? block
    const isEmpty = !block.textBetween(0, content.size, '', '.').trim()
    const isBetween = index > 0 && index < lines.childCount - 1
    return isEmpty && isBetween ? [] : item.create(null, paragraph.create(attrs, content))
  })
  const fitting = Fragment.from(items)
  return list.type.validContent(fitting) ? fitting : null
}

/**
 * Inserts lines before the one at whose start the selection is. Only the last of them, which is empty after a line break, goes on
 * with that. ProseMirror would mix them: a heading or the tick of a task would go to the first.
 */
function insertBeforeLine(tr: Transaction, { content, openEnd }: Slice): boolean {
  const { $from, $to } = tr.selection
  const $end = tr.doc.copy(content).resolve(content.size - openEnd)
  if (!$from.parent.isTextblock || !$end.parent.isTextblock) return false
  if (!$from.sameParent($to) || $from.nodeBefore || !$to.nodeAfter) return false
  // What holds nothing but the last line goes with it.
  let depth = $end.depth
  while (depth > 1 && !$end.index(depth - 1)) depth--
  const lines = content.cut(0, $end.before(depth))
  const place = lines.firstChild && insertPoint(tr.doc, $from.pos, lines.firstChild.type)
  if (place === null) return false
  tr.deleteSelection()
    .insert(place, lines)
    .insert($from.pos + lines.size, $end.parent.content)
  tr.setMeta('keepsCaret', true)
  return true
}
