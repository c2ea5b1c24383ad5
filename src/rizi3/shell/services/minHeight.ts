import type { Editor } from '@tiptap/core'
import { hostBus } from '../bus/hostBus.ts'
import { useEditorStore } from '../editorStore.ts'

declare module '../bus/hostEvents.ts' {
  interface ToPage {
    /** The least height of the page, in px, so that a tap below a short memo still reaches it. */
    'editor.content.minHeight': { minHeight?: number }
  }
}

declare global {
  interface Window {
    __minHeight?: string
  }
}

/** Gives the page and every memo opened on it the least height that the native app asks for. */
export function followMinHeight(): () => void {
  const endListening = hostBus.on('editor.content.minHeight', ({ minHeight }) => {
    if (typeof minHeight !== 'number' || !(minHeight > 0)) return
    window.__minHeight = `${minHeight}px`
    document.body.style.minHeight = window.__minHeight
    adopt(useEditorStore.getState().editor)
  })
  const endWatching = useEditorStore.subscribe((now, before) => {
    if (now.editor !== before.editor) adopt(now.editor)
  })
  return () => {
    endListening()
    endWatching()
  }
}

function adopt(editor: Editor | null) {
  if (!editor || !window.__minHeight) return
  editor.off('mount', stretch)
  editor.on('mount', stretch)
  // An editor without a view counts as destroyed, too.
  if (!editor.isDestroyed) stretch({ editor })
}

function stretch({ editor }: { editor: Editor }) {
  editor.view.dom.style.minHeight = window.__minHeight ?? ''
}
