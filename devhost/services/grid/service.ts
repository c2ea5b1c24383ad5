import { EventEmitter, once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { type Socket, Server as Sockets } from 'socket.io'
import type { TableAnswer } from '../../../src/rizi3/grid/core/model/answer.ts'
import {
  CODE,
  GRID_API,
  GRID_PATH,
  GRID_SOCKET_PATH,
  type GridOperation,
} from '../../../src/rizi3/grid/core/model/contract.ts'
import { targetOf } from '../../../src/rizi3/grid/core/server/answerRequest.ts'
import { createGridServer, type GridServer } from '../../../src/rizi3/grid/core/server/gridServer.ts'
import type { Actor } from '../../../src/rizi3/grid/core/server/operation.ts'
import { replay } from '../../../src/rizi3/grid/core/server/serverState.ts'
import { guest, type Person, personOfToken } from '../../people.ts'
import type { HostService } from '../../service.ts'
import { type Conditions, FAIR, rightUnder } from './conditions.ts'
import { createRoom } from './room.ts'
import { sampleTable } from './sampleTable.ts'
import { createTableActions, GONE, TABLE_ACTION_PATHS, type TableActionBody } from './tableActions.ts'
import { IDENTITY_PATH, tableOfBlock } from './tableIdentity.ts'
import { createTableLogs } from './tableLogs.ts'

/** People and tests steer a table with requests to `/grid/TABLE/ACTION`. A GET of `/grid/TABLE` tells how it stands. */
export const GRID_CONTROL_PATH = '/grid/'

/** The database grid's server: its requests, its realtime socket, and what people and tests can make it do. */
export const grid: HostService = host => {
  const logs = createTableLogs(join(host.storageFolder, 'grids'))
  const rooms = new Map<string, ReturnType<typeof createRoom>>()
  const conditions = new Map<string, Conditions>()
  const conditionsOf = (tableId: string) => conditions.get(tableId) ?? FAIR
  const changes = new EventEmitter().setMaxListeners(0)

  function roomOf(tableId: string) {
    if (!rooms.has(tableId)) rooms.set(tableId, createRoom(tableId))
    return rooms.get(tableId)!
  }

  const server = createGridServer({
    state: replay(logs.read()),
    append: logs.append,
    onEvent: event => roomOf(event.tableId).tell(event),
  })

  // Before the grid's own operations, whose path begins theirs.
  const actions = createTableActions(server, join(host.storageFolder, 'tablesInTrash.json'))
  for (const path of TABLE_ACTION_PATHS) {
    host.route(path, async (request, response) => {
      const person = personOf(request.headers.authorization)
      if (!person) return answer(response, EXPIRED)
      const body = (await json(request)) as TableActionBody
      if (body.sourceTableId?.startsWith('sample')) {
        // A sample table is made for the first who opens it, and may be copied before.
        const open = { url: '/note/auth/grid/table/get', body: { tableId: body.sourceTableId } }
        server.request(
          open,
          { userId: person.userId, rightTo: () => 'edit' },
          { seed: sampleTable(request.headers.host) },
        )
      }
      answer(response, actions.carryOut(request.url!, body))
    })
  }

  host.route(GRID_PATH, async (request, response) => {
    const person = readerOf(request.headers.authorization)
    if (!person) return answer(response, EXPIRED)
    const body = (await json(request)) as Record<string, unknown>
    const call = { url: request.url!, body }
    const { tableId, writes } = targetOf(server.state, call)
    const { isDown, mintsIds, bareReplays, refusals, loseRequests, loseAnswers } = conditionsOf(tableId)
    if (isDown) return cut(response)
    if (actions.isGone(tableId)) return answer(response, GONE)
    if (writes && loseRequests) {
      setConditions(tableId, { loseRequests: loseRequests - 1 })
      return cut(response)
    }
    if (writes && refusals.length) {
      setConditions(tableId, { refusals: refusals.slice(1) })
      return answer(response, { code: refusals[0], msg: 'refused for a test', data: null })
    }
    const actor = {
      userId: person.userId,
      rightTo: (id: string) => rightUnder(conditionsOf(id), person.userId),
    }
    const seed = tableId.startsWith('sample') ? sampleTable(request.headers.host) : undefined
    const result = server.request(call, actor, { mintsIds, bareReplays, seed })
    if (writes && loseAnswers) {
      setConditions(tableId, { loseAnswers: loseAnswers - 1 })
      return cut(response)
    }
    while (writes && conditionsOf(tableId).holdAnswers) await once(changes, 'change')
    answer(response, result)
  })

  host.route(IDENTITY_PATH, async (request, response) => {
    const person = personOf(request.headers.authorization)
    if (!person) return answer(response, EXPIRED)
    const actor = { userId: person.userId, rightTo: () => 'edit' as const }
    const data = tableOfBlock(server, (await json(request)) as Record<string, unknown>, actor)
    answer(response, { code: CODE.ok, msg: '', data })
  })

  function setConditions(tableId: string, change: Partial<Conditions>) {
    const before = conditionsOf(tableId)
    const next = { ...before, ...change }
    conditions.set(tableId, next)
    const room = roomOf(tableId)
    room.hold(next.holdEvents)
    if (next.isDown) room.drop()
    for (const userId of new Set(room.people().map(person => person.userId))) {
      const right = rightUnder(next, userId)
      if (right !== rightUnder(before, userId)) room.changeRight(userId, right)
    }
    changes.emit('change')
  }

  const sockets = new Sockets(host.http, {
    path: GRID_SOCKET_PATH,
    transports: ['websocket'],
    serveClient: false,
    // Other services have sockets on the same port.
    destroyUpgrade: false,
  })
  sockets.use((socket, next) => {
    // A refusal would end the page's attempts; a server that is down leaves it trying.
    if (conditionsOf(tableOf(socket)).isDown) return socket.conn.close()
    const refusal = refusalOf(socket, conditionsOf(tableOf(socket)))
    next(refusal ? new Error(refusal) : undefined)
  })
  sockets.on('connection', socket => {
    const { clientId } = socket.handshake.auth
    roomOf(tableOf(socket)).enter({ socket, person: visitorOf(socket), clientId })
  })

  host.route(GRID_CONTROL_PATH, async (request, response) => {
    const [tableId, action] = partsOf(request)
    const actions: Record<string, (body: never) => void> = {
      conditions: (change: Partial<Conditions>) => setConditions(tableId, change),
      drop: () => roomOf(tableId).drop(),
      fill: ({ rows }: { rows: number }) => fillTable(server, tableId, rows),
      rename: ({ name }: { name: string }) => server.rename(tableId, name, HOST),
    }
    if (request.method === 'POST') {
      if (!actions[action]) return void response.writeHead(404).end()
      actions[action]((await json(request)) as never)
    }
    const table = server.state.tables.get(tableId)
    answer(response, {
      conditions: conditionsOf(tableId),
      people: roomOf(tableId).people(),
      events: table?.feed ?? [],
    })
  })

  return () => {
    sockets.disconnectSockets(true)
    sockets.engine.close()
  }
}

/** Whoever steers the host may do everything. */
const HOST: Actor = { userId: 'host', rightTo: () => 'edit' }

/** Gives a table so many more rows, with something in each cell that people could have written. */
function fillTable(server: GridServer, tableId: string, rows: number): void {
  const ask = (operation: GridOperation, body: object) =>
    server.request({ url: GRID_API[operation], body: { tableId, ...body } }, HOST).data
  const { fields } = ask('table/get', {}) as TableAnswer
  for (let row = 1; row <= rows; row++) {
    const data = fields.map(({ fieldId, name, uidt }) => [
      fieldId,
      uidt === 'NUMBER' ? row : `${name} ${row}`,
    ])
    ask('row/create', { data: Object.fromEntries(data) })
  }
}

function refusalOf(socket: Socket, { isPublic, strangers }: Conditions): string | null {
  const { anonymous, ...auth } = socket.handshake.auth
  if (anonymous === '1') {
    if (Object.keys(auth).join() !== 'tableId') return 'grid anonymous handshake must carry tableId only'
    return isPublic ? null : 'grid subscribe forbidden'
  }
  const person = visitorOf(socket)
  if (!person) return 'token expired'
  return strangers.includes(person.userId) ? 'grid subscribe forbidden' : null
}

const EXPIRED = { code: CODE.tokenExpired, msg: 'token expired', data: null }

const personOf = (authorization = '') => personOfToken(authorization.replace('Bearer ', ''))

/** Also those without an account, for whom this host asks itself. */
const readerOf = (authorization = '') =>
  authorization.startsWith(`Bearer dev-${guest.key}-`) ? guest : personOf(authorization)

function visitorOf(socket: Socket): Person | undefined {
  const { token, anonymous } = socket.handshake.auth
  return anonymous === '1' ? undefined : personOfToken(String(token))
}

function tableOf(socket: Socket): string {
  return String(socket.handshake.auth.tableId)
}

function partsOf(request: IncomingMessage): string[] {
  return request.url!.slice(GRID_CONTROL_PATH.length).split('?')[0].split('/').map(decodeURIComponent)
}

function answer(response: ServerResponse, content: unknown): void {
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(content))
}

/** The line breaks: whoever asked can't know whether the server has heard. */
function cut(response: ServerResponse): void {
  response.socket?.destroy()
}
