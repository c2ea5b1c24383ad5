import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, Selection } from '@tiptap/pm/state'
import { dropPoint, type Mappable } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'
import { findBlock } from '../yjs/relativePositions.ts'
import { foldedSectionAt, foldPluginKey, getFoldState, positionOfBlock } from './foldState.ts'

/**
 * Call it when a block is picked up. For a folded heading it gives the range to drag, its section included; for any
 * other block null. Where the section is when it is dropped, and what is in it by then, is looked up at the drop.
 */
export function startSectionDrag(
  editor: Editor | null | undefined,
  position: number,
): { from: number; to: number } | null {
  return editor && !editor.isDestroyed ? startDrag(editor.view, position) : null
}

/** Ends the drag of a section that never got dropped. */
export function finishSectionDrag(editor: Editor | null | undefined) {
  if (editor && !editor.isDestroyed) endDrag(editor.view)
}

function startDrag(view: EditorView, position: number) {
  const section = foldedSectionAt(view.state, position)
  if (!section) return null
  view.dispatch(view.state.tr.setMeta(foldPluginKey, { type: 'beginSectionDrag', id: section.heading.id }))

  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const end = () => {
    listening.abort()
    if (!view.isDestroyed) endDrag(view)
  }
  // Ahead of everybody who takes the drop.
  window.addEventListener('drop', event => !view.isDestroyed && renewDraggedBlocks(view, event), options)
  document.addEventListener('dragend', end, options)
  // A drag has no end when somebody else's edit replaced the element that it began on.
  document.addEventListener('mousedown', end, options)
  const { from, to } = section
  return { from, to }
}

function endDrag(view: EditorView) {
  if (!getFoldState(view.state)?.drag) return
  view.dispatch(view.state.tr.setMeta(foldPluginKey, { type: 'endSectionDrag' }))
}

/** The dragged heading with what it hides now. Others may have changed that, or made the heading a plain line. */
function draggedSection(state: EditorState): { from: number; to: number } | null {
  const id = getFoldState(state)?.drag?.headingId
  const block = id ? findBlock(state.doc, id) : null
  if (!block || state.doc.resolve(block.position).depth > 0) return null
  const { position: from, node } = block
  return foldedSectionAt(state, from) ?? { from, to: from + node.nodeSize }
}

/** The blocks were copied when the drag began. Dropped like that, they would undo what others wrote in them since. */
function renewDraggedBlocks(view: EditorView, { dataTransfer }: DragEvent) {
  // A file from outside means that the drag was given up unnoticed.
  if (dataTransfer?.types.includes('Files')) view.dragging = null
  const section = view.dragging && draggedSection(view.state)
  if (!section) return
  const node = new DraggedBlocks(view.state.doc, section.from, section.to)
  view.dragging = Object.assign({ slice: node.content(), move: view.dragging!.move }, { node })
}

/** What a drop takes away from its old place, for everybody who handles drops. It never is the editor's selection. */
class DraggedBlocks extends Selection {
  constructor(doc: Node, from: number, to: number) {
    super(doc.resolve(from), doc.resolve(to))
  }
  map = (doc: Node, mapping: Mappable) => Selection.near(doc.resolve(mapping.map(this.from)))
  eq = (other: Selection) => other.from === this.from && other.to === this.to
  toJSON = () => ({ type: 'text', anchor: this.from, head: this.to })
}

/** Drops a folded section between two blocks. It stays folded; anywhere deeper the usual drop puts it down open. */
export function dropSection(view: EditorView, event: DragEvent, isMove: boolean): boolean {
  const { state } = view
  if (!isMove || !view.dragging || !getFoldState(state)?.drag) return false
  const section = draggedSection(state)
  // Somebody has deleted it.
  if (!section) return true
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

/** Lets a folded heading that was selected as a block be dragged by itself, too. */
export function dragSelectedSection(view: EditorView): boolean {
  const { selection } = view.state
  if (selection instanceof NodeSelection) startDrag(view, selection.from)
  return false
}
