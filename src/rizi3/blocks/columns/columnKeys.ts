import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection, TextSelection } from '@tiptap/pm/state'
import { listItemAround } from '../../editing/commands/listItemAround.ts'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { collapseSelection } from '../../editing/focus/clearEditorSelection.ts'
import { isCompactLayout } from '../../shell/config/modes.ts'
import { columnDepth } from './columnSlices.ts'
import { removeColumnAt } from './columnSteps.ts'

/** The caret's column, with its place in the container. Null outside of columns and in a table in one. */
function currentColumn({ state }: Editor) {
  const { $from } = state.selection
  const depth = columnDepth($from)
  if (!depth) return null
  for (let inner = $from.depth; inner > depth; inner--) if ($from.node(inner).type.spec.tableRole) return null
  return { $from, depth, container: depth - 1 }
}

function moveTo({ state, view }: Editor, position: number, bias: 1 | -1): true {
  const selection = Selection.near(state.doc.resolve(position), bias)
  view.dispatch(state.tr.setSelection(selection).scrollIntoView())
  return true
}

/** Goes on at the start of the next column, else below the columns, in a new line where there is none. */
export function focusNextColumn(editor: Editor): boolean {
  const place = currentColumn(editor)
  if (!place) return false
  const { $from, depth, container } = place
  const index = $from.index(container)
  const row = $from.node(container)
  if (row.maybeChild(index + 2))
    return moveTo(editor, $from.after(depth) + row.child(index + 1).nodeSize + 1, 1)
  return leaveBelow(editor, $from.after(container))
}

function leaveBelow(editor: Editor, after: number): true {
  const { state, view, schema } = editor
  if (state.doc.nodeAt(after)) return moveTo(editor, after, 1)
  const transaction = state.tr.insert(after, schema.nodes.paragraph.create())
  view.dispatch(transaction.setSelection(TextSelection.create(transaction.doc, after + 1)).scrollIntoView())
  return true
}

/** Goes to the end of the column before, else above the columns. At the start of a memo the key does nothing. */
export function focusPreviousColumn(editor: Editor): boolean {
  const place = currentColumn(editor)
  if (!place) return false
  const { $from, depth, container } = place
  const index = $from.index(container)
  const divider = index > 0 ? $from.node(container).child(index - 1) : null
  if (divider) return moveTo(editor, $from.before(depth) - divider.nodeSize - 1, -1)
  const above = $from.before(container)
  return above > 0 ? moveTo(editor, above, -1) : true
}

/** Whether the caret's textblock is the first or last thing in its column. */
function isAtEdge(editor: Editor, side: 'first' | 'last'): boolean {
  const place = currentColumn(editor)
  if (!place || !editor.state.selection.empty) return false
  const { $from, depth } = place
  for (let inner = depth; inner < $from.depth; inner++) {
    const index = side === 'first' ? 0 : $from.node(inner).childCount - 1
    if ($from.index(inner) !== index) return false
  }
  return true
}

const isAtTextEnd = ({ state }: Editor) =>
  state.selection.$from.parentOffset === state.selection.$from.parent.content.size

/** In a list, Tab and Backspace change the item's level first. */
const isInList = ({ state }: Editor) => listItemAround(state.selection.$from) !== undefined

export const columnKeys: Readonly<Record<string, (props: { editor: Editor }) => boolean>> = {
  /** All text of the column first, then the whole memo. */
  'Mod-a': ({ editor }) => {
    const place = currentColumn(editor)
    if (!place) return false
    const { $from, depth } = place
    const { doc, selection } = editor.state
    // A text selection can't begin or end with a picture or card. A column of those alone has no text.
    const first = Selection.findFrom(doc.resolve($from.start(depth)), 1, true)
    const last = Selection.findFrom(doc.resolve($from.end(depth)), -1, true)
    if (!first || !last || first.from > last.to) return false
    const [from, to] = [first.from, last.to]
    if (selection.from === from && selection.to === to) return editor.commands.selectAll()
    return editor.commands.setTextSelection({ from, to })
  },

  /** On a phone, Enter on an empty last line leaves the columns. */
  Enter: ({ editor }) => {
    const place = currentColumn(editor)
    if (!place || !isCompactLayout() || !isAtEdge(editor, 'last')) return false
    const { $from, depth, container } = place
    const isLastColumn = $from.index(container) >= $from.node(container).childCount - 2
    const isEmptyLine = $from.parent.type.name === 'paragraph' && $from.parent.content.size === 0
    if (!isLastColumn || !isEmptyLine || $from.depth !== depth + 1) return false
    const after = $from.after(container)
    const isOnly = $from.node(depth).childCount === 1
    if (!isOnly) editor.view.dispatch(editor.state.tr.delete($from.before(), $from.after()))
    return leaveBelow(editor, isOnly ? after : after - 2)
  },

  Tab: ({ editor }) => {
    if (!isAtEdge(editor, 'last') || !isAtTextEnd(editor) || isInList(editor)) return false
    focusNextColumn(editor)
    // From a selected card, the next Tab would go to its buttons.
    collapseSelection(editor.view)
    return true
  },
  ArrowDown: ({ editor }) =>
    isAtEdge(editor, 'last') && editor.view.endOfTextblock('down') && focusNextColumn(editor),
  ArrowUp: ({ editor }) =>
    isAtEdge(editor, 'first') && editor.view.endOfTextblock('up') && focusPreviousColumn(editor),

  /** At the very start of a column, it takes the column away. A line in a quote or a list leaves that first. */
  Backspace: ({ editor }) => {
    const place = currentColumn(editor)
    if (!place || !isAtEdge(editor, 'first') || place.$from.parentOffset > 0) return false
    if (place.$from.depth > place.depth + 1) return false
    const transaction = editor.state.tr
    const removed = removeColumnAt(transaction, place.$from.before(place.depth))
    if (!removed) return false
    transaction.setSelection(Selection.near(transaction.doc.resolve(removed.caret), removed.bias))
    // The next Backspace would delete a selected card.
    if (transaction.selection instanceof NodeSelection) writeOnBehind(transaction, removed.caret)
    editor.view.dispatch(transaction.scrollIntoView())
    editor.view.focus()
    return true
  },
}
