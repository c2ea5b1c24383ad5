import { Extension, findParentNodeClosestToPos } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'

/** Lines that are pasted into a list become its items, and those of a quote go on with the quote that they are pasted into. */
export const LinesInPlace = Extension.create({
  name: 'linesInPlace',
  addProseMirrorPlugins: () => [new Plugin({ props: { transformPasted: fitLines } })],
})

function fitLines(slice: Slice, { state, dragging }: EditorView): Slice {
  // They are dropped elsewhere.
  if (dragging) return slice
  const { $from } = state.selection
  const quote = findParentNodeClosestToPos($from, ({ type }) => type.name === 'blockquote')
  const lines = unwrapNested(slice, quote !== undefined, { cells: ['blockquote'], frame: [] })
  const { content, openStart, openEnd } = lines
  const [list, item] = [$from.node(-2), $from.node(-1)]
  const isText = content.childCount > 1 && content.content.every(({ type }) => type.name === 'paragraph')
  if (!isText || !isListItem(item?.type.name)) return lines
  const items = content.content.map(line => item.type.create(null, line))
  return new Slice(Fragment.from(list.type.create(null, items)), openStart + 2, openEnd + 2)
}
