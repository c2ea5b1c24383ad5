import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { latestItem } from '../../editing/yjs/attributeItems.ts'
import { awarenessOf, awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'
import { SETTINGS } from '../settings.ts'

/** What a client tells the others in the awareness field "aiMeeting" while it records. */
interface RecordingClaim {
  recordingCardId: string
  /** The time of the last heartbeat, in ms. */
  hb: number
}

/** Tells a running client from one that only left its last state behind: the heartbeat must keep changing. */
function createHeartbeatLiveness(window: number) {
  const seen = new Map<number | string, { hb: number; seenAt: number }>()
  return {
    isAlive(key: number | string, hb: unknown, now = Date.now()): boolean {
      if (typeof hb !== 'number') return true
      const last = seen.get(key)
      if (last?.hb === hb) return now - last.seenAt < window
      seen.set(key, { hb, seenAt: now })
      return true
    },
    prune(isKept: (key: number | string) => boolean) {
      for (const key of [...seen.keys()]) if (!isKept(key)) seen.delete(key)
    },
  }
}

/** Tells everybody in the memo that this client records the card, until the returned function is called. */
export function claimCard(document: Y.Doc, cardId: string): () => void {
  const awareness = awarenessOf(document)
  const beat = () =>
    awareness.setLocalStateField('aiMeeting', { recordingCardId: cardId, hb: Date.now() } as RecordingClaim)
  beat()
  const timer = setInterval(beat, SETTINGS.heartbeat.interval)
  return () => {
    clearInterval(timer)
    if (claimOf(awareness.getLocalState())?.recordingCardId === cardId)
      awareness.setLocalStateField('aiMeeting', null)
  }
}

/**
 * Calls back when another client records the card and this one has to give way, until the returned function is called. A
 * client that hasn't begun yet gives way, and of two that record, the one with the higher client id.
 */
export function followRivals(document: Y.Doc, cardId: string, giveWay: () => void): () => void {
  const awareness = awarenessOf(document)
  const { clientID } = awareness
  const isRecording = (client: number) =>
    claimOf(awareness.getStates().get(client) ?? null)?.recordingCardId === cardId
  const stateVector = Y.decodeStateVector(Y.encodeStateVector(document))
  /**
   * Readers can claim a card, too, even by the client id of a page that has recorded it before. Whoever records has written
   * the card's status: last of all, or since this client follows.
   */
  const hasWritten = (client: number) => {
    const isCard = (card: Y.XmlElement) => card.getAttribute('cardId') === cardId
    const { item: latest } = latestItem(document, isCard, 'recordingStatus')
    for (let item = latest ?? null; item; item = item.left) {
      const isNew = item === latest || item.lastId.clock >= (stateVector.get(item.id.client) ?? 0)
      if (item.id.client === client && isNew) return true
    }
    return false
  }
  // The state of a lost client may be added anew with each connection, but it is never updated.
  const look = ({ updated }: { updated: number[] }) => {
    const rivals = updated.filter(client => client !== clientID && isRecording(client) && hasWritten(client))
    if (rivals.some(client => !isRecording(clientID) || client < clientID)) giveWay()
  }
  awareness.on('change', look)
  return () => awareness.off('change', look)
}

/** When each card of a memo was last seen with a recorder. */
interface ClaimHistory {
  liveness: ReturnType<typeof createHeartbeatLiveness>
  lastClaimed: Map<string, number>
}

const histories = new WeakMap<Y.Doc, ClaimHistory>()

/** Whether a client that is present records the card at the moment. */
export function isCardClaimed(document: Y.Doc, cardId: string, now = Date.now()): boolean {
  const { liveness } = historyOf(document)
  const people = awarenessStatesOf(document)
  liveness.prune(client => people.has(client as number))
  return [...people].some(([client, state]) => {
    const claim = claimOf(state)
    if (!claim || !liveness.isAlive(client, claim.hb, now)) return false
    return claim.recordingCardId === cardId
  })
}

/**
 * Whether a card that says it is recording has been without a recorder for so long that it has probably broken off. It
 * is still its recorder's: that one may only be offline.
 */
export function isCardInterrupted(document: Y.Doc, cardId: string, now = Date.now()): boolean {
  const { lastClaimed } = historyOf(document)
  if (isCardClaimed(document, cardId, now)) lastClaimed.set(cardId, now)
  return now - getOrAdd(lastClaimed, cardId, () => now) >= SETTINGS.interruptedAfter
}

function historyOf(document: Y.Doc): ClaimHistory {
  return getOrAdd(histories, document, () => ({
    liveness: createHeartbeatLiveness(SETTINGS.heartbeat.stale),
    lastClaimed: new Map(),
  }))
}

function claimOf(state: Record<string, unknown> | null): RecordingClaim | undefined {
  return (state?.aiMeeting as RecordingClaim | null | undefined) ?? undefined
}
