import type { Editor } from '@tiptap/core'
import { Fragment } from '@tiptap/pm/model'
import { Plugin, Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { holdsBlock } from '../../editing/content/holdsBlock.ts'
import { dragElsewhere } from '../../editing/drag/dragElsewhere.ts'
import { draggedRange } from '../../editing/drag/heldBlocks.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { getScrollContainerRect } from '../../ui/scrolling/findScrollContainer.ts'
import { addColumn, columnsIn, MAX_COLUMN_COUNT, replaceBlocks, wrapBlockInColumns } from './columnSteps.ts'

/** How far from a divider a drop still counts for it, and how wide the edge of a block is at most, in px. */
const SLACK = 12
const WIDEST_EDGE = 36

/** Where a drop makes a column: behind the column with this id, or beside the top-level block with this one. */
interface Target {
  id: string
  place: 'behind' | 'left' | 'right'
  /** Where the line that shows it stands. */
  line: { x: number; top: number; bottom: number }
}

/** Lets blocks be dropped on a divider, or at the left or right edge of a block, to stand beside each other. */
export function columnDrops(editor: Editor): Plugin {
  let target: Target | null = null
  const line = document.createElement('div')
  line.className = 'column-drop-line'
  /** Where prosemirror-dropcursor puts its own line, which is hidden while this one shows another place. */
  let dropCursorParent: Element | undefined

  function reset() {
    target = null
    line.remove()
    dropCursorParent?.classList.remove('has-column-drop')
  }

  function show({ x, top, bottom }: Target['line']) {
    const clip = getScrollContainerRect()
    const from = Math.max(top, clip?.top ?? 0)
    const to = Math.min(bottom, clip?.bottom ?? innerHeight)
    if (to <= from) return line.remove()
    Object.assign(line.style, { left: `${x - 1}px`, top: `${from}px`, height: `${to - from}px` })
    if (!line.isConnected) overlayLayer().append(line)
  }

  return new Plugin({
    props: {
      handleDOMEvents: {
        dragover(view, event) {
          // Events that others make up for the margins name an edge that nobody points at.
          target = event.isTrusted && canDrop(view) ? findTarget(view, event) : null
          if (!target) {
            reset()
            return dragBesideDivider(view, event)
          }
          show(target.line)
          dropCursorParent = view.dom.offsetParent ?? document.body
          dropCursorParent.classList.add('has-column-drop')
          event.preventDefault()
          if (event.dataTransfer) event.dataTransfer.dropEffect = view.dragging?.move ? 'move' : 'copy'
          return true
        },
        drop(view, event) {
          const dropped = event.isTrusted ? target : null
          reset()
          if (!dropped || !canDrop(view)) return dragBesideDivider(view, event)
          event.preventDefault()
          drop(editor, dropped)
          view.dom.dispatchEvent(new DragEvent('dragend', { bubbles: true, composed: true }))
          return true
        },
        dragleave: (view, event) => {
          if (!view.dom.contains(event.relatedTarget as Node | null)) reset()
          return false
        },
        dragend: () => {
          reset()
          return false
        },
      },
    },
    view: () => ({ destroy: reset }),
  })
}

/** What makes no column goes to the nearer one. ProseMirror would part the columns there, or hide the words in the divider. */
function dragBesideDivider(view: EditorView, event: DragEvent): boolean {
  const divider = event.target instanceof Element && event.target.closest('.column-tool')
  if (!divider) return false
  event.preventDefault()
  // prosemirror-dropcursor would show the place under the pointer.
  event.stopImmediatePropagation()
  const { left, right } = divider.getBoundingClientRect()
  const isBefore = !divider.nextElementSibling || event.clientX < (left + right) / 2
  dragElsewhere(view, event, isBefore ? left - 2 : right + 2, event.clientY)
  return true
}

/** Blocks make columns. Selected text goes into the text, also at the start of a line. */
function canDrop(view: EditorView): boolean {
  if (!view.editable || !view.dragging || !draggedRange(view)) return false
  const { content } = view.dragging.slice
  return (
    !content.firstChild?.isInline && !holdsBlock(content, 'columns') && !holdsBlock(content, 'aiMeetingNote')
  )
}

function findTarget(view: EditorView, { clientX, clientY }: DragEvent): Target | null {
  return findDivider(view, clientX, clientY) ?? findSide(view, clientX, clientY)
}

function findDivider(view: EditorView, clientX: number, clientY: number): Target | null {
  for (const tool of view.dom.querySelectorAll<HTMLElement>('[data-column-tool]')) {
    const { left, right, top, bottom } = tool.getBoundingClientRect()
    const x = (left + right) / 2
    if (right <= left || Math.abs(clientX - x) > SLACK || clientY < top || clientY > bottom) continue
    const $tool = view.state.doc.resolve(view.posAtDOM(tool, 0, -1))
    const depth = $tool.parent.type.name === 'columnTool' ? $tool.depth - 1 : $tool.depth
    const container = $tool.node(depth)
    if (container.type.name !== 'columns') continue
    const columns = columnsIn(container, $tool.before(depth))
    const before = columns.findLast(column => column.position < $tool.pos)
    if (!before?.node.attrs.id || columns.length >= MAX_COLUMN_COUNT) return null
    return { id: before.node.attrs.id, place: 'behind', line: { x, top, bottom } }
  }
  return null
}

function findSide(view: EditorView, clientX: number, clientY: number): Target | null {
  const found = view.posAtCoords({ left: clientX, top: clientY })
  if (!found) return null
  const $found = view.state.doc.resolve(found.inside >= 0 ? found.inside : found.pos)
  const position = $found.depth ? $found.before(1) : $found.pos
  const block = view.state.doc.nodeAt(position)
  const element = view.nodeDOM(position)
  if (!block?.attrs.id || block.type.name === 'columns' || !(element instanceof HTMLElement)) return null
  const moved = movedRange(view)
  if (moved && moved.from < position + block.nodeSize && moved.to > position) return null
  const { left, right, top, bottom } = (
    element.querySelector('.tableWrapper') ?? element
  ).getBoundingClientRect()
  // Below a folded section at the end of the memo, the nearest block is one that it hides.
  if (right <= left) return null
  const edge = Math.min((right - left) / 8, WIDEST_EDGE)
  const place = clientX < left + edge ? 'left' : clientX > right - edge ? 'right' : null
  return (
    place && { id: block.attrs.id, place, line: { x: place === 'left' ? left - 4 : right + 4, top, bottom } }
  )
}

/** What the drop takes away from its old place. Null for a copy. */
const movedRange = (view: EditorView) => (view.dragging?.move ? draggedRange(view) : null)

function drop(editor: Editor, { id, place }: Target) {
  const { view, state } = editor
  const found = findBlock(state.doc, id)
  const moved = movedRange(view)
  if (!found || !view.dragging) return
  const { content } = view.dragging.slice
  const transaction = state.tr
  const start =
    place === 'behind'
      ? addColumn(transaction, found.position, content)
      : wrapBlockInColumns(transaction, found.position, content, place)
  if (start === null) return
  const steps = transaction.steps.length
  if (moved) removeMoved(transaction, moved)
  const caret = transaction.mapping.slice(steps).map(start)
  transaction.setSelection(Selection.near(transaction.doc.resolve(caret), 1)).setMeta('uiEvent', 'drop')
  asOneUndoStep(editor, () => view.dispatch(transaction.scrollIntoView()))
  view.focus()
}

/** Takes away what stands in its new place. */
function removeMoved(transaction: Transaction, { from, to }: { from: number; to: number }) {
  const [start, end] = [transaction.mapping.map(from, 1), transaction.mapping.map(to, -1)]
  const $start = transaction.doc.resolve(start)
  if ($start.parent.childCount > 1 || $start.depth === 0)
    replaceBlocks(transaction, start, end, Fragment.empty)
  else transaction.deleteRange(start, end)
}
