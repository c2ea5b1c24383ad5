import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { followOwnValue } from './ownValue.ts'

function twoClients() {
  const clients = [1, 2].map(clientID => Object.assign(new Y.Doc(), { clientID }))
  const card = new Y.XmlElement('aiMeetingNote')
  card.setAttribute('cardId', 'card')
  card.setAttribute('notesContent', 'first')
  clients[0].getXmlFragment('default').push([card])
  const exchange = () => {
    for (const from of clients) for (const to of clients) Y.applyUpdate(to, Y.encodeStateAsUpdate(from))
  }
  exchange()
  const people = clients.map(yDoc => {
    const own = followOwnValue(yDoc, element => element.getAttribute('cardId') === 'card', 'notesContent')
    const card = yDoc.getXmlFragment('default').get(0) as Y.XmlElement
    const write = (value: string) => {
      card.setAttribute('notesContent', value)
      own.note()
    }
    return { own, write, read: () => card.getAttribute('notesContent') }
  })
  return { people, exchange }
}

test('of two values written at once, the one that Yjs drops is told to its author', () => {
  const { people, exchange } = twoClients()
  const [one, two] = people
  one.write('one')
  two.write('two')
  exchange()
  expect(one.read()).toBe(two.read())
  const dropped = people.map(({ own }) => own.isDropped())
  expect(dropped).toEqual(people.map((_, index) => one.read() !== ['one', 'two'][index]))
})

test('a value whose author has seen the own one drops nothing', () => {
  const { people, exchange } = twoClients()
  const [one, two] = people
  one.write('one')
  exchange()
  two.write('two')
  two.write('three')
  exchange()
  expect(one.own.isDropped()).toBe(false)
})
