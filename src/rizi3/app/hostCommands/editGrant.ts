import type { Editor } from '@tiptap/core'
import { clearEditorSelection } from '../../editing/focus/clearEditorSelection.ts'
import { installEditGrantGuard } from '../../editing/focus/editGrant.ts'
import { resolveTapCaretPosition } from '../../editing/selection/resolveTapCaretPosition.ts'
import { installTapSelectionGuard } from '../../editing/selection/tapSelectionGuard.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getLiveEditor, useEditorStore } from '../../shell/editorStore.ts'
import { Platform } from '../../shell/platform.ts'
import { reportSelectionChange } from '../editor/selectionReport.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** In the native app: whether the person may write now, and where they touched the page to begin with it. */
    'editor.editable': { editable?: boolean | string; top?: number; left?: number }
  }
}

/** Lets the host open the memo for writing and close it again, until the returned function is called. */
export function OnHostEditable(): () => void {
  return hostBus.on('editor.editable', ({ editable, top, left }) => {
    const open = getLiveEditor()
    if (!open) return
    const isGranted = String(editable) === 'true'
    useEditorStore.getState().setEditGranted(isGranted)
    if (!open.editor.isEditable) return
    if (isGranted) beginWriting(open.editor, top, left)
    else open.editor.commands.blur()
  })
}

function beginWriting(editor: Editor, top?: number, left?: number) {
  const isTouch = typeof top === 'number' && Number.isFinite(top)
  const place = isTouch ? resolveTapCaretPosition(editor, top, left) : undefined
  if (place !== null) editor.commands.focus(place, { scrollIntoView: !isTouch })
}

/** In the app, an editor can be written in only while the host grants it. */
export function followEditGrant(editor: Editor): () => void {
  if (!Platform.isApp()) return () => {}
  const isGranted = () => useEditorStore.getState().editGranted
  const endTaps = installTapSelectionGuard(editor, {
    isEditGranted: isGranted,
    clearSelection: () => clearEditorSelection(editor),
    cancelPending: reportSelectionChange.cancel,
  })
  const endWriting = installEditGrantGuard(editor, { isGranted, subscribe: useEditorStore.subscribe })
  return () => {
    endTaps()
    endWriting()
  }
}
