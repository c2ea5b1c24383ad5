import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import * as Y from 'yjs'
import { base64ToBytes } from '../../../common/base64.ts'
import { sharedDocumentBinding } from '../../collab/binding/sharedDocumentBinding.ts'
import { useCompatDialog } from '../../collab/compat/useCompatDialog.tsx'
import { HeightObserver } from '../../editing/view/HeightObserver.tsx'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { viewScene } from '../../shell/config/viewScene.ts'
import { translate } from '../../shell/i18n.ts'
import { createPageEditor } from '../editor/createPageEditor.ts'
import { MemoContent } from '../layout/MemoContent.tsx'
import { followPublicMemo } from './followPublicMemo.ts'
import { publicReadOnlyExtensions } from './publicReadOnly.ts'

/** Shows a memo as the host has it, for reading only. A public memo also follows what others write. */
export default function PurePreview() {
  const hostProps = useHostProps()
  const { stateBase64, publicReadOnly, wsUrl, docLocalId, documentId, userName } = hostProps ?? {}
  const [memo] = useState(() => new Y.Doc())
  const [editor, setEditor] = useState<Editor | null>(null)
  const content = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    if (!stateBase64) return
    console.log('[PurePreview] applyUpdate', stateBase64.length)
    try {
      Y.applyUpdate(memo, base64ToBytes(stateBase64))
    } catch (error) {
      // The host may send a better one.
      console.error('[PurePreview] The host state is damaged', error)
    }
  }, [memo, stateBase64])

  const isPublic = publicReadOnly === true
  useEffect(() => {
    const kit = EditorExtensionKit({ undoRedo: false, isPreview: true })
    const created = createPageEditor({
      editable: false,
      extensions: [...(isPublic ? publicReadOnlyExtensions(kit) : kit), sharedDocumentBinding(memo)],
      editorProps: {
        attributes: { class: 'simple-editor', 'aria-label': translate('memo.editor.display.content.hint') },
      },
    })
    setEditor(created)
    return () => created.destroy()
  }, [memo, isPublic])

  useEffect(() => () => memo.destroy(), [memo])

  useEffect(() => {
    if (!isPublic || !stateBase64 || !wsUrl || !docLocalId) return
    return followPublicMemo({
      yDoc: memo,
      url: wsUrl,
      localId: docLocalId,
      memoId: documentId ?? '',
      userName,
    })
  }, [memo, isPublic, stateBase64, wsUrl, docLocalId, documentId, userName])

  const compatDialog = useCompatDialog('preview', { editor, yDoc: memo })
  if (!editor) return null
  const isWeb = viewScene(hostProps) === 'web'
  return (
    <HeightObserver className="simple-editor-preview">
      <MemoContent
        editor={editor}
        ref={content}
        className={`simple-editor-content ${isWeb ? 'simple-editor-content--web' : ''}`}
      />
      {!isPublic && compatDialog}
    </HeightObserver>
  )
}
