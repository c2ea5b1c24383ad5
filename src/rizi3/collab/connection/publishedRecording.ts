import * as Y from 'yjs'
import { base64ToBytes } from '../../../common/base64.ts'
import { isEqualJson } from '../../../common/isEqualJson.ts'

const MEETING_CARD = 'aiMeetingNote'

type Card = Y.XmlElement<Record<string, object | string | boolean>>

/**
 * Merges the state in which a meeting recording was published elsewhere. The card of the recording that was stopped on this
 * device gives way to the published one, which takes over the notes that the user wrote since the host last confirmed them.
 */
export function mergePublishedRecordingSnapshot(
  yDoc: Y.Doc,
  publishedStateBase64: string,
  confirmedNotes: unknown,
) {
  const update = base64ToBytes(publishedStateBase64)
  const published = Y.decodeStateVector(Y.encodeStateVectorFromUpdate(update))
  if (!published.size) throw new Error('Published recording snapshot is empty')

  const content = yDoc.getXmlFragment('default')
  const local = cardsIn(content).find(
    card => card.getAttribute('localStopSnapshot') === true && !isCovered(card, published),
  )

  yDoc.transact(transaction => {
    Y.applyUpdate(yDoc, update)
    // It marks the change as somebody else's. A document that then finds own writing in it takes on another author's id,
    // and drops out of everybody's presence.
    transaction.local = true
    if (!local) return
    const cardId = local.getAttribute('cardId')
    const remote = cardsIn(content).find(card => card !== local && card.getAttribute('cardId') === cardId)
    if (!remote) return
    carryNotesOver(local, remote, confirmedNotes)
    content.delete(content.toArray().indexOf(local as Y.XmlElement), 1)
  }, 'host.set')
}

function cardsIn(content: Y.XmlFragment): Card[] {
  return content
    .toArray()
    .filter(
      (child): child is Y.XmlElement => child instanceof Y.XmlElement && child.nodeName === MEETING_CARD,
    )
    .map(card => card as Card)
}

function isCovered(card: Card, published: Map<number, number>): boolean {
  const { client, clock } = card._item!.id
  return (published.get(client) ?? 0) > clock
}

function carryNotesOver(local: Card, remote: Card, confirmedNotes: unknown) {
  const notes = local.getAttribute('notesContent')
  if (isSameJson(notes, confirmedNotes) || isSameJson(notes, remote.getAttribute('notesContent'))) return
  if (notes === undefined) remote.removeAttribute('notesContent')
  else remote.setAttribute('notesContent', notes)
  remote.setAttribute('notesContentText', local.getAttribute('notesContentText') ?? '')
}

function isSameJson(one: unknown, other: unknown): boolean {
  return isEqualJson(one ?? null, other ?? null)
}
