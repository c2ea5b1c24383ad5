import { expect, test } from 'vitest'
import {
  Awareness,
  applyAwarenessUpdate,
  encodeAwarenessUpdate,
  removeAwarenessStates,
} from 'y-protocols/awareness'
import * as Y from 'yjs'
import { awarenessOf, localIdOf, recordLocalId } from './sharedDocument.ts'

test('others see a person again at once after their connection was renewed', () => {
  const yDoc = new Y.Doc()
  const others = new Awareness(new Y.Doc())
  const tellOthers = () =>
    applyAwarenessUpdate(others, encodeAwarenessUpdate(awarenessOf(yDoc), [yDoc.clientID]), 'network')
  const presence = awarenessOf(yDoc)
  presence.setLocalStateField('user', { name: 'Anna' })
  for (let caret = 0; caret < 10; caret++) presence.setLocalStateField('cursor', caret)
  tellOthers()

  // What the end of a connection does.
  removeAwarenessStates(presence, [yDoc.clientID], 'end')
  applyAwarenessUpdate(others, encodeAwarenessUpdate(presence, [yDoc.clientID]), 'network')
  presence.destroy()
  expect(others.getStates().has(yDoc.clientID)).toBe(false)

  tellOthers()
  expect(others.getStates().get(yDoc.clientID)).toEqual({ user: { name: 'Anna' }, cursor: 9 })
  others.doc.destroy()
  yDoc.destroy()
})

test('a Y.Doc keeps the first local id it was given', () => {
  const yDoc = new Y.Doc()
  recordLocalId(yDoc, 'a')
  recordLocalId(yDoc, 'b')
  expect(localIdOf(yDoc)).toBe('a')
})
