import type { EditorState } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'

/** Makes what `act` does an undo step of its own. The undo manager merges edits that are less than 500 ms apart. */
export function asOneUndoStep<Result>(editor: { state: EditorState }, act: () => Result): Result {
  startUndoStep(editor.state)
  const result = act()
  startUndoStep(editor.state)
  return result
}

/** Starts a new undo step: what follows can be undone without what came before. */
export function startUndoStep(state: EditorState) {
  yUndoPluginKey.getState(state)?.undoManager.stopCapturing()
}
