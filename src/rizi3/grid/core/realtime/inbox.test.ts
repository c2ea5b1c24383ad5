import { expect, test } from 'vitest'
import { createInbox, type InboxEvent } from './inbox.ts'

function openInbox(maxBuffer?: number) {
  const heard: string[] = []
  const inbox = createInbox({
    onEvent: (event, { replayed }) => void heard.push(replayed ? `${event.kind} (late)` : event.kind),
    maxBuffer,
  })
  return { inbox, heard }
}

test('events wait behind the gate in their order; the oldest go when there are too many', () => {
  const { inbox, heard } = openInbox(2)
  inbox.push('socket', { kind: 'a' })
  inbox.gate('buffer')
  for (const kind of ['b', 'c', 'd']) inbox.push('socket', { kind })
  inbox.push('socket', { kind: 'urgent' }, { bypassGate: true })
  expect(inbox.stats()).toEqual({ buffered: 2, sources: [], dropped: 1 })
  inbox.gate('apply')
  expect(heard).toEqual(['a', 'urgent', 'c (late)', 'd (late)'])
})

test('a source that was replaced can’t end its successor', () => {
  const { inbox, heard } = openInbox()
  const emit: ((event: InboxEvent) => void)[] = []
  const ended: number[] = []
  const add = (place: number) =>
    inbox.addSource('socket', send => {
      emit.push(send)
      return () => void ended.push(place)
    })
  const removeFirst = add(1)
  add(2)
  removeFirst()
  expect(ended).toEqual([1])
  emit[1]({ kind: 'a' })
  inbox.use((event, _delivery, next) => event.kind !== 'secret' && next(event))
  emit[1]({ kind: 'secret' })
  expect(heard).toEqual(['a'])
  inbox.dispose()
  expect(ended).toEqual([1, 2])
})
