import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { StepMap } from '@tiptap/pm/transform'
import { useEditorState } from '@tiptap/react'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { followEditor } from '../../editing/view/editorAnchor.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { hasHoverTools } from '../../shell/config/viewScene.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { toolOnDemand } from '../../ui/onDemand.ts'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { toolbarKind } from './toolbarKind.ts'
import { usesFixedToolbar } from './toolbarRect.ts'

const BubbleToolbarContent = toolOnDemand(() => import('./BubbleToolbarContent.tsx'))

/** How long a selection that fills the window stands still before the toolbar covers a part of it, in ms. */
const REST = 1500

/** The formatting toolbar above selected text. */
export function BubbleToolbar({ editor, scroller }: FrameProps) {
  const canFloat = hasHoverTools(useHostProps())
  const { linkClickMenuShow, linkCreateShow } = useEditorStore(state => state.linkManager)
  const kind = useEditorState({ editor, selector: () => toolbarKind(editor.state) })
  const isWanted = useIsWanted(editor)
  const isClosed = useIsClosed(editor)
  if (!canFloat || !kind || !isWanted || isClosed || linkClickMenuShow || linkCreateShow) return null
  return <PlacedToolbar editor={editor} scroller={scroller} isReduced={kind === 'reduced'} />
}

type PlacedToolbarProps = Pick<FrameProps, 'editor' | 'scroller'> & { isReduced: boolean }

function PlacedToolbar({ editor, scroller, isReduced }: PlacedToolbarProps) {
  const follow = useCallback(
    (moved: () => void) => {
      const area = scroller.current
      const leaveEditor = followEditor(editor)(moved)
      area?.addEventListener('scroll', moved, { passive: true })
      window.addEventListener('resize', moved)
      return () => {
        leaveEditor()
        area?.removeEventListener('scroll', moved)
        window.removeEventListener('resize', moved)
      }
    },
    [editor, scroller],
  )
  const isFixed = useSyncExternalStore(follow, () => usesFixedToolbar(editor))
  const hasRested = useHasRested(editor, isFixed)
  if (isFixed && !hasRested) return null
  return <BubbleToolbarContent editor={editor} isReduced={isReduced} isFixed={isFixed} />
}

/** True once the selection has stood still for a while, until it moves or the user changes the text. */
function useHasRested(editor: Editor, isActive: boolean): boolean {
  const [hasRested, setRested] = useState(false)
  useEffect(() => {
    if (!isActive) return
    const wait = () => setTimeout(() => setRested(true), REST)
    let timer = wait()
    let { selection } = editor.state
    function follow({ transaction }: { transaction: Transaction }) {
      const hasMoved = !editor.state.selection.eq(selection)
      selection = editor.state.selection
      if (transaction.docChanged ? isMenuNeutralTransaction(transaction) : !hasMoved) return
      clearTimeout(timer)
      setRested(false)
      if (hasMoved) timer = wait()
    }
    editor.on('transaction', follow)
    return () => {
      clearTimeout(timer)
      setRested(false)
      editor.off('transaction', follow)
    }
  }, [editor, isActive])
  return hasRested
}

/** Edits by others and changes of looks, such as bold, leave an open toolbar alone. */
function isMenuNeutralTransaction(transaction: Transaction): boolean {
  return comesFromSharedDocument(transaction) || transaction.mapping.maps.every(map => map === StepMap.empty)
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
    const ending = new AbortController()
    const { signal } = ending
    const listeners = [
      [dom, 'mousedown', begin],
      [dom, 'focus', enter],
      [dom, 'blur', leave],
      [document, 'dragstart', begin],
      [document, 'mouseup', end],
      [document, 'dragend', end],
    ] as const
    for (const [target, event, listener] of listeners)
      target.addEventListener(event, listener as EventListener, { capture: true, signal })
    // Not ahead of ProseMirror: the toolbar would cover the place under the pointer, where the words go.
    document.addEventListener('drop', end, { signal })
    return () => ending.abort()
  }, [editor])
  return hasFocus && !isBusy
}

/** True after Escape, until the user selects something else. The toolbar covers the line above. */
function useIsClosed(editor: Editor): boolean {
  const [isClosed, setClosed] = useState(false)
  useEffect(() => {
    const { dom } = editor.view
    const close = ({ key }: KeyboardEvent) => key === 'Escape' && setClosed(true)
    const reopen = ({ transaction }: { transaction: Transaction }) =>
      comesFromSharedDocument(transaction) || setClosed(false)
    dom.addEventListener('keydown', close)
    editor.on('selectionUpdate', reopen)
    return () => {
      dom.removeEventListener('keydown', close)
      editor.off('selectionUpdate', reopen)
    }
  }, [editor])
  return isClosed
}
