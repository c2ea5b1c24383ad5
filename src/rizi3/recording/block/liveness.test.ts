import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { SETTINGS } from '../settings.ts'
import { claimCard, followRivals } from './liveness.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Two clients in a memo: whoever of them has given way, and how they hear of each other. */
function twoClients(writers = [1, 2]) {
  const documents = [1, 2].map(clientID => Object.assign(new Y.Doc(), { clientID }))
  const card = new Y.XmlElement('aiMeetingNote')
  card.setAttribute('cardId', 'card')
  documents[0].getXmlFragment('default').push([card])
  const gaveWay: number[] = []
  for (const from of documents) {
    for (const to of documents) Y.applyUpdate(to, Y.encodeStateAsUpdate(from))
    followRivals(from, 'card', () => gaveWay.push(from.clientID))
    const [block] = from.getXmlFragment('default').toArray() as Y.XmlElement[]
    if (writers.includes(from.clientID)) block.setAttribute('recordingStatus', 'RECORDING')
  }
  for (const from of documents) for (const to of documents) Y.applyUpdate(to, Y.encodeStateAsUpdate(from))
  const people = documents.map(awarenessOf)
  for (const person of people) person.setLocalState({})
  const tell = () => {
    for (const [from, to] of [people, people.toReversed()])
      applyAwarenessUpdate(to, encodeAwarenessUpdate(from, [from.clientID]), null)
  }
  return { documents, gaveWay, tell }
}

test.each([
  ['that has begun goes on before one that is about to', [2], [1]],
  ['with the lower id goes on, if both have begun', [1, 2], [2]],
])('of two clients that record a card, the one %s', (_name, recorders, expected) => {
  const { documents, gaveWay, tell } = twoClients()
  tell()
  for (const recorder of recorders) claimCard(documents[recorder - 1], 'card')
  tell()
  expect(gaveWay).toEqual(expected)
})

test('nobody gives way to what a lost client has left behind', () => {
  const { documents, gaveWay, tell } = twoClients()
  const end = claimCard(documents[0], 'card')
  tell()
  claimCard(documents[1], 'card')
  expect(gaveWay).toEqual([])
  end()
  vi.advanceTimersByTime(SETTINGS.heartbeat.interval)
  expect(gaveWay).toEqual([])
})

test('a reader ends no recording', () => {
  const { documents, gaveWay, tell } = twoClients([2])
  tell()
  for (const document of documents) claimCard(document, 'card')
  tell()
  expect(gaveWay).toEqual([])
})

test('a reader ends no recording by the client id of a page that has recorded the card before', () => {
  const { documents, tell } = twoClients([1])
  const [, recorder] = documents
  const giveWay = vi.fn()
  followRivals(recorder, 'card', giveWay)
  const [block] = recorder.getXmlFragment('default').toArray() as Y.XmlElement[]
  block.setAttribute('recordingStatus', 'RECORDING')
  tell()
  for (const document of documents) claimCard(document, 'card')
  tell()
  expect(giveWay).not.toHaveBeenCalled()
})
