import type { HocuspocusProvider } from '@hocuspocus/provider'
import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import type * as Y from 'yjs'
import { type UnknownTypeInfo, useEditorStore } from '../../shell/editorStore.ts'
import { guardUnknownTypes } from './guardUnknownTypes.ts'

interface GuardProps {
  editor: Editor | null
  yDoc: Y.Doc | null
  provider?: HocuspocusProvider | null
}

/** Keeps a memo safe that holds more than this build knows. Answers with the first such thing, once there is one. */
export function useUnknownNodeGuard({ editor, yDoc, provider }: GuardProps): {
  unknownNode: UnknownTypeInfo | null
} {
  useEffect(() => {
    // React's Fast Refresh runs the effect again with the editor that it has just destroyed.
    if (editor && !editor.isDestroyed && yDoc) return guardUnknownTypes({ editor, yDoc, provider })
  }, [editor, yDoc, provider])
  return { unknownNode: useEditorStore(state => state.unknownNodeInfo) }
}
