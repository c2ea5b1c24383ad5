import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { placeCaretBehind } from '../../editing/keyboard/gapCursor.ts'

/**
 * Puts the selection behind a block whose own field takes the focus, such as a cell of a database or a caption. What the app
 * then inserts goes there, not to where somebody wrote before.
 */
export const CaretBehindField = Extension.create({
  name: 'caretBehindField',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: { handleDOMEvents: { focusin: (view, { target }) => leaveFor(view, target as Element) } },
    }),
  ],
})

function leaveFor(view: EditorView, field: Element): false {
  const position = field === view.dom || !view.editable ? undefined : positionOfBlockAround(view, field)
  if (position === undefined) return false
  const { tr: transaction, selection, doc } = view.state
  const block = doc.nodeAt(position)!
  const isThere = selection.from <= position + block.nodeSize && selection.to >= position
  if (isThere || !block.isBlock || !block.isAtom) return false
  placeCaretBehind(transaction, position)
  view.dispatch(transaction)
  return false
}

function positionOfBlockAround(view: EditorView, field: Element): number | undefined {
  // On either side of the block.
  const edge = view.posAtDOM(field, 0)
  const start = edge - (view.state.doc.resolve(edge).nodeBefore?.nodeSize ?? 0)
  return [edge, start].find(position => view.nodeDOM(position)?.contains(field))
}
