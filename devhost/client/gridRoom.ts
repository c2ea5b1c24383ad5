/*
 * Opens a live grid session for the table and person named in the address and shows it as text,
 * with panels that log its traffic and disturb its server. The grid is configured first with the
 * person's account, requests and socket; then the session is acquired, the views subscribe, and
 * only after that the table is opened. Changes in the store redraw the rows, while presence, queue
 * and error reports come back through callbacks. Closing undoes the subscriptions before it
 * releases the session.
 */
import { io } from 'socket.io-client'
import {
  getPresence,
  resolveViewers,
  subscribePresence,
} from '../../src/rizi3/grid/core/realtime/presence.ts'
import { createSocketRealtime } from '../../src/rizi3/grid/core/realtime/socketRealtime.ts'
import { configureGrid, type GridErrorReport } from '../../src/rizi3/grid/core/runtime.ts'
import {
  acquireGridSession,
  gridSessions,
  openGridTable,
} from '../../src/rizi3/grid/core/session/gridSessions.ts'
import { translate } from '../../src/rizi3/shell/i18n.ts'
import { newToken, type Person, people } from '../people.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { gridRows } from './gridRows.ts'
import { make } from './make.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import { trafficLog } from './trafficLog.ts'

/**
 * A database table as plain text, open for one person: `#grid/TABLE/PERSON`. Whatever happens to the window, the device or
 * the server, nothing that was typed may be lost.
 */
export function openGridRoom(room: HTMLElement): () => void {
  // The address is split before it is decoded, so an encoded slash stays inside the table's name:
  // `#grid/a%2Fb/PERSON` gives `a/b`. The default table stands in only where the part is absent,
  // as in `#grid`.
  const [, tableId = 'plans', personId] = location.hash.slice(1).split('/').map(decodeURIComponent)
  // An unknown or absent person falls back to the third in the list.
  const person = people.find(each => each.userId === personId) ?? people[2]
  const log = trafficLog()
  const unsent = make('output', { ariaLabel: 'Unsent' })
  const present = make('output', { ariaLabel: 'Here' })
  const refused = make('ul', { ariaLabel: 'Refused' })

  // The log and the outputs exist before this call, since the callbacks write to them.
  connect(person, {
    onError: ({ step = '', message, detail }) =>
      log.add('to app', { cmdId: `${message} ${step}`, params: { detail } }),
    onRequest: request =>
      log.add('to app', { cmdId: request.url.split('/').slice(-2).join('/'), params: { ...request } }),
    onQueue(pending, refusals) {
      // Zero pending writes reads as saved. Refused ones are listed separately below, and the list
      // is rebuilt on each report, so a refusal that is gone from the queue disappears here too.
      unsent.textContent = pending ? `${pending} unsent` : 'Everything is saved'
      refused.replaceChildren(...refusals.map(text => make('li', { textContent: `Refused: ${text}` })))
    },
  })
  // A new client id on each opening keeps two windows of the same person apart.
  const table = acquireGridSession({ tableId, clientId: crypto.randomUUID() })
  const { session } = table
  const { store, actions, history } = session

  function showPresent() {
    const others = resolveViewers(tableId, person.userId).map(viewer => {
      // A viewer may have no cursor, or one in a row that this store doesn't hold; either way only
      // the name is shown. With a cursor in a known row, the row's first field is added, or "an
      // empty row" where that field is blank.
      const { focusCell } = getPresence(tableId).cursors.get(viewer.userId) ?? {}
      const record = focusCell && store.getRecord(focusCell.rowId)
      const primary = store.snapshot().fields[0]
      return record ? `${viewer.name} (at ${record[primary.fieldId] || 'an empty row'})` : viewer.name
    })
    present.textContent = others.length ? `Also here: ${others.join(', ')}` : 'Nobody else is here'
  }
  const rows = gridRows(session)
  const act = (textContent: string, onclick: () => unknown) => make('button', { textContent, onclick })
  const stage = divideRoom(room, [
    settings(tableId, person),
    commandPanel({ 'The server': serverButtons(tableId) }),
    log.element,
  ])
  stage.classList.add('grid-room')
  stage.append(
    make('header', {}, [make('strong', { textContent: person.name }), unsent, present]),
    make('nav', {}, [
      act('Add a row', () => actions.addRow()),
      act('Add a column', () => actions.addField({ name: '', uidt: 'SINGLE_LINE_TEXT' })),
      act('Undo', () => history.undo()),
      act('Redo', () => history.redo()),
    ]),
    rows.element,
    refused,
  )
  showPresent()
  // Subscribed before the table is opened, so what the opening puts into the store is drawn.
  const endings = [store.subscribe(rows.show), subscribePresence(tableId, showPresent)]
  // A failed opening is only logged; the room and its server buttons stay usable for another
  // attempt at the connection.
  openGridTable(table).catch(error => log.add('to app', { cmdId: String(error) }))

  return () => {
    // The listeners go first, so releasing and clearing the sessions can't redraw a room that is
    // being closed.
    for (const end of endings) end()
    table.release()
    gridSessions.clear()
  }
}

