import { ensureFieldRefs, fieldRefs, subscribeFieldRefs } from '../fieldRefs.ts'
import { t } from '../runtime.ts'

/** A cell that somebody is at. */
export interface FocusCell {
  rowId: string
  fieldId: string
}

/** Where somebody is, as the socket delivers it, other members included. */
export interface PresenceCursor {
  userId: string
  userName?: string
  color?: string
  focusCell?: FocusCell | null
  /** Tells the windows of one person apart. */
  selection?: { clientId?: string } | null
  ts?: number
}

/** Who has a table open. The same object until something changes. */
export interface PresenceState {
  readonly online: readonly string[]
  readonly cursors: ReadonlyMap<string, PresenceCursor>
}

export type PresenceEvent =
  | { kind: 'snapshot'; cursors: readonly PresenceCursor[] }
  | { kind: 'join'; userId: string }
  | { kind: 'leave'; userId: string }
  | { kind: 'cursor'; cursor: PresenceCursor }

export const EMPTY_PRESENCE: PresenceState = { online: [], cursors: new Map() }

export function reducePresence(state: PresenceState, event: PresenceEvent): PresenceState {
  const { online, cursors } = state
  switch (event.kind) {
    case 'snapshot': {
      const known = event.cursors.filter(cursor => cursor?.userId)
      const users = known.map(cursor => cursor.userId)
      return {
        online: [...new Set([...online, ...users])],
        cursors: new Map(known.map(cursor => [cursor.userId, cursor])),
      }
    }
    case 'join':
      return online.includes(event.userId) ? state : { ...state, online: [...online, event.userId] }
    case 'cursor': {
      const { userId } = event.cursor
      if (!userId) return state
      return {
        online: online.includes(userId) ? online : [...online, userId],
        cursors: new Map(cursors).set(userId, event.cursor),
      }
    }
    case 'leave': {
      if (!online.includes(event.userId) && !cursors.has(event.userId)) return state
      const left = new Map(cursors)
      left.delete(event.userId)
      return { online: online.filter(userId => userId !== event.userId), cursors: left }
    }
    default:
      return state
  }
}

const states = new Map<string, PresenceState>()
const listeners = new Map<string, Set<() => void>>()

export function getPresence(tableId: string): PresenceState {
  return states.get(tableId) ?? EMPTY_PRESENCE
}

export function dispatchPresence(tableId: string, event: PresenceEvent): void {
  setPresence(tableId, reducePresence(getPresence(tableId), event))
}

export function resetPresence(tableId: string): void {
  setPresence(tableId, EMPTY_PRESENCE)
}

export function subscribePresence(tableId: string, listener: () => void): () => void {
  const ofTable = listeners.get(tableId) ?? new Set()
  listeners.set(tableId, ofTable.add(listener))
  return () => {
    ofTable.delete(listener)
    if (!ofTable.size && listeners.get(tableId) === ofTable) listeners.delete(tableId)
  }
}

function setPresence(tableId: string, next: PresenceState) {
  if (next === getPresence(tableId)) return
  if (next === EMPTY_PRESENCE) states.delete(tableId)
  else states.set(tableId, next)
  for (const listener of [...(listeners.get(tableId) ?? [])]) listener()
}

/** Somebody else who has the table open, as avatars show them. */
export interface Viewer {
  userId: string
  name: string
  avatarUrl?: string
  color: string
}

const NO_COLOR = '#8f959e'

/** Everybody else who has the table open. Who only looks is told of by an id: the host's contacts know the name. */
export function resolveViewers(tableId: string, selfUserId: string | undefined): Viewer[] {
  const { online, cursors } = getPresence(tableId)
  const contacts = fieldRefs('USER') as readonly ({ id: string } & Partial<Viewer>)[]
  return online
    .filter(userId => userId !== selfUserId)
    .map(userId => {
      const cursor = cursors.get(userId)
      const { name = cursor?.userName, avatarUrl } = contacts.find(({ id }) => id === userId) ?? {}
      return {
        userId,
        name: name || t('memo.database.person.unknown'),
        color: cursor?.color ?? NO_COLOR,
        ...(avatarUrl && { avatarUrl }),
      }
    })
}

/** Calls the listener when others come or go, and once their names are known. */
export function subscribeViewers(tableId: string, listener: () => void): () => void {
  ensureFieldRefs('USER').catch(() => {})
  const endings = [subscribePresence(tableId, listener), subscribeFieldRefs(listener)]
  return () => {
    for (const end of endings) end()
  }
}
