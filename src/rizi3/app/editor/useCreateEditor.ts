import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useState } from 'react'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { startCompanions } from './companions.ts'
import { createMemoEditor } from './createMemoEditor.ts'
import { applyHostState } from './hostState.ts'

/**
 * The editor of the open memo, with everything that runs beside it; null until it exists. It belongs to the shared
 * document: a new connection or other rights leave it, the caret and the keyboard alone.
 */
export function useCreateEditor(): Editor | null {
  const hostProps = useHostProps()
  const yDoc = useEditorStore(state => state.yDoc)
  const [editor, setEditor] = useState<Editor | null>(null)

  useLayoutEffect(() => {
    if (hostProps) useEditorStore.getState().setHostProps(hostProps)
  }, [hostProps])

  // The first state is in the document already; the host may send newer ones.
  const { stateBase64, stateBase64SourceLocalId, docLocalId } = hostProps ?? {}
  useLayoutEffect(() => {
    applyHostState(yDoc, { stateBase64, stateBase64SourceLocalId, docLocalId })
  }, [yDoc, stateBase64, stateBase64SourceLocalId, docLocalId])

  useEffect(() => {
    const created = createMemoEditor(yDoc)
    const end = startCompanions({ editor: created, yDoc })
    setEditor(created)
    return () => {
      setEditor(null)
      end()
    }
  }, [yDoc])

  return editor
}
