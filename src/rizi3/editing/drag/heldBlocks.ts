import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, Selection } from '@tiptap/pm/state'
import { dropPoint, type Mappable } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../commands/listItemAround.ts'

interface BlockRange {
  from: number
  to: number
}

export interface HeldBlocks {
  /** Where the dragged blocks are in this state; null when somebody has deleted them. */
  range(state: EditorState): BlockRange | null
  /** Whether the drop copies them. Without it, the keys held at the drop decide. */
  copies?: boolean
  /** Called once, when the drag is over in whatever way. */
  onEnd?(): void
}

const drags = new WeakMap<EditorView, HeldBlocks & { end(): void }>()

/**
 * Remembers what is dragged out of an editor until the drag ends. ProseMirror copies the blocks when the drag begins
 * and forgets their place (`view.dragging.node`) when a remote edit reaches them: dropped like that, they would undo
 * the edit, and the drop would delete the selection instead of them.
 */
export function holdBlocks(view: EditorView, held: HeldBlocks) {
  drags.get(view)?.end()
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const end = () => {
    listening.abort()
    drags.delete(view)
    if (view.isDestroyed) return
    view.dragging = null
    held.onEnd?.()
  }
  drags.set(view, { ...held, end })
  // On the window, ahead of everybody who takes the drop.
  window.addEventListener('drop', event => renewDragging(view, event), options)
  // For the line that shows where the blocks will stand.
  window.addEventListener('dragover', event => fitSlice(view, event), options)
  document.addEventListener('dragend', end, options)
  // No dragend comes when a remote edit has replaced the element that the drag began on.
  document.addEventListener('mousedown', end, options)
}

/** Where the blocks are that are being dragged out of this editor; null without such a drag. */
export function draggedRange(view: EditorView): BlockRange | null {
  return drags.get(view)?.range(view.state) ?? null
}

export function heldBlocks(view: EditorView): HeldBlocks | undefined {
  return drags.get(view)
}

export function releaseBlocks(view: EditorView) {
  drags.get(view)?.end()
}

/** Takes the dragged blocks anew from the document, right before they are dropped. */
function renewDragging(view: EditorView, event: DragEvent) {
  const drag = drags.get(view)
  if (!drag || view.isDestroyed || !view.dragging) return
  const types = event.dataTransfer?.types ?? []
  // A file from outside: the drag was given up unnoticed.
  if (types.includes('Files') && !types.includes('text/html')) return drag.end()
  const range = drag.range(view.state)
  if (!range) {
    event.preventDefault()
    event.stopPropagation()
    return drag.end()
  }
  const node = selectionOf(view.state.doc, range)
  const slice = sliceOf(view.state.doc, range)
  view.dragging = Object.assign({ slice, move: view.dragging.move }, { node })
  fitSlice(view, event)
}

/**
 * Drops items of a list as a list of their own where there is none: `dropPoint` finds no place for an open slice there,
 * and ProseMirror would tear the text under the pointer apart.
 */
function fitSlice(view: EditorView, { clientX, clientY }: DragEvent) {
  const { dragging, state } = view
  const range = draggedRange(view)
  const item = range && state.doc.nodeAt(range.from)
  if (!dragging || !item || !isListItem(item.type.name)) return
  const at = view.posAtCoords({ left: clientX, top: clientY })
  if (!at) return
  const open = new Slice(dragging.slice.content, 1, 1)
  const isBesideItems = dropPoint(state.doc, at.pos, open) !== null
  Object.assign(dragging, { slice: isBesideItems ? open : new Slice(open.content, 0, 0) })
}

/** What is dropped. An item takes its kind of list along, for a place outside of any list. */
export function sliceOf(doc: Node, { from, to }: BlockRange): Slice {
  const item = doc.nodeAt(from)
  if (!item || !isListItem(item.type.name)) return doc.slice(from, to)
  const list = doc.resolve(from).parent
  return new Slice(Fragment.from(list.copy(Fragment.from(item))), 1, 1)
}

function selectionOf(doc: Node, { from, to }: BlockRange): Selection {
  const isOneBlock = doc.nodeAt(from)?.nodeSize === to - from
  return isOneBlock ? NodeSelection.create(doc, from) : new DraggedBlocks(doc, from, to)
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