interface Listeners {
  onError(report: GridErrorReport): void
  onRequest(request: ServerRequest): void
  onQueue(pending: number, refused: readonly string[]): void
}

/** Gives the grid this person's account, server and socket. */
function connect(person: Person, { onError, onRequest, onQueue }: Listeners) {
  const { userId, color } = person
  const openSocket = createSocketRealtime({
    url: location.origin,
    // A function, so a new token is made whenever credentials are asked for.
    credentials: () => ({ token: newToken(person), userId, orgId: 'orvik' }),
    cursorColor: () => color,
    connect: ({ url, path, auth }) => {
      const socket = io(url, {
        path,
        // Socket.IO calls this for each connection, reconnections included, so `auth()` is read
        // anew instead of being fixed when the socket is made.
        auth: callback => callback(auth()),
        transports: ['websocket'],
        forceNew: true,
        reconnectionDelay: 500,
        reconnectionDelayMax: 2000,
      })
      // The client gives up where the server refuses. Here it may be plugged in again.
      const again = () => setTimeout(() => socket.active || isClosed || socket.connect(), 1000)
      // While `socket.active` is true the client is retrying by itself and the timer leaves it
      // alone. This flag covers the other case: a timer that is still waiting when the socket is
      // closed must not connect it again.
      let isClosed = false
      socket.on('connect_error', again)
      return {
        on: (event, handler) => socket.on(event, handler),
        emit: (event, payload) => socket.emit(event, payload),
        close() {
          isClosed = true
          socket.close()
        },
      }
    },
  })
  configureGrid({
    cacheKey: `room-${userId}`,
    currentUserId: userId,
    t: translate,
    request(request) {
      // Logged before it is sent, so a request that never gets an answer is still seen.
      onRequest(request)
      return requestServer(person, request) as ReturnType<
        NonNullable<Parameters<typeof configureGrid>[0]['request']>
      >
    },
    createRealtime: openSocket,
    onError,
    onQueueChange({ pending, ops }) {
      // Only blocked operations count as refused; `pending` is passed on as the queue reports it.
      const refusedOps = ops.filter(op => op.status === 'blocked')
      onQueue(
        pending,
        refusedOps.map(op => `${op.kind} ${JSON.stringify(op.params)}`),
      )
    },
  })
}

function settings(tableId: string, person: Person): HTMLElement {
  // Encodes the table's name to match the decoding in `openGridRoom`, so a slash in a name doesn't
  // split the address.
  const address = (table: string, { userId }: Person) => `#grid/${encodeURIComponent(table)}/${userId}`
  const table = make('input', {
    value: tableId,
    // Changes only the address, and on `change` instead of `input`, so half-typed names don't
    // count.
    onchange: () => {
      location.hash = address(table.value, person)
    },
  })
  // The first person other than this one; the list must hold at least two.
  const second = people.find(each => each !== person)!
  const link = (textContent: string, who: Person) =>
    make('a', { className: 'button whole', href: address(tableId, who), target: '_blank', textContent })
  return make('section', { className: 'settings' }, [
    make('label', { className: 'whole' }, ['Table', table]),
    link(`Open a second window as ${second.name}`, second),
    link(`Open a second window as ${person.name}`, person),
  ])
}

function serverButtons(tableId: string): PanelButton[] {
  // Makes a button that posts JSON to the server's own route for this table. Without content the
  // body is an empty object.
  const steer = (label: string, action: string, content: object = {}): PanelButton => ({
    label,
    run: () =>
      void fetch(`/grid/${encodeURIComponent(tableId)}/${action}`, {
        method: 'POST',
        body: JSON.stringify(content),
      }),
  })
  // `isDown` and `holdAnswers` are switches with a button for each position, while the losses are
  // sent as counts and the refusals as a list of codes.
  return [
    steer('Pull the plug', 'conditions', { isDown: true }),
    steer('Plug in', 'conditions', { isDown: false }),
    steer('Cut the sockets', 'drop'),
    steer('Lose the next answer', 'conditions', { loseAnswers: 1 }),
    steer('Lose the next request', 'conditions', { loseRequests: 1 }),
    steer('Refuse the next write', 'conditions', { refusals: [40300] }),
    steer('Hold answers', 'conditions', { holdAnswers: true }),
    steer('Answer', 'conditions', { holdAnswers: false }),
  ]
}
