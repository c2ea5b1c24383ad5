import {
  attachmentOnline,
  attachments,
  type GridAttachment,
  generateObjectId,
  isAttachmentValue,
  t,
} from '../../core/index.ts'
import type { ClosePanel, ValueInputRequest } from '../../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from '../gridCommands.ts'
import { emitGridEvent, type GridPayload, onGridCommand } from '../gridEvents.ts'
import { ATTACHMENT_LIMITS, checkCount, validateAttachmentList } from './attachmentList.ts'
import { type BridgeErrorCode, GridBridgeError } from './panelSessions.ts'

type AttachmentEvent = typeof GRID_IN_EVENTS.attachmentAdd | typeof GRID_IN_EVENTS.attachmentDelete
type Change = { add: readonly GridAttachment[] } | { remove: string }

interface Operation {
  fingerprint: string
  hasSucceeded: boolean
  running?: Promise<void>
}

const COMMANDS = [GRID_IN_EVENTS.attachmentAdd, GRID_IN_EVENTS.attachmentDelete] as const
const MOST_OPERATIONS = 1000
const sessions = new Map<string, AttachmentSession>()
let isRouted = false

type AttachmentSession = ReturnType<typeof createSession>

/** Lets the host show the files of a cell, and add and delete some. */
export function openHostAttachmentSession(request: ValueInputRequest): ClosePanel {
  if (!isRouted)
    for (const name of COMMANDS) onGridCommand(name, payload => routeAttachmentCommand(payload, name))
  isRouted = true
  for (const [, other] of sessions) if (other.address.tableId === request.tableId) other.close()
  const session = createSession(request)
  sessions.set(session.sessionId, session)
  try {
    session.announce()
  } catch (error) {
    session.close()
    throw error
  }
  return session.close
}

export function routeAttachmentCommand(payload: GridPayload, name: AttachmentEvent) {
  // Our own answers, on a bus where everybody hears them.
  if (payload.isResponse === true) return
  const { sessionId, tableId, rowId, fieldId, operationId } = payload
  const refuse = (code: BridgeErrorCode) =>
    emitGridEvent(name, {
      ...{ tableId, rowId, fieldId, sessionId, operationId },
      ...{ isResponse: true, success: false, attachments: [], error: hostErrorOf(new GridBridgeError(code)) },
    })
  const session = sessions.get(String(sessionId))
  if (!session) return refuse('SESSION_INVALID')
  const { address } = session
  const isOther =
    (tableId && tableId !== address.tableId) ||
    ('rowId' in payload && rowId !== address.rowId) ||
    (fieldId && fieldId !== address.fieldId)
  if (isOther) refuse('CELL_MISMATCH')
  else void session.handle(payload, name)
}

function createSession(request: ValueInputRequest) {
  const { tableId, rowId, field, readonly = false, canEdit, onSubmit } = request
  const address = { tableId, rowId, fieldId: field.fieldId }
  const sessionId = generateObjectId()
  const operations = new Map<string, Operation>()
  let lastRun: Promise<void> = Promise.resolve()
  let revision = 0
  let isActive = true
  const isEditable = () => !readonly && canEdit?.() !== false
  const current = () => (request.getCurrent ? request.getCurrent() : request.current)

  function check() {
    if (!isActive) throw new GridBridgeError('SESSION_INVALID')
    if (!attachmentOnline()) throw new GridBridgeError('OFFLINE', t('memo.database.attachment.offline'))
    if (!isEditable()) throw new GridBridgeError('PERMISSION_DENIED', t('memo.database.host.readonly'))
  }

  /** Operations run one after another: each starts from the files that the one before left. */
  async function run(operation: Operation, change: Change) {
    check()
    if (operation.hasSucceeded) return
    const value = current()
    if (!isAttachmentValue(value)) throw new GridBridgeError('INVALID_PAYLOAD')
    const before = attachments(value)
    const after = changed(before, change)
    if (after !== before) await onSubmit(after)
    operation.hasSucceeded = true
  }

  function admit(operationId: string, fingerprint: string): Operation {
    const known = operations.get(operationId)
    if (known && known.fingerprint !== fingerprint) throw new GridBridgeError('INVALID_PAYLOAD')
    if (known) return known
    if (operations.size >= MOST_OPERATIONS) throw new GridBridgeError('SESSION_INVALID')
    const operation = { fingerprint, hasSucceeded: false }
    operations.set(operationId, operation)
    return operation
  }

  async function perform(operationId: string, payload: GridPayload, name: AttachmentEvent) {
    const isHere = Object.entries(address).every(([part, id]) => payload[part] === id)
    if (!isHere) throw new GridBridgeError('CELL_MISMATCH')
    const change = readChange(payload, name)
    const operation = admit(operationId, JSON.stringify([name, change]))
    if (!operation.running) {
      operation.running = lastRun.then(() => run(operation, change)).finally(() => delete operation.running)
      lastRun = operation.running.catch(() => {})
    }
    await operation.running
  }

  return {
    sessionId,
    address,
    announce() {
      emitGridEvent(GRID_OUT_EVENTS.attachmentPanel, {
        ...address,
        sessionId,
        attachments: attachments(current()),
        readonly: !isEditable(),
        ...ATTACHMENT_LIMITS,
        revision,
      })
    },
    async handle(payload: GridPayload, name: AttachmentEvent): Promise<void> {
      const { operationId } = payload
      if (typeof operationId !== 'string' || !operationId) {
        return console.warn('[grid] attachment operation rejected: missing operationId')
      }
      let failure = await perform(operationId, payload, name).then(() => undefined, toBridgeError)
      if (!isActive) failure = new GridBridgeError('SESSION_INVALID')
      emitGridEvent(name, {
        ...address,
        sessionId,
        operationId,
        isResponse: true,
        success: !failure,
        revision: ++revision,
        attachments: isActive ? attachments(current()) : [],
        ...(failure && { error: hostErrorOf(failure) }),
      })
    },
    close() {
      isActive = false
      sessions.delete(sessionId)
      operations.clear()
    },
  }
}

function readChange(payload: GridPayload, name: AttachmentEvent): Change {
  if (name === GRID_IN_EVENTS.attachmentAdd) {
    return { add: validateAttachmentList(payload.attachments, ATTACHMENT_LIMITS) }
  }
  const { fileId } = payload
  if (typeof fileId !== 'string' || !fileId || 'fileIds' in payload || 'attachments' in payload) {
    throw new GridBridgeError('INVALID_PAYLOAD')
  }
  return { remove: fileId }
}

/** The same list where nothing changes. */
function changed(before: GridAttachment[], change: Change): GridAttachment[] {
  if ('remove' in change) {
    const left = before.filter(file => file.fileId !== change.remove)
    return left.length < before.length ? left : before
  }
  // Of two files with the same id the first one counts.
  const after = attachments([...before, ...change.add])
  checkCount(after.length, ATTACHMENT_LIMITS.maxFiles)
  return after.length > before.length ? after : before
}

const toBridgeError = (error: unknown) =>
  error instanceof GridBridgeError ? error : new GridBridgeError('INVALID_PAYLOAD', (error as Error)?.message)

const hostErrorOf = ({ code, message }: GridBridgeError) => ({ code, message })
