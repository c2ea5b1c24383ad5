import { appendFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { io, type Socket } from 'socket.io-client'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ApiEnvelope, SnapshotAnswer, TableAnswer } from '../../../src/rizi3/grid/core/model/answer.ts'
import {
  CODE,
  GRID_SOCKET_EVENTS as EVENTS,
  GRID_API,
  GRID_SOCKET_PATH,
  type GridOperation,
} from '../../../src/rizi3/grid/core/model/contract.ts'
import { newToken, people } from '../../people.ts'
import type { HostServer } from '../../service.ts'
import { grid } from './service.ts'
import { IDENTITY_PATH } from './tableIdentity.ts'

const [ada, ben] = people
let folder: string
let http: Server
let end: () => void | Promise<void>
let sockets: Socket[]

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'grids-'))
  await start()
})
afterEach(async () => {
  await stop()
  rmSync(folder, { recursive: true })
})

async function start() {
  const routes: [string, Parameters<HostServer['route']>[1]][] = []
  http = createServer((request, response) => {
    const route = routes.find(([prefix]) => request.url!.startsWith(prefix))!
    void route[1](request, response)
  })
  sockets = []
  end = await grid({
    http,
    storageFolder: folder,
    route: (prefix, answer) => routes.push([prefix, answer]),
    socket: () => {},
  })
  await new Promise<void>(listening => http.listen(0, '127.0.0.1', listening))
}

async function stop() {
  for (const socket of sockets) socket.close()
  await end()
  http.closeAllConnections()
  await new Promise(closed => http.close(closed))
}

const address = () => `http://127.0.0.1:${(http.address() as AddressInfo).port}`

async function ask<Data>(name: GridOperation, body: object, person = ada): Promise<ApiEnvelope<Data>> {
  const response = await fetch(address() + GRID_API[name], {
    method: 'POST',
    headers: { authorization: `Bearer ${newToken(person)}` },
    body: JSON.stringify({ tableId: 'table-1', ...body }),
  })
  return response.json() as Promise<ApiEnvelope<Data>>
}

async function steer(action: string, body: object) {
  await fetch(`${address()}/grid/table-1/${action}`, { method: 'POST', body: JSON.stringify(body) })
}

/** Opens the table's socket and keeps what it hears, as event and payload. */
async function open(auth: object) {
  const heard: [string, Record<string, unknown>][] = []
  const socket = io(address(), {
    path: GRID_SOCKET_PATH,
    transports: ['websocket'],
    reconnectionDelay: 10,
    reconnectionDelayMax: 10,
    forceNew: true,
    auth: { tableId: 'table-1', ...auth },
  })
  sockets.push(socket)
  socket.onAny((event, payload) => heard.push([event, payload]))
  await new Promise<void>((opened, refused) => {
    socket.on('connect', opened)
    socket.on('connect_error', refused)
  })
  const next = (event: string) =>
    new Promise<Record<string, unknown>>(resolve => {
      socket.once(event, payload => resolve(payload))
    })
  return { socket, heard, next }
}
const member = (person: typeof ada, clientId: string) => open({ token: newToken(person), clientId })

test('people who open the same table hear of every change, and find it after a restart', async () => {
  const { fields } = (await ask<TableAnswer>('table/get', {})).data
  const [mine, theirs] = [await member(ada, 'c1'), await member(ben, 'c2')]
  const data = { [fields[0].fieldId]: 'Hello' }
  const told = Promise.all([mine.next(EVENTS.op), theirs.next(EVENTS.op)])
  const created = await ask('row/create', { rowId: 'row-a', data, opId: 'op', clientId: 'c1' })
  const event = { ...(created.data as object), changes: data, actorId: ada.userId, clientId: 'c1' }
  expect(await told).toMatchObject([event, event])
  await stop()
  // The host was killed while it wrote.
  appendFileSync(join(folder, 'grids', readdirSync(join(folder, 'grids'))[0]), '{"tableId":"table-1","ev')
  await start()
  expect((await ask('row/create', { rowId: 'row-a', data, opId: 'op' })).data).toEqual(created.data)
  await ask('row/create', { rowId: 'row-b', data: {}, opId: 'op-2' })
  await stop()
  await start()
  expect((await ask<SnapshotAnswer>('sync/snapshot', {})).data.rows).toMatchObject([
    { data },
    { rowId: 'row-b' },
  ])
})

