import type { Editor } from '@tiptap/core'
import { useCallback, useSyncExternalStore } from 'react'

declare module '@tiptap/core' {
  interface EditorEvents {
    /** The right to write was granted or withdrawn. Tiptap itself doesn't tell of that. */
    editableChange: []
  }
}

/** Calls back when the editor begins or ends to be editable, until the returned function is called. */
export function followEditable(editor: Editor, changed: (isEditable: boolean) => void): () => void {
  let known = editor.isEditable
  const look = () => {
    if (editor.isEditable === known) return
    known = editor.isEditable
    changed(known)
  }
  editor.on('editableChange', look)
  editor.on('update', look)
  return () => {
    editor.off('editableChange', look)
    editor.off('update', look)
  }
}

/** Whether the editor can be written in. */
export function useEditorEditable(editor: Editor): boolean {
  const subscribe = useCallback((changed: () => void) => followEditable(editor, changed), [editor])
  return useSyncExternalStore(subscribe, () => editor.isEditable)
}
