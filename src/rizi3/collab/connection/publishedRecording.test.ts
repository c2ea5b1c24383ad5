import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { bytesToBase64 } from '../../../common/base64.ts'
import { mergePublishedRecordingSnapshot } from './publishedRecording.ts'

type Attributes = Record<string, string | boolean | object>

/** A memo in which a recording was stopped here, and the state in which it was published elsewhere. */
function stoppedAndPublished(local: Attributes, published: Attributes) {
  const here = new Y.Doc()
  const there = new Y.Doc()
  addCard(there, { cardId: 'card', ...published })
  addCard(here, { cardId: 'card', localStopSnapshot: true, ...local })
  return { here, state: bytesToBase64(Y.encodeStateAsUpdate(there)) }
}

function addCard(yDoc: Y.Doc, attributes: Attributes) {
  const card = new Y.XmlElement<Attributes>('aiMeetingNote')
  for (const [name, value] of Object.entries(attributes)) card.setAttribute(name, value)
  yDoc.getXmlFragment('default').insert(0, [card as Y.XmlElement])
}

const cards = (yDoc: Y.Doc) =>
  (yDoc.getXmlFragment('default').toArray() as Y.XmlElement[]).map(card => card.getAttributes())

const notes = (text: string) => ({ notesContent: { text }, notesContentText: text })

test.each([
  ['notes written since the confirmation are carried over', 'mine', 'published', 'confirmed', 'mine'],
  ['notes that the host has confirmed give way', 'confirmed', 'published', 'confirmed', 'published'],
  ['equal notes stay', 'same', 'same', 'confirmed', 'same'],
])('%s', (_what, mine, published, confirmed, kept) => {
  const { here, state } = stoppedAndPublished(notes(mine), notes(published))
  const author = here.clientID
  mergePublishedRecordingSnapshot(here, state, { text: confirmed })
  expect(here.clientID).toBe(author)
  expect(cards(here)).toEqual([{ cardId: 'card', ...notes(kept) }])
})

test('removed notes are removed from the published card, too', () => {
  const { here, state } = stoppedAndPublished({}, notes('published'))
  mergePublishedRecordingSnapshot(here, state, { text: 'confirmed' })
  expect(cards(here)).toEqual([{ cardId: 'card', notesContentText: '' }])
})

test('a card that was published itself stays, and so does one of another recording', () => {
  const { here, state } = stoppedAndPublished(notes('mine'), { ...notes('published'), cardId: 'other' })
  mergePublishedRecordingSnapshot(here, state, null)
  expect(cards(here)).toHaveLength(2)
  mergePublishedRecordingSnapshot(here, bytesToBase64(Y.encodeStateAsUpdate(here)), null)
  expect(cards(here)).toHaveLength(2)
})

test('an empty state is refused', () => {
  const empty = bytesToBase64(Y.encodeStateAsUpdate(new Y.Doc()))
  expect(() => mergePublishedRecordingSnapshot(new Y.Doc(), empty, null)).toThrow(
    'Published recording snapshot is empty',
  )
})
