/** Everything that the editor knows about its host, as `normalizeHostProps` returns it. */
export interface HostProps {
  userColor: string
  /** "PC" marks a desktop host. */
  device?: string
  isPC: boolean
  deviceType: number
  deviceId: string
  accountId: string
  userId: string
  /** Tells one person's devices apart. */
  userUniId: string
  userName: string
  avatar: string
  orgId: string
  /** Address of the collaboration socket. */
  wsUrl: string
  /** Address of the database grid's realtime socket. */
  databaseWsUrl: string
  token: string
  /** Names the shared document. */
  docLocalId: string
  /** The server's id of the memo. */
  documentId: string
  cardId?: string
  displayEditor: 'edit' | 'display' | 'comment' | 'selectComment' | 'codeDiagram'
  editMode: 'normal' | 'quickCreate' | 'offline'

  lang?: string
  route?: string
  /** The kind of document and its origin; database documents open the database page. */
  fromType?: number
  /** The user's right: 1 may also grant access, 2 may edit. */
  auth?: number
  /** The text "true" means read-only. */
  readonly?: string
  forceReadonly?: boolean
  /** A public memo, read by an anonymous reader. */
  publicReadOnly?: boolean
  /** Initial state of the shared document, and the document that it belongs to. */
  stateBase64?: string
  stateBase64SourceLocalId?: string
  appendHtml?: string
  initComponents?: unknown[]
  displayHtml?: string
  docName?: string
  scene?: string
  workspaceId?: string
  parentId?: string
  notebookId?: string
  version?: string
  appVersion?: string
  pendingMeetingPublish?: unknown
  publishedMeetingStateBase64?: string
  confirmedRecordingNotes?: unknown
  anchor?: string
  currentStateBase64?: string
  prevSnapshot?: string
  snapshot?: string
  /** The sub-application's name inside the container. */
  _name?: string
  _deactivated?: boolean
  /** When the host sent the record, in ms. */
  _sentAt?: number
  /** Fields that later areas read; each area types its own. */
  [field: string]: unknown
}