test('a block gets its table, the same one each time, with first rows when it wants them', async () => {
  const save = async () => {
    const response = await fetch(address() + IDENTITY_PATH, {
      method: 'POST',
      headers: { authorization: `Bearer ${newToken(ada)}` },
      body: JSON.stringify({ localId: 'block', initializeGridRows: true }),
    })
    return ((await response.json()) as ApiEnvelope<{ id: string }>).data.id
  }
  const tableId = await save()
  expect(await save()).toBe(tableId)
  expect((await ask<SnapshotAnswer>('sync/snapshot', { tableId })).data.rows).toHaveLength(3)
})

test('people see each other come, move and go, under their own ids', async () => {
  const first = await member(ada, 'c1')
  const joined = first.next(EVENTS.presenceJoin)
  const second = await member(ben, 'c2')
  expect(await joined).toEqual({ userId: ben.userId })
  const moved = first.next(EVENTS.presenceCursor)
  const cursor = { focusCell: { rowId: 'r', fieldId: 'f' }, selection: { clientId: 'c2' } }
  second.socket.emit(EVENTS.cursor, { userId: 'somebody', ...cursor })
  expect(await moved).toMatchObject({ userId: ben.userId, ...cursor })
  const left = first.next(EVENTS.presenceLeave)
  second.socket.close()
  expect(await left).toEqual({ userId: ben.userId })
})

test('bad days can be made: lost answers, late events, refusals and broken lines', async () => {
  await ask('table/get', {})
  const page = await member(ben, 'c2')
  const create = (rowId: string) =>
    ask<{ rowId: string }>('row/create', { rowId, data: {}, opId: `op ${rowId}` })
  await steer('conditions', { loseRequests: 1, refusals: [CODE.failed], loseAnswers: 1, holdEvents: true })
  await expect(create('row-a')).rejects.toThrow()
  expect((await create('row-a')).code).toBe(CODE.failed)
  await expect(create('row-a')).rejects.toThrow()
  expect((await create('row-a')).data).toMatchObject({ rowId: 'row-a', rev: 1 })
  await create('row-b')
  expect(page.heard.some(([event]) => event === EVENTS.op)).toBe(false)
  const last = new Promise<void>(resolve => {
    page.socket.on(EVENTS.op, event => event.rowId === 'row-b' && resolve())
  })
  await steer('conditions', { holdEvents: false, mintsIds: true })
  await last
  const events = page.heard.filter(([event]) => event === EVENTS.op)
  expect(events.map(([, { rowId }]) => rowId)).toEqual(['row-a', 'row-b'])

  await steer('conditions', { holdAnswers: true })
  const minted = create('row-c')
  await page.next(EVENTS.op)
  await steer('conditions', { holdAnswers: false })
  expect((await minted).data.rowId).toMatch(/^row_/)

  for (const [action, body] of [['drop', {}] as const, ['conditions', { isDown: true }] as const]) {
    const cut = page.next('disconnect')
    const back = page.next('connect')
    await steer(action, body)
    await cut
    await steer('conditions', { isDown: false })
    await back
  }
})

test('rights follow the person: readers are told, strangers are turned away, the public may look', async () => {
  await ask('table/get', {})
  const page = await member(ben, 'c2')
  const readOnly = page.next(EVENTS.authChanged)
  await steer('conditions', { readers: [ben.userId] })
  expect(await readOnly).toMatchObject({ tableId: 'table-1', canEdit: false })
  expect((await ask('row/create', { data: {} }, ben)).code).toBe(CODE.forbidden)
  const revoked = page.next(EVENTS.revoked)
  await steer('conditions', { strangers: [ben.userId] })
  expect(await revoked).toEqual({ tableId: 'table-1' })
  expect((await ask('sync/snapshot', {}, ben)).code).toBe(CODE.forbidden)

  await expect(member(ben, 'c2')).rejects.toThrow('grid subscribe forbidden')
  await expect(open({ token: 'stolen' })).rejects.toThrow('token expired')
  await steer('conditions', { isPublic: false })
  await expect(open({ anonymous: '1' })).rejects.toThrow('grid subscribe forbidden')
  await steer('conditions', { isPublic: true })
  await expect(open({ anonymous: '1', clientId: 'c' })).rejects.toThrow('must carry tableId only')
  const reader = await open({ anonymous: '1' })
  const renamed = reader.next(EVENTS.op)
  await steer('rename', { name: 'Plans' })
  expect(await renamed).toMatchObject({ type: 'TABLE_UPDATE', changes: { title: 'Plans' } })
  expect(reader.heard.every(([event]) => event === EVENTS.op)).toBe(true)
})
