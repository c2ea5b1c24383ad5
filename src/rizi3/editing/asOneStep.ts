import type { EditorState } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'

/** Makes what `act` does a step of its own in the history. Otherwise it joins what was typed just before or after it. */
export function asOneStep<Result>(editor: { state: EditorState }, act: () => Result): Result {
  const history = yUndoPluginKey.getState(editor.state)?.undoManager
  history?.stopCapturing()
  const result = act()
  history?.stopCapturing()
  return result
}
