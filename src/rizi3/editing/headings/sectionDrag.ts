import type { Editor } from '@tiptap/core'
import { type EditorState, Selection } from '@tiptap/pm/state'
import { dropPoint } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { draggedRange, holdBlocks, releaseBlocks } from '../drag/heldBlocks.ts'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'
import { findBlock } from '../yjs/relativePositions.ts'
import {
  type FoldAction,
  foldedSectionAt,
  foldPluginKey,
  getFoldState,
  positionOfBlock,
} from './foldState.ts'

/**
 * Call it when a block is picked up. For a folded heading it gives the range to drag, its section included; for any
 * other block null. Where the section is when it is dropped, and what is in it by then, is looked up at the drop.
 */
export function startSectionDrag(
  editor: Editor | null | undefined,
  position: number,
): { from: number; to: number } | null {
  return editor && !editor.isDestroyed ? holdSection(editor.view, position) : null
}

/** Ends the drag of a section that never got dropped. */
export function finishSectionDrag(editor: Editor | null | undefined) {
  if (editor && !editor.isDestroyed && getFoldState(editor.state)?.drag) releaseBlocks(editor.view)
}

/** The same for `holdBlocks`. */
export function holdSection(view: EditorView, position: number, copies?: boolean) {
  const section = foldedSectionAt(view.state, position)
  if (!section) return null
  const act = (action: FoldAction) => view.dispatch(view.state.tr.setMeta(foldPluginKey, action))
  holdBlocks(view, { copies, range: draggedSection, onEnd: () => act({ type: 'endSectionDrag' }) })
  act({ type: 'beginSectionDrag', id: section.heading.id })
  return { from: section.from, to: section.to }
}

/** The dragged heading with what it hides now. Others may have changed that, or made the heading a plain line. */
function draggedSection(state: EditorState): { from: number; to: number } | null {
  const id = getFoldState(state)?.drag?.headingId
  const block = id ? findBlock(state.doc, id) : null
  if (!block || state.doc.resolve(block.position).depth > 0) return null
  const { position: from, node } = block
  return foldedSectionAt(state, from) ?? { from, to: from + node.nodeSize }
}

/** Drops a folded section between two blocks. It stays folded; anywhere deeper the usual drop puts it down open. */
export function dropSection(view: EditorView, event: DragEvent, isMove: boolean): boolean {
  const { state } = view
  const section = getFoldState(state)?.drag && draggedRange(view)
  if (!isMove || !section) return false
  const pointer = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!pointer) return false
  const slice = state.doc.slice(section.from, section.to)
  const place = dropPoint(state.doc, pointer.pos, slice) ?? pointer.pos
  if (state.doc.resolve(place).depth > 0) return false
  const target = behindHidden(state, place)
  if (section.from <= target && target <= section.to) return true

  const transaction = state.tr.delete(section.from, section.to)
  const start = transaction.mapping.map(target)
  transaction.insert(start, slice.content)
  transaction.setSelection(Selection.near(transaction.doc.resolve(start + 1)))
  transaction.setMeta(foldPluginKey, { type: 'endSectionDrag' }).setMeta('uiEvent', 'drop')
  asOneUndoStep(view, () => view.dispatch(transaction.scrollIntoView()))
  view.focus()
  return true
}

/** What is dropped right below a folded heading comes to stand below its whole section. */
function behindHidden(state: EditorState, place: number): number {
  let index = state.doc.resolve(place).index()
  for (const [first, last] of getFoldState(state)!.hidden.values())
    if (first <= index && index <= last) index = last + 1
  return positionOfBlock(state.doc, index)
}
