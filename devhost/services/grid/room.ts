import type { Socket } from 'socket.io'
import { GRID_SOCKET_EVENTS as EVENTS } from '../../../src/rizi3/grid/core/model/contract.ts'
import type { GridEvent } from '../../../src/rizi3/grid/core/server/serverState.ts'
import { guest, type Person } from '../../people.ts'

/** Whoever has opened a table; readers without an account are nobody. */
export interface Visitor {
  socket: Socket
  person?: Person
  clientId?: string
}

/** Everybody who has a table open: tells them of changes and of each other. */
export function createRoom(tableId: string) {
  const visitors = new Set<Visitor>()
  const cursors = new Map<string, Record<string, unknown>>()
  let waiting: GridEvent[] = []
  let isHeld = false

  const tellMembers = (event: string, payload: unknown, except?: Visitor) => {
    for (const visitor of visitors)
      if (visitor.person && visitor !== except) visitor.socket.emit(event, payload)
  }
  const idOf = ({ person = guest }: Visitor) => person.userId
  const visitorsOf = (userId: string) => [...visitors].filter(visitor => idOf(visitor) === userId)

  function tell(event: GridEvent) {
    if (isHeld) waiting.push(event)
    else for (const { socket } of visitors) socket.emit(EVENTS.op, event)
  }

  return {
    enter(visitor: Visitor): void {
      const { socket, person } = visitor
      visitors.add(visitor)
      socket.on('disconnect', () => {
        visitors.delete(visitor)
        if (!person || visitorsOf(person.userId).length) return
        cursors.delete(person.userId)
        tellMembers(EVENTS.presenceLeave, { userId: person.userId })
      })
      if (!person) return
      const { userId } = person
      const isNew = !cursors.has(userId)
      if (isNew) cursors.set(userId, { userId })
      socket.emit(EVENTS.presenceSnapshot, [...cursors.values()])
      if (isNew) tellMembers(EVENTS.presenceJoin, { userId }, visitor)
      socket.on(EVENTS.cursor, cursor => {
        const { focusCell, selection, color } = Object(cursor) as Record<string, unknown>
        // Whose cursor it is follows from the socket, whatever the page says.
        const next = { userId, focusCell: cellOf(focusCell), selection, color }
        cursors.set(userId, next)
        tellMembers(EVENTS.presenceCursor, next, visitor)
      })
    },
    tell,
    /** Keeps changes back until they may be told, then tells them in their order. */
    hold(shouldHold: boolean): void {
      isHeld = shouldHold
      if (isHeld) return
      const late = waiting
      waiting = []
      late.forEach(tell)
    },
    changeRight(userId: string, right: 'edit' | 'read' | 'none'): void {
      for (const { socket } of visitorsOf(userId)) {
        if (right === 'none') {
          socket.emit(EVENTS.revoked, { tableId })
          socket.disconnect(true)
        } else {
          socket.emit(EVENTS.authChanged, { tableId, userId, canEdit: right === 'edit' })
        }
      }
    },
    /** Cuts every socket; pages open new ones by themselves. */
    drop(): void {
      for (const { socket } of visitors) socket.conn.close()
    },
    people: () => [...visitors].map(visitor => ({ userId: idOf(visitor), clientId: visitor.clientId })),
  }
}

function cellOf(value: unknown): { rowId: string; fieldId: string } | null {
  const { rowId, fieldId } = Object(value) as Record<string, unknown>
  return typeof rowId === 'string' && typeof fieldId === 'string' ? { rowId, fieldId } : null
}
