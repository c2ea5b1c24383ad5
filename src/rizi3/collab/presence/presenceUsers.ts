/** A connected person as the host is told. The database page reports the same form. */
export interface PresenceUser {
  /** Of the connection that stands for the person. */
  clientId: number
  id: string
  /** Only on guests. */
  anonymous?: true
  name: string
  avatar: string
  color?: string
  /** When that connection opened, in ms. */
  openTime: number
  userId: string
  orgId: string
}

/** What a connection publishes of its person, in the presence field "user". */
export type PresenceRecord = { clientId: number } & Partial<
  Record<Exclude<keyof PresenceUser, 'clientId'>, unknown>
>

const UNKNOWN_TIME = Number.MAX_SAFE_INTEGER

/** Everybody but oneself, once each, whoever came first ahead. */
export function collectPresenceUsers(
  records: readonly PresenceRecord[],
  ownIdentity: string,
): PresenceUser[] {
  const people = new Map<string, PresenceUser>()
  for (const record of records) {
    const identity = record.anonymous === true ? record.id : record.userId
    if (typeof identity !== 'string' || !identity || identity === ownIdentity) continue
    const key = `${record.anonymous === true ? 'guest' : 'member'}:${identity}`
    const known = people.get(key)
    const user = presenceUser(record)
    if (!known || isEarlier(user, known)) people.set(key, user)
  }
  return [...people.values()].sort((one, other) => one.openTime - other.openTime)
}

function isEarlier(one: PresenceUser, other: PresenceUser): boolean {
  return one.openTime < other.openTime || (one.openTime === other.openTime && one.clientId < other.clientId)
}

function presenceUser(record: PresenceRecord): PresenceUser {
  const isGuest = record.anonymous === true
  const { color, openTime } = record
  return {
    clientId: record.clientId,
    id: textOf(record.id),
    ...(isGuest && { anonymous: true }),
    name: textOf(record.name),
    avatar: isGuest ? '' : textOf(record.avatar),
    ...(typeof color === 'string' && { color }),
    openTime: typeof openTime === 'number' ? openTime : UNKNOWN_TIME,
    userId: isGuest ? '' : textOf(record.userId),
    orgId: isGuest ? '' : textOf(record.orgId),
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
