import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { getCurrentMemoId } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { ReferencePanel } from './ReferencePanel.tsx'
import { refreshReferences, useReferenceList } from './useReferenceList.ts'

/** How long after the last edit the server is asked for its links, in ms: it reads them from the saved memo. */
const SAVED = 3000

/** The links between the open memo and others, below its text. */
export default function References({ editor }: FrameProps) {
  useEditorStore(state => state.documentId)
  const memoId = getCurrentMemoId()
  const data = useReferenceList(memoId)
  const isPC = useHostProps()?.isPC
  useEffect(() => followMemoLinks(editor, memoId), [editor, memoId])
  return memoId && data ? <ReferencePanel data={data} layout={isPC ? 'web' : 'app'} /> : null
}

function followMemoLinks(editor: Editor, memoId: string): () => void {
  let known = memoLinksIn(editor)
  let timer: ReturnType<typeof setTimeout> | undefined
  const check = () => {
    const now = editor.isDestroyed ? known : memoLinksIn(editor)
    if (now !== known) refreshReferences(memoId)
    known = now
  }
  const checkLater = () => {
    clearTimeout(timer)
    timer = setTimeout(check, SAVED)
  }
  editor.on('update', checkLater)
  return () => {
    clearTimeout(timer)
    editor.off('update', checkLater)
  }
}

function memoLinksIn({ state }: Editor): string {
  const ids: string[] = []
  state.doc.descendants(node => {
    if (node.type.name === 'memoLinkBlot') ids.push(node.attrs.memoId)
    return !node.isTextblock
  })
  return ids.join()
}
