import { expect, test } from 'vitest'
import {
  Awareness,
  applyAwarenessUpdate,
  encodeAwarenessUpdate,
  removeAwarenessStates,
} from 'y-protocols/awareness'
import * as Y from 'yjs'
import { localIdOf, presenceIn, recordLocalId } from './sharedDocument.ts'

test('others see a person again at once after their connection was renewed', () => {
  const document = new Y.Doc()
  const others = new Awareness(new Y.Doc())
  const tellOthers = () =>
    applyAwarenessUpdate(others, encodeAwarenessUpdate(presenceIn(document), [document.clientID]), 'network')
  const presence = presenceIn(document)
  presence.setLocalStateField('user', { name: 'Anna' })
  for (let caret = 0; caret < 10; caret++) presence.setLocalStateField('cursor', caret)
  tellOthers()

  // What the end of a connection does.
  removeAwarenessStates(presence, [document.clientID], 'end')
  applyAwarenessUpdate(others, encodeAwarenessUpdate(presence, [document.clientID]), 'network')
  presence.destroy()
  expect(others.getStates().has(document.clientID)).toBe(false)

  tellOthers()
  expect(others.getStates().get(document.clientID)).toEqual({ user: { name: 'Anna' }, cursor: 9 })
  others.doc.destroy()
  document.destroy()
})

test('a shared document keeps the first local id it was given', () => {
  const document = new Y.Doc()
  recordLocalId(document, 'a')
  recordLocalId(document, 'b')
  expect(localIdOf(document)).toBe('a')
})
