import { Extension, findParentNodeClosestToPos } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'

/**
 * Lines that are pasted into a list become its items, and those of a quote go on with the quote that they are pasted into. Whole
 * lines leave the line below them as it is.
 */
export const LinesInPlace = Extension.create({
  name: 'linesInPlace',
  // After the handlers of tables and databases.
  priority: 1,
  addProseMirrorPlugins: () => [
    new Plugin({ props: { transformPasted: fitLines, handlePaste: pasteBeforeLine } }),
  ],
})

function fitLines(slice: Slice, { state, dragging }: EditorView): Slice {
  // They are dropped elsewhere.
  if (dragging) return slice
  const { $from } = state.selection
  const quote = findParentNodeClosestToPos($from, ({ type }) => type.name === 'blockquote')
  const lines = unwrapNested(slice, quote !== undefined, { cells: ['blockquote'], frame: [] })
  const [list, item] = [$from.node(-2), $from.node(-1)]
  if (!isListItem(item?.type.name)) return lines
  const { content, openStart, openEnd } = lines
  const asItems = (contents: readonly (Node | Fragment)[]) => {
    const items = contents.map(each => item.type.create(null, each))
    return Fragment.from(list.type.create(null, items))
  }
  const [first] = content.content
  // Tasks become items, and items tasks.
  if (content.childCount === 1 && first.type.isInGroup('list') && first.firstChild!.type !== item.type)
    return new Slice(asItems(first.children.map(child => child.content)), openStart, openEnd)
  const isText = content.childCount > 1 && content.content.every(({ type }) => type.name === 'paragraph')
  return isText ? new Slice(asItems(content.content), openStart + 2, openEnd + 2) : lines
}

/**
 * Puts lines that were copied with their line breaks before the line at whose start the caret is. ProseMirror would mix them: a
 * heading or the tick of a task would go to the first of them.
 */
function pasteBeforeLine(view: EditorView, _event: ClipboardEvent, { content, openEnd }: Slice): boolean {
  const { selection, tr } = view.state
  const { $from, empty } = selection
  if (!empty || !$from.parent.isTextblock || $from.nodeBefore || !$from.nodeAfter) return false
  let lines = withoutEmptyEnd(content, openEnd)
  // The lines of a cell come without their table.
  while (lines?.childCount === 1 && lines.firstChild!.type.spec.tableRole) lines = lines.firstChild!.content
  if (!lines?.firstChild) return false
  const areItems = lines.childCount === 1 && lines.firstChild.firstChild?.type === $from.node(-1).type
  const $place = tr.doc.resolve($from.before(areItems ? -1 : undefined))
  const blocks = areItems ? lines.firstChild.content : lines
  if (!$place.parent.canReplace($place.index(), $place.index(), blocks)) return false
  tr.insert($place.pos, blocks).scrollIntoView()
  view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'pasteSlice').setMeta('keepsCaret', true))
  return true
}

/** The content without the empty line at its open end. Null where it ends otherwise. */
function withoutEmptyEnd(content: Fragment, openEnd: number): Fragment | null {
  const last = content.lastChild
  if (!last || !openEnd) return null
  const rest = last.isTextblock ? last.content : withoutEmptyEnd(last.content, openEnd - 1)
  if (!rest || (last.isTextblock && rest.size)) return null
  const before = content.cut(0, content.size - last.nodeSize)
  return rest.size ? before.addToEnd(last.copy(rest)) : before
}
