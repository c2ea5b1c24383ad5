import type { Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { emitCollabPresence } from './collabPresence.ts'
import { collectPresenceUsers } from './presenceUsers.ts'

let emit: MockInstance

beforeEach(() => {
  emit = vi.spyOn(hostBus, 'emit')
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  vi.resetModules()
})

const member = (clientId: number, userId: string, openTime?: unknown) => ({ clientId, userId, openTime })

test.each([
  [
    'the first connection stands for a person',
    [member(1, 'a', 5), member(2, 'a', 3), member(3, 'a', 9)],
    [2],
  ],
  ['at the same time the smaller client does', [member(7, 'a', 5), member(4, 'a', 5)], [4]],
  [
    'whoever came first is ahead; without a time, last',
    [member(1, 'a'), member(2, 'b', 9), member(3, 'c', 2)],
    [3, 2, 1],
  ],
  [
    'oneself and people without an identity are left out',
    [member(1, 'me', 1), { clientId: 2 }, member(3, '', 1)],
    [],
  ],
  [
    'a guest is another person than the member of the same name',
    [
      { clientId: 1, anonymous: true, id: 'a', openTime: 1 },
      { clientId: 2, userId: 'a', openTime: 2 },
    ],
    [1, 2],
  ],
])('%s', (_rule, records, shown) => {
  expect(collectPresenceUsers(records, 'me').map(user => user.clientId)).toEqual(shown)
})

test('the host hears of presence when somebody comes, goes or looks different', () => {
  useEditorStore.setState(createInitialEditorState())
  const states = awarenessOf(useEditorStore.getState().yDoc).getStates()
  const editor = { isDestroyed: false } as Editor
  const countAfter = (change: () => void) => {
    change()
    emitCollabPresence(editor, 'me', 'memo')
    return emit.mock.calls.length
  }
  const anna = { userId: 'anna', openTime: 1, name: 'Anna' }
  expect(countAfter(() => {})).toBe(1)
  expect(countAfter(() => states.set(1, { user: { userId: 'me' } }))).toBe(1)
  expect(countAfter(() => states.set(2, { user: anna }))).toBe(2)
  expect(countAfter(() => states.set(2, { user: { ...anna, orgId: 'other' }, cursor: 5 }))).toBe(2)
  expect(countAfter(() => states.set(2, { user: { ...anna, color: '#123456' } }))).toBe(3)
  expect(countAfter(() => states.delete(2))).toBe(4)
  expect(emit).toHaveBeenLastCalledWith('editor.collab.presence', { localId: 'memo', users: [] })
})

test.each([
  ['kept', 'guest:known', /^guest:known$/],
  ['replaced when it is empty', 'guest:', /^guest:.{36}$/],
  ['made when there is none', null, /^guest:.{36}$/],
])('the identity of a guest is %s', async (_what, stored, expected) => {
  const storage = new Map(stored ? [['any', stored]] : [])
  vi.stubGlobal('localStorage', {
    getItem: () => storage.get('any') ?? null,
    setItem: (_key: string, value: string) => storage.set('any', value),
  })
  vi.stubGlobal('navigator', { locks: { request: () => Promise.reject(new Error('no lock')) } })
  const { getGuestId } = await import('./guestId.ts')
  const [one, other] = await Promise.all([getGuestId(), getGuestId()])
  expect(one).toMatch(expected)
  expect(other).toBe(one)
  expect(storage.get('any')).toBe(one)
})
