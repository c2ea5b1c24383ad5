import type { ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, type Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import {
  getRelativeSelection,
  type ProsemirrorBinding,
  ySyncPluginKey,
  yUndoPluginKey,
} from '@tiptap/y-tiptap'
import * as Y from 'yjs'

/** Makes y-tiptap's undo plugin restore the selection from before the undone change, and leave the undo manager alive. */
export function keepSelections({ spec }: Plugin) {
  spec.view = selectionsInHistory
  spec.state = {
    ...spec.state!,
    apply(transaction, history, before) {
      const binding: ProsemirrorBinding = ySyncPluginKey.getState(before)!.binding
      // For an appended transaction, the state before it has the selection from after the change.
      if (transaction.getMeta('appendedTransaction') || binding.invalidContentError) return history
      const isDrop = transaction.getMeta('uiEvent') === 'drop'
      return { ...history, prevSel: relativeSelection(binding, before), isDrop }
    },
  }
}

type StackItemEvent = { stackItem: Pick<Y.UndoManager['undoStack'][number], 'meta'> }

const found = new WeakMap<Selection, ReturnType<typeof getRelativeSelection>>()

/** The selection as y-tiptap remembers it, which by itself counts through the whole memo for each end of it. */
export function relativeSelection(binding: ProsemirrorBinding, state: EditorState) {
  const known = found.get(state.selection)
  if (known) return known
  const { $anchor, $head, anchor, head, empty } = state.selection
  const end = state.selection instanceof TextSelection && positionInLine(binding, $head)
  const start = empty ? end : end && positionInLine(binding, $anchor)
  const relative =
    start && end
      ? { type: 'text', depth: undefined, anchor: start, head: end, absAnchor: anchor, absHead: head }
      : getRelativeSelection(binding, state)
  if (relative.type === 'text') {
    relative.anchor = besideOthers(binding.doc, relative.anchor, anchor < head)
    relative.head = besideOthers(binding.doc, relative.head, head < anchor)
  }
  found.set(state.selection, relative)
  return relative
}

/**
 * A caret stays behind the letter that this user has written. Behind one of somebody else, as at the start of a selection, it
 * stays before what follows, so that they can write on.
 */
function besideOthers(yDoc: Y.Doc, position: Y.RelativePosition, isStart: boolean): Y.RelativePosition {
  const place = Y.createAbsolutePositionFromRelativePosition(position, yDoc)
  if (!place || (position.item?.client === yDoc.clientID && !isStart)) return position
  // y-tiptap's position in an empty line is the line's end, behind whatever others begin to write.
  if (!place.index && !position.item) return Y.createRelativePositionFromTypeIndex(place.type, 0, -1)
  return place.type instanceof Y.XmlText
    ? Y.createRelativePositionFromTypeIndex(place.type, place.index, 0)
    : position
}

/** For a line of plain text, which is most of a memo. Null elsewhere, and where the Y.Doc has another text than is shown. */
function positionInLine({ type: memo, mapping }: ProsemirrorBinding, $place: ResolvedPos) {
  const line = $place.depth === 1 && (memo.get($place.index(0)) as Y.XmlElement | undefined)
  if (!line || mapping.get(line) !== $place.parent || line.length !== 1) return null
  const text = line.get(0)
  const isThere = text instanceof Y.XmlText && $place.parentOffset <= text.length
  return isThere ? Y.createRelativePositionFromTypeIndex(text, $place.parentOffset, -1) : null
}

/** In the metadata of a stack item: the selection from after its change, which redoing restores. */
const SELECTION_AFTER = Symbol('selection after')

/** Stores the selections in each stack item. Replaces the plugin view of y-tiptap, which destroys the undo manager with its editor. */
function selectionsInHistory(view: EditorView) {
  const { binding } = ySyncPluginKey.getState(view.state)!
  const { undoManager } = yUndoPluginKey.getState(view.state)!

  /** The selection, or a caret for a block that was selected only to be dragged: the next key would delete it. */
  function withoutDragged(selection: ReturnType<typeof relativeSelection> | null) {
    const { isDrop } = yUndoPluginKey.getState(view.state) as { isDrop?: boolean }
    if (!isDrop || selection?.type !== 'node') return selection
    const { anchor, absAnchor } = selection
    return { ...selection, type: 'text', head: anchor, absHead: absAnchor }
  }

  function keepSelections({ stackItem: { meta } }: StackItemEvent) {
    const replayed = undoManager.currStackItem?.meta
    meta.set(
      binding,
      replayed ? replayed.get(SELECTION_AFTER) : withoutDragged(yUndoPluginKey.getState(view.state)!.prevSel),
    )
    if (replayed) meta.set(SELECTION_AFTER, replayed.get(binding))
    else keepSelectionAfter({ stackItem: { meta } })
  }

  function keepSelectionAfter({ stackItem }: StackItemEvent) {
    stackItem.meta.set(SELECTION_AFTER, withoutDragged(relativeSelection(binding, view.state)))
  }

  undoManager.on('stack-item-added', keepSelections)
  // Letters typed in quick succession are one step.
  undoManager.on('stack-item-updated', keepSelectionAfter)
  return {
    destroy() {
      undoManager.off('stack-item-added', keepSelections)
      undoManager.off('stack-item-updated', keepSelectionAfter)
    },
  }
}
