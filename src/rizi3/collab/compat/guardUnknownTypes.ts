import type { HocuspocusProvider } from '@hocuspocus/provider'
import type { Editor } from '@tiptap/core'
import type * as Y from 'yjs'
import { type UnknownTypeInfo, useEditorStore } from '../../shell/editorStore.ts'
import { isWriteBackBlocked, onUnknownType } from '../binding/newerContent.ts'
import { documentAttachManager } from '../saving/documentAttachManager.ts'
import { reportUnknownNodeAttrs } from './compatReports.ts'
import {
  collectUnknownAttributes,
  collectUnknownTypes,
  findFirstUnknownType,
  nameType,
} from './unknownTypes.ts'

interface GuardedMemo {
  editor: Editor
  yDoc: Y.Doc
  provider?: HocuspocusProvider | null
}

/**
 * Watches a memo for what only newer builds can show. Once such a thing comes up, the memo can only be read and is
 * connected to nobody, until another one is opened. Gives back what ends the watch.
 */
export function guardUnknownTypes({ editor, yDoc, provider }: GuardedMemo): () => void {
  const content = yDoc.getXmlFragment('default')
  const { schema } = editor
  const store = useEditorStore.getState()

  function block() {
    store.setUnknownNodes(collectUnknownTypes(content, schema))
    provider?.disconnect()
    editor.setEditable(false, false)
  }

  if (store.compatBlocked) {
    block()
    return () => {}
  }

  let isBlocked = false
  function blockFor(found: UnknownTypeInfo) {
    if (isBlocked) return
    isBlocked = true
    console.warn('[useUnknownNodeGuard] newer content: disconnected and read-only', found)
    // The host's copy is the only one that gets what the server lacks: from here on, nothing is sent.
    documentAttachManager.flush()
    store.setCompatBlocked(true)
    store.setUnknownNodeInfo(nameType(found))
    block()
  }

  let isReported = false
  function reportAttributes() {
    if (isBlocked || isReported) return
    const attributes = collectUnknownAttributes(content, schema)
    isReported = attributes.length > 0
    reportUnknownNodeAttrs(attributes)
  }

  const end = onUnknownType(yDoc, blockFor)
  const found = findFirstUnknownType(content, schema)
  if (found) blockFor(found)
  else if (isWriteBackBlocked(yDoc)) blockFor({ name: 'doc', kind: 'node' })
  if (!provider || provider.synced) reportAttributes()
  else provider.on('synced', reportAttributes)
  return () => {
    end()
    provider?.off('synced', reportAttributes)
  }
}
