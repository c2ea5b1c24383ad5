import * as Y from 'yjs'
import { buildConnectionConfig, type MissingForConnection } from '../../collab/connection/connectionConfig.ts'
import { connectionManager } from '../../collab/connection/webSocketConnectionManager.ts'
import { documentAttachManager } from '../../collab/saving/documentAttachManager.ts'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { recordLocalId } from '../../editing/yjs/sharedDocument.ts'
import { getHostProps, onOtherUser } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { createInitialEditorState, type MemoOpening, useEditorStore } from '../../shell/editorStore.ts'
import { applyHostState } from './hostState.ts'
import { addOfflineHtml } from './initialContent.ts'

/** The host has not said everything yet that a connection needs. */
export class NotReadyToConnect extends Error {
  constructor(readonly missing: MissingForConnection) {
    super(`Cannot open the memo: ${missing} is missing`)
  }

  /** Whether a later configuration for the same memo may bring it. */
  get mayCome(): boolean {
    return this.missing !== 'document'
  }
}

/** The host grants editing to the person, whatever memo is open. */
function closedMemo() {
  const { editGranted } = useEditorStore.getState()
  return { ...createInitialEditorState(), editGranted }
}

const opening: MemoOpening = {
  async initFn(props, { disableGC = false } = {}) {
    const yDoc = new Y.Doc({ gc: !disableGC })
    const { documentId, docLocalId } = props
    const memo = { ...closedMemo(), yDoc, documentId, docLocalId, hostProps: props }
    const isOffline = props.editMode === 'offline'
    const connection = isOffline ? null : buildConnectionConfig(props.token, props)
    if (connection?.success === false) throw new NotReadyToConnect(connection.error)

    useEditorStore.setState(memo)
    if (docLocalId) recordLocalId(yDoc, docLocalId)
    // Before anybody listens: for each change that is heard, the document encodes what it holds.
    const isOurs = applyHostState(yDoc, props)
    if (!connection) return documentAttachManager.attach(docLocalId, yDoc, null)
    const isDeferred = Boolean(props.pendingMeetingPublish)
    const provider = connectionManager.createConnection(connection.config, yDoc, isDeferred)
    if (!isOurs) provider.disconnect()
    if (!isDeferred) useEditorStore.setState({ loading: true })
  },

  resetFn() {
    beforeLeaving.emit('memo closes')
    // The last draft goes to the host while the store still knows the memo.
    const { yDoc, docLocalId, provider } = useEditorStore.getState()
    if (docLocalId && !provider) documentAttachManager.leave(docLocalId)
    connectionManager.destroy()
    useEditorStore.setState(closedMemo())
    yDoc.destroy()
  },

  async initEditorContent(props) {
    const { editor, yDoc } = useEditorStore.getState()
    if (editor) addOfflineHtml(editor, yDoc, props)
    useEditorStore.setState({ initContentDone: true })
  },
}

/** Connects the open memo when its host comes online, and disconnects it when the host goes offline. */
export function followHostConnection(props: HostProps) {
  const { provider, yDoc, docLocalId } = useEditorStore.getState()
  const isOffline = props.editMode === 'offline'
  if (Boolean(provider) !== isOffline || props.docLocalId !== docLocalId) return
  if (isOffline) {
    // The connection of an unpublished meeting waits, and is needed for its publication.
    if (props.pendingMeetingPublish) return
    connectionManager.destroy()
    useEditorStore.setState({ loading: false })
    return documentAttachManager.attach(docLocalId, yDoc, null)
  }
  const connection = buildConnectionConfig(props.token, props)
  if (connection.success) connectionManager.createConnection(connection.config, yDoc)
}

/** Connects the open memo anew: the server takes what arrives over a connection for the work of who opened that. */
function connectAsOtherUser() {
  const { provider, yDoc, docLocalId, compatBlocked } = useEditorStore.getState()
  const props = getHostProps()!
  if (!provider || compatBlocked || props.docLocalId !== docLocalId || props.pendingMeetingPublish) return
  const connection = buildConnectionConfig(props.token, props)
  if (connection.success) connectionManager.createConnection(connection.config, yDoc)
}

/** Lets the editor store open memos, and follow their connection. */
export function assembleEditorStore() {
  useEditorStore.setState(opening)
  onOtherUser(connectAsOtherUser)
  connectionManager.onStateChange(connectionState => {
    useEditorStore.setState({ connectionState, ...(connectionState.isSynced && { loading: false }) })
  })
  connectionManager.subscribe(event => {
    if (event.type === 'document:attached') useEditorStore.setState({ provider: event.provider })
    if (event.type === 'detached') useEditorStore.setState({ provider: null })
  })
}
