/*
 * Checks the socket connection against a fake socket whose events the tests fire by hand. `join`
 * opens a connection and gives back the levers: `hear` plays an event from the server, `sent`
 * gathers what was emitted, and `handshake` builds the login of one attempt. Timers are fake in
 * each test, so the cursor interval passes only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CURSOR_THROTTLE_MS, GRID_SOCKET_EVENTS as EVENTS } from '../model/contract.ts'
import { createSocketRealtime, type RealtimeHandlers, type SocketRealtimeConfig } from './socketRealtime.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const login = { token: 'k', userId: 'ada', orgId: 'o' }

/** A table's connection over a socket that the test plays. */
function join(handlers: Partial<RealtimeHandlers> = {}, config: Partial<SocketRealtimeConfig> = {}) {
  const listeners = new Map<string, (payload?: unknown) => void>()
  const sent: unknown[] = []
  const socket = {
    // One listener is kept per event: registering a second for the same event would replace the
    // first.
    on: (event: string, listener: (payload: unknown) => void) => listeners.set(event, listener as () => void),
    emit: (_event: string, cursor: unknown) => sent.push(cursor),
    close: vi.fn(),
  }
  let handshake = () => ({}) as Record<string, string>
  const connect = createSocketRealtime({
    url: 'u',
    credentials: () => login,
    connect({ auth }) {
      // The function itself is kept, not its result, so that a test can ask for a login again
      // after the credentials have changed.
      handshake = auth
      return socket
    },
    ...config,
  })
  const connection = connect({ tableId: 't', clientId: 'c' }, { onOp: () => {}, ...handlers })
  const hear = (event: string, payload?: unknown) => listeners.get(event)?.(payload)
  return { connection, hear, sent, socket, handshake: () => handshake() }
}

const at = (fieldId: string) => ({ focusCell: { rowId: 'r', fieldId } })

test('members log in anew with every attempt; nobody joins with half a login', () => {
  let token = 'old'
  const { handshake } = join({}, { credentials: () => ({ ...login, token }) })
  token = 'new'
  expect(handshake()).toEqual({ ...login, token: 'new', tableId: 't', clientId: 'c' })
  // One empty part, here `orgId`, is enough to get null instead of a connection.
  expect(join({}, { credentials: () => ({ ...login, orgId: '' }) }).connection).toBeNull()
  const guest = join({ onPresence: () => {} }, { anonymous: true, credentials: undefined })
  expect(guest.handshake()).toEqual({ anonymous: '1', tableId: 't' })
  expect(guest.connection).not.toHaveProperty('sendCursor')
})

test('hands on what it understands, and drops what is damaged', () => {
  const heard: unknown[] = []
  const note = (event: unknown) => void heard.push(event)
  const { hear } = join({ onPresence: note, onAuthChanged: note })
  hear(EVENTS.presenceSnapshot, { payload: [{ userId: 'ben' }] })
  // A snapshot that is no list isn't dropped: it arrives as an empty one. A leave or a cursor
  // without a `userId` is dropped.
  hear(EVENTS.presenceSnapshot, 'nonsense')
  hear(EVENTS.presenceJoin, { userId: 'eve' })
  hear(EVENTS.presenceLeave, {})
  hear(EVENTS.presenceCursor, { focusCell: null })
  hear(EVENTS.authChanged, { payload: { canEdit: false } })
  hear(EVENTS.authChanged, { canEdit: 'no' })
  expect(heard).toEqual([
    { kind: 'snapshot', cursors: [{ userId: 'ben' }] },
    { kind: 'snapshot', cursors: [] },
    { kind: 'join', userId: 'eve' },
    { canEdit: false },
  ])
})

test('the first place is told at once, later ones at most once per interval', () => {
  const { connection, sent } = join()
  // "a" goes out at once. "b" waits and is replaced by "c", so the interval ends with "c" alone.
  for (const field of ['a', 'b', 'c']) connection!.sendCursor!(at(field))
  expect(sent).toEqual([at('a')])
  vi.advanceTimersByTime(CURSOR_THROTTLE_MS)
  expect(sent).toEqual([at('a'), at('c')])
})

test('who only looks is seen by nobody: just a focused cell is told, and that it is left', () => {
  const nowhere = { focusCell: null }
  const { connection, sent, hear, socket } = join({ onPresence: () => {}, presenceOnSelection: true })
  // Before the first connect nothing is emitted, but the place is kept and told on connecting.
  connection!.sendCursor!(at('a'))
  expect(sent).toEqual([])
  hear('connect')
  connection!.sendCursor!(nowhere)
  connection!.sendCursor!(nowhere)
  expect(sent).toEqual([at('a'), nowhere])
  connection!.sendCursor!(at('b'))
  hear('disconnect')
  hear('connect')
  connection!.close()
  // "b" appears twice because the reconnect tells it again; the last entry is sent by `close`
  // itself.
  expect(sent.slice(2)).toEqual([at('b'), at('b'), nowhere])
  expect(socket.close).toHaveBeenCalled()
})
