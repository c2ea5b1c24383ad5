import { Extension } from '@tiptap/core'
import type { Slice } from '@tiptap/pm/model'
import { NodeSelection, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { getCardId } from '../blockTypes.ts'
import { holdSection } from '../headings/sectionDrag.ts'
import { dragSelectedText } from './dragSelectedText.ts'
import { draggedRange, heldBlocks, holdBlocks, sliceOf } from './heldBlocks.ts'

/**
 * Call it at the `dragstart` of a handle outside the text. It sets `view.dragging` to the block at a position, with its
 * hidden section when that is a folded heading, and returns the slice for the drag data. The drop moves or copies what the
 * block holds by then, whatever keys are held. Null without a block there.
 */
export function dragBlock(view: EditorView, position: number, copies = false): Slice | null {
  if (!view.state.doc.nodeAt(position)) return null
  holdBlock(view, position, copies)
  const slice = sliceOf(view.state.doc, draggedRange(view)!)
  const selection = NodeSelection.create(view.state.doc, position)
  view.dragging = Object.assign({ slice, move: !copies }, { node: selection })
  return slice
}

function holdBlock(view: EditorView, position: number, copies?: boolean) {
  if (holdSection(view, position, copies)) return
  const dragged = view.state.doc.nodeAt(position)!
  const id = getCardId(dragged)
  holdBlocks(view, {
    copies,
    range({ doc }) {
      let from = -1
      // A block without an id is found for as long as nobody changes it.
      doc.descendants((node, at) => {
        if (from < 0 && (id ? getCardId(node) === id : node === dragged)) from = at
        return from < 0 && !node.isTextblock
      })
      return from < 0 ? null : { from, to: from + doc.nodeAt(from)!.nodeSize }
    },
  })
}

/** Lets whole blocks be dragged safely while others write, also those that are dragged by themselves. */
export const BlockDrag = Extension.create({
  name: 'blockDrag',

  addProseMirrorPlugins() {
    const { editor } = this
    return [
      dragSelectedText(),
      new Plugin({
        props: {
          // ProseMirror ignores `dragging.move` at the drop and asks here. Undefined leaves it to the keys.
          dragCopies: () => heldBlocks(editor.view)?.copies as boolean,
          handleDOMEvents: {
            dragstart(view) {
              // After ProseMirror's own handler, which decides what is dragged.
              queueMicrotask(() => holdSelectedBlock(view))
              return false
            },
          },
        },
      }),
    ]
  },
})

function holdSelectedBlock(view: EditorView) {
  if (view.isDestroyed || !view.dragging) return
  const { node = view.state.selection } = view.dragging as { node?: unknown }
  const { dragging } = view
  if (node instanceof NodeSelection) holdBlock(view, node.from)
  view.dragging = dragging
}
