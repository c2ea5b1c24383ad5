import { withoutNulls } from '../../../common/withoutNulls.ts'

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
  /** A script for the host's main window, and the desktop shell's API where the page can't reach the shell itself. */
  escapeScriptUrl?: string
  api?: unknown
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

/** Makes the exact record out of what a host sent. */
export function normalizeHostProps(raw: Record<string, unknown> = {}): HostProps {
  const { cardId, ...fields } = withoutNulls(raw)
  const userId = text(raw.userId)
  const deviceId = text(raw.deviceId)
  return {
    ...fields,
    userColor: text(raw.userColor) || colorOfThisPage,
    isPC: raw.device === 'PC',
    deviceType: Number(raw.deviceType) || 0,
    deviceId,
    accountId: text(raw.accountId),
    userId,
    userUniId: text(raw.userUniId) || `${userId}_${deviceId}`,
    userName: text(raw.userName),
    avatar: text(raw.avatar),
    orgId: text(raw.orgId),
    wsUrl: text(raw.wsUrl),
    databaseWsUrl: text(raw.databaseWsUrl),
    token: text(raw.token),
    // Left empty it is missing, which permits editing.
    auth: raw.auth == null || raw.auth === '' ? undefined : Number(raw.auth),
    docLocalId: text(raw.docLocalId),
    documentId: text(raw.documentId),
    ...(cardId ? { cardId: text(cardId) } : {}),
    displayEditor: (raw.displayEditor || 'edit') as HostProps['displayEditor'],
    editMode: (raw.editMode || 'normal') as HostProps['editMode'],
  }
}

/** Hosts write some ids as numbers. */
function text(value: unknown): string {
  return typeof value === 'string' || (typeof value === 'number' && value) ? String(value) : ''
}

/** For users whose host names no colour: readable under white text, and told apart. */
const USER_COLORS = [
  '#c2410c',
  '#b45309',
  '#4d7c0f',
  '#15803d',
  '#0f766e',
  '#0369a1',
  '#1d4ed8',
  '#6d28d9',
  '#a21caf',
  '#be123c',
]

/** One for the life of the page, so that equal configurations stay equal. */
const colorOfThisPage = USER_COLORS[Math.floor(Math.random() * USER_COLORS.length)]
