import type { Editor } from '@tiptap/core'
import { expect, test, vi } from 'vitest'
import { removeAwarenessStates } from 'y-protocols/awareness'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { reportPresence } from './presentPeople.ts'

test('the host hears that somebody left, but not that a connection was renewed', () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockReturnValue()
  const emit = vi.spyOn(hostBus, 'emit')
  const { yDoc } = useEditorStore.getState()
  const presence = awarenessOf(yDoc)
  const mei = 7
  const come = () => {
    presence.states.set(mei, { user: { userId: 'mei', openTime: 1 } })
    presence.emit('update', [{ added: [mei], updated: [], removed: [] }, 'network'])
  }
  const leave = () => removeAwarenessStates(presence, [mei], 'network')
  const reported = () =>
    emit.mock.calls.map(([, payload]) => (payload as { users: { userId: string }[] }).users.length)

  const end = reportPresence({ isDestroyed: false } as Editor, yDoc)
  come()
  leave()
  vi.advanceTimersByTime(900)
  come()
  vi.advanceTimersByTime(5000)
  expect(reported()).toEqual([0, 1])
  leave()
  vi.advanceTimersByTime(5000)
  expect(reported()).toEqual([0, 1, 0])
  end()
  yDoc.destroy()
  vi.useRealTimers()
})
