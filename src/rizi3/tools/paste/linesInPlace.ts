import { Extension } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { endOfInsertion } from '../../editing/commands/writeOnBehind.ts'
import { draggedRange } from '../../editing/drag/heldBlocks.ts'
import { insertLines } from './insertLines.ts'

/** Lets lines take on the kind of the place where they are pasted or dropped. */
export const LinesInPlace = Extension.create({
  name: 'linesInPlace',
  // After the handlers of tables and databases.
  priority: 1,
  addProseMirrorPlugins: () => [
    new Plugin({ props: { transformCopied: endPlainly, handlePaste: pasteLines, handleDrop: dropLines } }),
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

function pasteLines(view: EditorView, { type }: ClipboardEvent, slice: Slice): boolean {
  const { tr } = view.state
  if (!insertLines(tr, slice)) return false
  view.dispatch(tr.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', type))
  return true
}

/** Selected text lands as if it were cut and pasted, but stays selected. Dropped on itself, it stays where it is. */
function dropLines(view: EditorView, event: DragEvent, slice: Slice, moves: boolean): boolean {
  const found = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!found || draggedRange(view)) return false
  const { selection, tr } = view.state
  // On the number of an item, ProseMirror finds the place before its line.
  const place = found.pos + Number(isListItem(tr.doc.resolve(found.pos).parent.type.name))
  if (moves && selection.from <= place && place <= selection.to) return true
  // Nobody writes on there: a list goes with its last item.
  if (moves) for (const { $from, $to } of selection.ranges.toReversed()) tr.deleteRange($from.pos, $to.pos)
  const start = tr.mapping.map(place)
  if (!tr.doc.resolve(start).parent.isTextblock) return false
  if (!insertLines(tr.setSelection(TextSelection.create(tr.doc, start)), slice)) return false
  tr.setSelection(TextSelection.between(tr.doc.resolve(start), tr.doc.resolve(endOfInsertion(tr))))
  view.focus()
  view.dispatch(tr.setMeta('uiEvent', 'drop'))
  return true
}
