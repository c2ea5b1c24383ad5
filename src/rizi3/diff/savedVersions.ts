import type { JSONContent } from '@tiptap/core'
import { yXmlFragmentToProsemirrorJSON } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { base64ToBytes } from '../../common/base64.ts'
import { MINIMAL_DOC } from './semanticDiffEngine.ts'

/** Memos keep their content in the first of these, very old ones in the second. */
const FRAGMENTS = ['default', 'prosemirror']

export function docFromStateBase64(stateBase64: string): Y.Doc {
  const yDoc = new Y.Doc({ gc: false })
  Y.applyUpdate(yDoc, base64ToBytes(stateBase64))
  return yDoc
}

/** The document as it was at a snapshot. The source must have kept what was deleted, with its garbage collection off. */
export function docAtSnapshot(source: Y.Doc, snapshotBase64: string): Y.Doc {
  const snapshot = Y.decodeSnapshot(base64ToBytes(snapshotBase64))
  return Y.createDocFromSnapshot(source, snapshot, new Y.Doc({ gc: false }))
}

export function sharedDocToJSON(yDoc: Y.Doc): JSONContent {
  const content = FRAGMENTS.map(name => yDoc.getXmlFragment(name)).find(({ length }) => length > 0)
  if (content) return yXmlFragmentToProsemirrorJSON(content) as JSONContent
  console.warn('[DiffComparison] The document has no content')
  return MINIMAL_DOC
}
