import type { Editor } from '@tiptap/core'
import { NodeSelection, Selection } from '@tiptap/pm/state'
import { serializeSlice } from '../../editing/content/serializeSlice.ts'
import { dragBlock } from '../../editing/drag/blockDrag.ts'
import { placeCaretBehind } from '../../editing/keyboard/gapCursor.ts'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { logBlockDrag } from './logBlockDrag.ts'

/**
 * Picks a block up at the `dragstart` of its handle, a folded heading together with its section. With Ctrl or Cmd, a table is
 * copied. Answers false where nothing can be dragged.
 */
export function startBlockDrag(
  { dataTransfer, ctrlKey, metaKey }: DragEvent,
  editor: Editor,
  position: number,
): boolean {
  const { view } = editor
  logBlockDrag('dragstart →', { blockPos: position })
  if (!dataTransfer) {
    logBlockDrag('✗ 中止：无 dataTransfer')
    return false
  }
  const node = view.state.doc.nodeAt(position)
  if (!node) {
    logBlockDrag('✗ 中止：nodeAt(blockPos) 为空')
    return false
  }
  if (!editor.isEditable || !NodeSelection.isSelectable(node)) return false
  logBlockDrag('选中节点', {
    type: node.type.name,
    text: node.textContent.slice(0, 30),
    nodeSize: node.nodeSize,
  })
  const selection = NodeSelection.create(view.state.doc, position)
  view.dispatch(view.state.tr.setSelection(selection).setMeta('addToHistory', false))
  const copies = node.type.name === 'table' && (ctrlKey || metaKey)
  const slice = dragBlock(view, position, copies)
  if (!slice) return false

  const { html, text } = serializeSlice(view, slice)
  dataTransfer.clearData()
  dataTransfer.setData('text/html', html)
  dataTransfer.setData('text/plain', text)
  dataTransfer.effectAllowed = 'copyMove'
  const element = view.nodeDOM(position)
  const hasDragImage = element instanceof HTMLElement
  if (hasDragImage) showDragImage(dataTransfer, element, view.dom.className)
  logBlockDrag('✓ view.dragging 已设置', { sliceSize: slice.size, move: !copies, hasDragImage })
  return true
}

/** Leaves a caret in the block, or behind one without text. ProseMirror selects it when it is dropped. */
export function endBlockDrag({ isDestroyed, view }: Editor) {
  if (isDestroyed || view.state.selection.empty) return
  const { selection, tr: transaction } = view.state
  if (selection instanceof NodeSelection && selection.node.isAtom)
    placeCaretBehind(transaction, selection.from)
  else transaction.setSelection(Selection.near(selection.$from))
  view.dispatch(transaction.setMeta('addToHistory', false))
  // The handle took the focus. Only a drop gives it back by itself.
  view.focus()
}

function showDragImage(dataTransfer: DataTransfer, element: HTMLElement, editorClasses: string) {
  const preview = element.querySelector<HTMLElement>('[data-resize-wrapper], [data-drag-preview], img, video')
  const original = preview ?? element
  const clone = original.cloneNode(true) as HTMLElement
  const { width } = original.getBoundingClientRect()
  Object.assign(clone.style, { boxSizing: 'border-box', margin: '0', opacity: preview ? '0.75' : '0.5' })
  if (preview)
    Object.assign(clone.style, {
      width: `${Math.min(width, 240)}px`,
      maxHeight: '160px',
      objectFit: 'cover',
      overflow: 'hidden',
      borderRadius: '8px',
    })
  // A wide table would hide where it is going.
  const scale = element.matches('.richkit-table') ? 0.5 : 1
  // The style sheets reach what lies in an editor, inside the shadow root.
  const stage = document.createElement('div')
  stage.className = `${editorClasses} memo-drag-image`
  Object.assign(stage.style, { width: preview ? 'auto' : `${width}px`, zoom: scale })
  stage.append(clone)
  overlayLayer().append(stage)
  dataTransfer.setDragImage(stage, 12, 12)
  setTimeout(() => stage.remove())
}
