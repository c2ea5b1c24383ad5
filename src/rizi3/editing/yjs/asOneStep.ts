import type { EditorState } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'

/** Makes what `act` does a step of its own in the history. Otherwise it joins what was typed just before or after it. */
export function asOneStep<Result>(editor: { state: EditorState }, act: () => Result): Result {
  beginStep(editor.state)
  const result = act()
  beginStep(editor.state)
  return result
}

/** What is done from here on can be undone without what came before. */
export function beginStep(state: EditorState) {
  yUndoPluginKey.getState(state)?.undoManager.stopCapturing()
}
