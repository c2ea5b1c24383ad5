import type { HocuspocusProvider } from '@hocuspocus/provider'
import type { Editor } from '@tiptap/core'
import * as Y from 'yjs'
import { create } from 'zustand'
import type { HostProps } from './config/hostProps.ts'

/** A type that the shared document holds and this build's schema lacks. */
export interface UnknownTypeInfo {
  name: string
  kind: 'node' | 'mark'
}

/** Where the collaboration connection stands. `isSynced` is null while unknown. */
export interface ConnectionState {
  isConnected: boolean
  isConnecting: boolean
  isSynced: boolean | null
  error: string | null
}

interface CurrentUser {
  id: string
  name: string
  color: string
  avatar: string
}

interface LinkManager {
  linkCreateShow: boolean
  linkClickMenuShow?: boolean
  openFrom?: string
}

/** What is known of the open memo. Actions stand beside it, in `EditorActions`. */
export interface EditorStoreState {
  /** The memo is being opened: the server may still have content that is not here. */
  loading: boolean
  editor: Editor | null
  /** The server's id of the open memo. */
  documentId: string | null
  /** Names the shared document. */
  docLocalId: string | null
  externalDocReady: boolean
  yDoc: Y.Doc
  provider: HocuspocusProvider | null
  hostProps: HostProps | null
  /** As the last content report said. */
  isDraft: boolean
  currentStateBase64: string | null
  /** The document holds types that this build lacks: read-only, and host requests degrade. */
  compatBlocked: boolean
  unknownNodeInfo: UnknownTypeInfo | null
  unknownNodes: UnknownTypeInfo[]
  /** The server lets this person only read the memo. `mayEditNow` tells whether it can be edited. */
  permissionReadOnly: boolean
  /** In the native app: whether one can write in the page now. The app's buttons change the memo in any case. */
  editGranted: boolean
  editorDOMScrollHeight: number | null
  editorDOMObserver: ResizeObserver | null
  connectionState: ConnectionState
  currentUser: CurrentUser
  linkManager: LinkManager
  commentCount: number
  /** The initial content is in the document. */
  initContentDone: boolean
}

/** Opening and filling a memo needs floors above this one; `app/` hands these in at start. */
export interface MemoOpening {
  /** Opens the memo that the configuration names. Rejects when its token or socket address is still missing. */
  initFn(props: HostProps, options?: { disableGC?: boolean }): Promise<void>
  resetFn(): void
  /** Puts the host's initial content into the document, once per shared document. */
  initEditorContent(props: HostProps): Promise<void>
}

interface EditorActions extends MemoOpening {
  setEditor(editor: Editor | null): void
  setCurrentUser(user: CurrentUser): void
  setHostProps(props: HostProps): void
  /** Keeps `editorDOMScrollHeight` current until the reset. */
  setEditorDOMObserver(): void
  resetEditorDOMObserver(): void
  setEditGranted(granted: boolean): void
  setCompatBlocked(blocked: boolean): void
  setUnknownNodeInfo(info: UnknownTypeInfo | null): void
  setUnknownNodes(nodes: UnknownTypeInfo[]): void
  setCommentCount(count: number): void
  setLinkManager(change: Partial<LinkManager>): void
}

export function createInitialEditorState(): EditorStoreState {
  return {
    loading: false,
    editor: null,
    documentId: null,
    docLocalId: null,
    externalDocReady: false,
    yDoc: new Y.Doc(),
    provider: null,
    hostProps: null,
    isDraft: false,
    currentStateBase64: null,
    compatBlocked: false,
    unknownNodeInfo: null,
    unknownNodes: [],
    permissionReadOnly: false,
    editGranted: true,
    editorDOMScrollHeight: null,
    editorDOMObserver: null,
    connectionState: { isConnected: false, isConnecting: false, isSynced: null, error: null },
    currentUser: { id: '', name: '', color: '', avatar: '' },
    linkManager: { linkCreateShow: false },
    commentCount: 0,
    initContentDone: false,
  }
}

/** The state of the open memo. One store per page. */
export const useEditorStore = create<EditorStoreState & EditorActions>()((set, get) => ({
  ...createInitialEditorState(),

  initFn: notAssembled,
  resetFn: notAssembled,
  initEditorContent: notAssembled,

  setEditor: editor => set({ editor }),
  setCurrentUser: currentUser => set({ currentUser }),
  setHostProps(hostProps) {
    const { docLocalId, documentId } = get()
    const isSameMemo = hostProps.docLocalId === docLocalId
    // A new memo gets its server id while it is open.
    set({ hostProps, documentId: (isSameMemo && hostProps.documentId) || documentId })
  },
  setEditorDOMObserver() {
    get().resetEditorDOMObserver()
    const element = get().editor?.view.dom
    if (!element) return
    const editorDOMObserver = new ResizeObserver(() => set({ editorDOMScrollHeight: element.scrollHeight }))
    editorDOMObserver.observe(element)
    set({ editorDOMObserver, editorDOMScrollHeight: element.scrollHeight })
  },
  resetEditorDOMObserver() {
    get().editorDOMObserver?.disconnect()
    set({ editorDOMObserver: null, editorDOMScrollHeight: null })
  },
  setEditGranted: editGranted => set({ editGranted }),
  setCompatBlocked: compatBlocked => set({ compatBlocked }),
  setUnknownNodeInfo: unknownNodeInfo => set({ unknownNodeInfo }),
  setUnknownNodes: unknownNodes => set({ unknownNodes }),
  setCommentCount: commentCount => set({ commentCount }),
  setLinkManager: change => set({ linkManager: { ...get().linkManager, ...change } }),
}))

function notAssembled(): never {
  throw new Error('The page has not handed its MemoOpening to the editor store.')
}

/** The live editor, unless it is gone or shows another document than the one given. */
export function getLiveEditor(yDoc?: Y.Doc): { editor: Editor; yDoc: Y.Doc } | null {
  const state = useEditorStore.getState()
  if (!state.editor || state.editor.isDestroyed) return null
  if (yDoc && yDoc !== state.yDoc) return null
  return { editor: state.editor, yDoc: state.yDoc }
}
