import { Extension, findParentNodeClosestToPos } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'

/**
 * Lines that are pasted into a list become its items, and those of a quote go on with the quote that they are pasted into. The line
 * at whose start they are pasted stays what it is.
 */
export const LinesInPlace = Extension.create({
  name: 'linesInPlace',
  // After the handlers of tables and databases.
  priority: 1,
  addProseMirrorPlugins: () => [
    new Plugin({
      props: { transformCopied: endPlainly, transformPasted: fitLines, handlePaste: pasteBeforeLine },
    }),
  ],
})

/** A line break at the end is an empty line, also where the next line begins a list, quote or the like. */
function endPlainly(slice: Slice, { state }: EditorView): Slice {
  const { $to } = state.selection
  const { content, openStart, openEnd } = slice
  const last = content.childCount - 1
  if (!$to.nodeAfter || last < 1 || content.child(last).nodeSize !== 2 * openEnd) return slice
  return new Slice(content.replaceChild(last, state.schema.nodes.paragraph.create()), openStart, 1)
}

function fitLines(slice: Slice, { state, dragging }: EditorView): Slice {
  // They are dropped elsewhere.
  if (dragging) return slice
  const { $from } = state.selection
  const quote = findParentNodeClosestToPos($from, ({ type }) => type.name === 'blockquote')
  const lines = unwrapNested(slice, quote !== undefined, { cells: ['blockquote'], frame: [] })
  const { content, openStart } = lines
  const first = content.firstChild
  // Whole blocks stay what they are, and words go on with the line.
  if (!first || !openStart || (first.isTextblock && content.childCount === 1)) return lines
  if (isListItem($from.node(-1)?.type.name) && !$from.index(-1)) {
    const list = asList(content, $from.node(-2))
    return list ? Slice.maxOpen(Fragment.from(list)) : lines
  }
  // Sub-items come without the item above them.
  const list = openStart > 3 && first.type.isInGroup('list') ? asList(first.content, first) : null
  return list ? Slice.maxOpen(content.replaceChild(0, list)) : lines
}

/** A list like the given one, with an item for each line. Null for what can't be an item, such as a picture. */
function asList(blocks: Fragment, { type, firstChild }: Node): Node | null {
  const item = firstChild!.type
  const { paragraph } = item.schema.nodes
  const itemsOf = (blocks: Fragment): Node[] =>
    blocks.content.flatMap(block => {
      const { attrs, content, isTextblock, isAtom } = block
      const { code, isolating } = block.type.spec
      if (isListItem(block.type.name) && item.validContent(content)) return item.create(attrs, content)
      if (code || isolating || isAtom) return block
      return isTextblock ? item.create(null, paragraph.create(attrs, content)) : itemsOf(content)
    })
  const items = Fragment.from(itemsOf(blocks))
  return type.validContent(items) ? type.create(null, items) : null
}

/**
 * Puts lines before the one at whose start the caret is. Only the last of them, which is empty after a line break, goes on with
 * that. ProseMirror would mix them: a heading or the tick of a task would go to the first.
 */
function pasteBeforeLine(view: EditorView, event: ClipboardEvent, { content, openEnd }: Slice): boolean {
  const { selection, tr } = view.state
  const { $from, empty } = selection
  if (!empty || !$from.parent.isTextblock || $from.nodeBefore || !$from.nodeAfter) return false
  const $end = tr.doc.copy(content).resolve(content.size - openEnd)
  if (!$end.parent.isTextblock) return false
  // What holds nothing but the last line goes with it.
  let depth = $end.depth
  while (depth > 1 && !$end.index(depth - 1)) depth--
  const lines = content.cut(0, $end.before(depth))
  const areItems =
    lines.childCount === 1 && lines.firstChild!.firstChild?.type === $from.node(-1).type && !$from.index(-1)
  const words = $end.parent.content
  if (!lines.size || (words.size && !areItems && content.lastChild!.type.name !== 'paragraph')) return false
  const $place = tr.doc.resolve($from.before(areItems ? -1 : undefined))
  const blocks = areItems ? lines.firstChild!.content : lines
  if (!$place.parent.canReplace($place.index(), $place.index(), blocks)) return false
  tr.insert($from.pos, words).insert($place.pos, blocks).scrollIntoView()
  view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', event.type).setMeta('keepsCaret', true))
  return true
}
