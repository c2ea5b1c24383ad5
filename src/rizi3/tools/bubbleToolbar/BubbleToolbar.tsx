import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { lazy, useEffect, useState } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { hasHoverTools } from '../../shell/config/viewScene.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { toolbarKind } from './toolbarKind.ts'

const BubbleToolbarContent = lazy(() => import('./BubbleToolbarContent.tsx'))

/** The formatting toolbar above selected text. */
export function BubbleToolbar({ editor }: FrameProps) {
  const canFloat = hasHoverTools(useHostProps())
  const { linkClickMenuShow, linkCreateShow } = useEditorStore(state => state.linkManager)
  const kind = useEditorState({ editor, selector: () => toolbarKind(editor.state) })
  const isWanted = useIsWanted(editor)
  if (!canFloat || !kind || !isWanted || linkClickMenuShow || linkCreateShow) return null
  return <BubbleToolbarContent editor={editor} isReduced={kind === 'reduced'} />
}

/** False while the user is still selecting with the mouse or drags something, and when the focus has left the memo. */
function useIsWanted(editor: Editor): boolean {
  const [isBusy, setBusy] = useState(false)
  const [hasFocus, setFocus] = useState(() => editor.view.hasFocus())

  useEffect(() => {
    const { dom } = editor.view
    const begin = () => setBusy(true)
    const end = () => setBusy(false)
    const enter = () => setFocus(true)
    const leave = ({ relatedTarget }: FocusEvent) => {
      // Another window may have taken the focus, or a menu of the toolbar.
      const isKept = editor.view.hasFocus() || overlayLayer().contains(relatedTarget as Node | null)
      setFocus(isKept)
    }
    const listeners = [
      [dom, 'mousedown', begin],
      [dom, 'focus', enter],
      [dom, 'blur', leave],
      [document, 'dragstart', begin],
      [document, 'mouseup', end],
      [document, 'dragend', end],
      [document, 'drop', end],
    ] as const
    for (const [target, event, listener] of listeners)
      target.addEventListener(event, listener as EventListener, true)
    return () => {
      for (const [target, event, listener] of listeners)
        target.removeEventListener(event, listener as EventListener, true)
    }
  }, [editor])
  return hasFocus && !isBusy
}
