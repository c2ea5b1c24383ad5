import '../host.css'
import './table.css'
import { createRoot } from 'react-dom/client'
import { io } from 'socket.io-client'
import { randomId } from '../../../src/common/randomId.ts'
import {
  attachmentType,
  configureGrid,
  createSocketRealtime,
  dumpGridTrace,
  type GridAttachment,
  gridSessions,
  startDevMemoryWatch,
  valueToText,
  type WireOp,
} from '../../../src/rizi3/grid/core/index.ts'
import { createAttachmentField } from '../../../src/rizi3/grid/ui/attachments/attachmentField.ts'
import { createPersonField } from '../../../src/rizi3/grid/ui/cells/personField.ts'
import { showPersonCard } from '../../../src/rizi3/grid/ui/cells/showPersonCard.tsx'
import { mountedTableContent } from '../../../src/rizi3/grid/ui/content/mountedTables.ts'
import { webPanels } from '../../../src/rizi3/grid/ui/panels/webPanels.tsx'
import { DatabaseSurface } from '../../../src/rizi3/grid/ui/surface/DatabaseSurface.tsx'
import { translate } from '../../../src/rizi3/shell/i18n.ts'
import { leaveKeysToInputMethod } from '../../../src/rizi3/ui/keysWhileComposing.ts'
import { newToken, type Person, people } from '../../people.ts'
import { make } from '../make.ts'
import { requestServer } from '../requestServer.ts'

/** What the room tells a page before it starts. */
export interface Visit {
  person: Person
  tableId: string
  /** Shows what the page asks of the server, and what went wrong. */
  log(name: string, content?: Record<string, unknown>): void
}

const { person, tableId, log } = (window as unknown as { visit: Visit }).visit
const { userId, name, color } = person

const unsent = make('output', { ariaLabel: 'Unsent' })
const refused = make('ul', { ariaLabel: 'Refused' })

configureGrid({
  cacheKey: `room-${userId}`,
  currentUserId: userId,
  t: translate,
  request(request) {
    log(request.url.split('/').slice(-2).join('/'), { ...request })
    return requestServer(person, request) as ReturnType<
      NonNullable<Parameters<typeof configureGrid>[0]['request']>
    >
  },
  createRealtime: createSocketRealtime({
    url: location.origin,
    credentials: () => ({ token: newToken(person), userId, orgId: 'orvik' }),
    cursorColor: () => color,
    connect: openSocket,
  }),
  fields: {
    USER: createPersonField({
      load: async () => people.map(each => ({ id: each.userId, name: each.name, color: each.color })),
      hover: showPersonCard,
    }),
    ATTACHMENT: createAttachmentField({ maxFiles: 20, maxFileSize: 20 * 1024 * 1024, upload: storeFile }),
  },
  panels: webPanels,
  rowDragEnabled: true,
  viewManagement: true,
  openLink: url => log('openLink', { url }),
  onError: ({ message, step = '', detail }) => log(`${message} ${step}`, { detail }),
  onQueueChange: ({ pending, ops }) => showQueue(pending, ops),
})

const place = make('main')
document.body.append(make('header', {}, [make('strong', { textContent: name }), unsent]), place, refused)
document.body.style.setProperty('--person', color)
startDevMemoryWatch()
leaveKeysToInputMethod()
// For tests and the console: nobody can read a canvas.
const shownText = () => mountedTableContent(tableId)?.contentAs('text') ?? ''
Object.assign(window, { grid: { sessions: gridSessions, trace: dumpGridTrace, shownText } })
createRoot(place).render(
  <DatabaseSurface tableId={tableId} readonly={false} presence="on-selection" hotkeyScope="surface" />,
)

async function storeFile(file: File, { signal }: { signal: AbortSignal }): Promise<GridAttachment> {
  const fileId = randomId()
  const url = `${location.origin}/files/stored/${fileId}/${encodeURIComponent(file.name)}`
  const answer = await fetch(url, { method: 'POST', body: file, signal })
  if (!answer.ok) throw new Error('The file store refused it')
  return { fileId, url, fileName: file.name, fileSize: file.size, type: attachmentType(file.type) }
}

function showQueue(pending: number, ops: readonly WireOp[]) {
  const isCutOff = !navigator.onLine || ops.some(op => op.status === 'pending' && op.attempts > 0)
  const state = isCutOff ? 'No connection, kept on this device' : 'Saving'
  unsent.textContent = pending ? `${state}: ${pending} unsent` : 'Everything is saved'
  unsent.classList.toggle('waits', pending > 0)
  const lines = ops.filter(op => op.status === 'blocked').map(wordsOf)
  refused.replaceChildren(...lines.map(line => make('li', { textContent: `Refused: ${line}` })))
}

/** What a user wrote with it. */
function wordsOf({ request: { kind, body } }: WireOp): string {
  const written =
    kind === 'row/update-cells'
      ? body.changes.map(change => change.values)
      : kind === 'row/create'
        ? [body.data]
        : []
  return (
    written
      .flatMap(Object.values)
      .map(value => `“${valueToText(value)}”`)
      .join(', ') || kind
  )
}

function openSocket({ url, path, auth }: { url: string; path: string; auth(): object }) {
  const socket = io(url, {
    path,
    auth: callback => callback(auth()),
    transports: ['websocket'],
    reconnectionDelay: 500,
    reconnectionDelayMax: 2000,
  })
  return {
    on: (event: string, handler: (payload: unknown) => void) => void socket.on(event, handler),
    emit: (event: string, payload: unknown) => void socket.emit(event, payload),
    close: () => void socket.close(),
  }
}
