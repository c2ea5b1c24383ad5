import { createDocument, type Editor } from '@tiptap/core'
import { prosemirrorToYDoc } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { cleanOutsideHtml } from '../../editing/content/cleanOutsideHtml.ts'
import { normalizeWhitespaceBlocks } from '../../editing/content/normalizeWhitespaceBlocks.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { type EditorStoreState, useEditorStore } from '../../shell/editorStore.ts'
import { followStore } from './followStore.ts'

/** What the host gives a memo to begin with. */
interface InitialContentKind {
  hasOfflineHtml: boolean
  hasInitComponents: boolean
  isPristineEmpty: boolean
  /** The one that counts. A state already holds what came as HTML before. */
  kind: 'state' | 'offlineHtml' | 'initComponents' | 'empty'
}

export function getInitialContentKind(props: HostProps): InitialContentKind {
  const { stateBase64, appendHtml, editMode, initComponents } = props
  const hasOfflineHtml = Boolean(appendHtml) && editMode === 'offline'
  const hasInitComponents = Array.isArray(initComponents) && initComponents.length > 0
  const isPristineEmpty = !stateBase64 && !appendHtml && !hasInitComponents
  const kind = stateBase64
    ? 'state'
    : hasOfflineHtml
      ? 'offlineHtml'
      : hasInitComponents
        ? 'initComponents'
        : 'empty'
  return { hasOfflineHtml, hasInitComponents, isPristineEmpty, kind }
}

const filled = new WeakSet<Y.Doc>()

/** Puts the host's HTML into a memo that was begun offline, once, however often its editor is built. */
export function addOfflineHtml(editor: Editor, yDoc: Y.Doc, props: HostProps) {
  if (getInitialContentKind(props).kind !== 'offlineHtml' || filled.has(yDoc)) return
  filled.add(yDoc)
  const content = prosemirrorToYDoc(
    createDocument(cleanOutsideHtml(props.appendHtml!), editor.schema),
    'default',
  )
  const blocks = content.getXmlFragment('default').toArray() as Y.XmlElement[]
  writeAsHost(yDoc, memo => memo.push(blocks.map(block => block.clone())))
}

/**
 * Puts in what the host gives a new memo, and tidies the memo once it is known whether this person may write. Gives back
 * what ends the wait for that.
 */
export function fillMemo(editor: Editor, yDoc: Y.Doc): () => void {
  const { hostProps, provider, initEditorContent } = useEditorStore.getState()
  let stopWaiting = () => {}
  if (!hostProps) return stopWaiting
  if (!provider && getInitialContentKind(hostProps).isPristineEmpty) addFirstLine(yDoc)
  initEditorContent(hostProps).then(
    () => {
      if (editor.isDestroyed) return
      stopWaiting = followStore(isRightKnown, isKnown => {
        if (isKnown) normalizeWhitespaceBlocks(editor)
      })
    },
    () => {},
  )
  return () => stopWaiting()
}

function isRightKnown({ provider }: EditorStoreState): boolean {
  return !provider || provider.authorizedScope !== undefined
}

/** Gives an empty memo that no server knows its first line. */
function addFirstLine(yDoc: Y.Doc) {
  if (yDoc.getXmlFragment('default').length) return
  writeAsHost(yDoc, memo => memo.insert(0, [new Y.XmlElement('paragraph')]))
}

/** What the host writes is no edit of the person: nobody can undo it, and it is not reported back. */
function writeAsHost(yDoc: Y.Doc, write: (memo: Y.XmlFragment) => void) {
  yDoc.transact(() => write(yDoc.getXmlFragment('default')), 'host.set')
}
