import '../host.css'
import './table.css'
import { io } from 'socket.io-client'
import {
  acquireGridSession,
  configureGrid,
  createSocketRealtime,
  getPresence,
  openGridTable,
  resolveViewers,
  startDevMemoryWatch,
  subscribePresence,
  valueToText,
  type WireOp,
} from '../../../src/rizi3/grid/core/index.ts'
import { translate } from '../../../src/rizi3/shell/i18n.ts'
import { newToken, type Person } from '../../people.ts'
import { make } from '../make.ts'
import { requestServer } from '../requestServer.ts'
import { tableRows } from './rows.ts'
import { tableViews } from './views.ts'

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
const present = make('output', { ariaLabel: 'Who else is here' })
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
  onError: ({ message, step = '', detail }) => log(`${message} ${step}`, { detail }),
  onQueueChange: ({ pending, ops }) => showQueue(pending, ops),
})

const table = acquireGridSession({
  tableId,
  clientId: crypto.randomUUID(),
  onAuthChanged({ canEdit }) {
    editing.disabled = !canEdit
    readOnly.hidden = canEdit
  },
})
const { store, actions, history } = table.session
const fail = (error: unknown) => log(String(error))
const views = tableViews(table.session, fail)
const rows = tableRows(table.session, views)
const act = (textContent: string, onclick: () => Promise<unknown>) =>
  make('button', { textContent, onclick: () => void onclick().catch(fail) })

const readOnly = make('output', { textContent: 'You can read this table, but not change it', hidden: true })
const editing = make('fieldset', {}, [
  make('nav', {}, [
    act('Add row', () => actions.addRow()),
    act('Add column', () => actions.addField({ name: '', uidt: 'SINGLE_LINE_TEXT' })),
    act('Undo', () => history.undo()),
    act('Redo', () => history.redo()),
  ]),
  views.element,
  rows.element,
])
document.body.append(
  make('header', {}, [make('strong', { textContent: name }), unsent, readOnly, present]),
  editing,
  refused,
)
document.body.style.setProperty('--person', color)
views.store.subscribe(() => {
  rows.show()
  showPresent()
})
subscribePresence(tableId, showPresent)
showPresent()
startDevMemoryWatch()
openGridTable(table).then(views.show).catch(fail)

function showQueue(pending: number, ops: readonly WireOp[]) {
  const isCutOff = !navigator.onLine || ops.some(op => op.status === 'pending' && op.attempts > 0)
  const state = isCutOff ? 'No connection, kept on this device' : 'Saving'
  unsent.textContent = pending ? `${state}: ${pending} unsent` : 'Everything is saved'
  unsent.classList.toggle('waits', pending > 0)
  const lines = ops.filter(op => op.status === 'blocked').map(wordsOf)
  refused.replaceChildren(...lines.map(line => make('li', { textContent: `Refused: ${line}` })))
}

/** What a person wrote with it, by column. */
function wordsOf({ request: { kind, body } }: WireOp): string {
  const written =
    kind === 'row/update-cells'
      ? body.changes.map(change => change.values)
      : kind === 'row/create'
        ? [body.data]
        : []
  const words = written.flatMap(Object.entries).map(([fieldId, value]) => {
    const field = store.getField(fieldId)
    return field ? `“${valueToText(value, field)}” in ${field.name}` : 'a cell of a deleted column'
  })
  return words.join(', ') || kind
}

function showPresent() {
  const { cursors } = getPresence(tableId)
  const others = resolveViewers(tableId, userId).map(viewer => {
    const { focusCell } = cursors.get(viewer.userId) ?? {}
    const record = focusCell && store.getRecord(focusCell.rowId)
    const [primary] = store.snapshot().fields
    return record ? `${viewer.name} (at ${record[primary.fieldId] || 'an empty row'})` : viewer.name
  })
  const text = others.length ? `Also here: ${others.join(', ')}` : 'Nobody else is here'
  if (present.textContent !== text) present.textContent = text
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
