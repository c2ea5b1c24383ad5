import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { followVersions } from './knownVersions.ts'

test('of versions that were written apart, both authors find the one that they began from', () => {
  const clients = [1, 2].map(clientID => Object.assign(new Y.Doc(), { clientID }))
  const exchange = () => {
    for (const from of clients) for (const to of clients) Y.applyUpdate(to, Y.encodeStateAsUpdate(from))
  }
  clients[0].getXmlFragment('default').push([new Y.XmlElement('aiMeetingNote')])
  exchange()
  const [one, two] = clients.map(yDoc => {
    const versions = followVersions<string>(yDoc, () => true, 'notesContent')
    const card = yDoc.getXmlFragment('default').get(0) as Y.XmlElement
    const read = () => card.getAttribute('notesContent') ?? 'nothing'
    const write = (value: string) => {
      card.setAttribute('notesContent', value)
      versions.note(value)
    }
    versions.note(read())
    return { versions, read, write }
  })

  // Both go on for a while before they hear of each other.
  for (const value of ['one', 'one more']) one.write(value)
  for (const value of ['two', 'two more']) two.write(value)
  exchange()
  const [winner, loser] = one.read() === 'one more' ? [one, two] : [two, one]
  expect(loser.versions.common()).toBe('nothing')
  expect(winner.versions.common()).toBe(winner.read())

  loser.versions.note(loser.read())
  loser.write('both')
  exchange()
  expect(winner.versions.common()).toBe(winner === one ? 'one more' : 'two more')

  // Moving a block writes it anew.
  const memo = clients[0].getXmlFragment('default')
  const moved = memo.get(0).clone()
  memo.delete(0, 1)
  memo.push([moved])
  expect(one.versions.common()).toBeUndefined()
})
