import { expect, test } from 'vitest'
import { configureGrid } from '../runtime.ts'
import { dispatchPresence, resolveViewers, subscribeViewers } from './presence.ts'

test('whoever only looks is known by name and picture, too', async () => {
  const mei = { id: 'u_2', name: 'Mei', avatarUrl: 'https://a.test/mei.png' }
  configureGrid({ fields: { USER: { refs: { load: async () => [mei] } } } })
  // They were there first.
  dispatchPresence('t', { kind: 'join', userId: mei.id })
  let seen: unknown[] = []
  const end = subscribeViewers('t', () => {
    seen = resolveViewers('t', 'u_1')
  })
  await expect.poll(() => seen).toMatchObject([{ name: 'Mei', avatarUrl: mei.avatarUrl }])
  end()
})
