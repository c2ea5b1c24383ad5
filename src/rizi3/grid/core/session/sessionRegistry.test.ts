import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSessionRegistry, type RegisteredSession } from './sessionRegistry.ts'

interface Probe extends RegisteredSession {
  name: number
  isFree: boolean
  purge: ReturnType<typeof vi.fn<() => Promise<void>>>
  dispose: ReturnType<typeof vi.fn<() => void>>
}

let made: Probe[]

beforeEach(() => {
  vi.useFakeTimers()
  made = []
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function create(): Probe {
  const probe: Probe = {
    name: made.length + 1,
    isFree: true,
    mayBeReleased: async () => probe.isFree,
    purge: vi.fn(async () => {}),
    dispose: vi.fn(),
  }
  made.push(probe)
  return probe
}

const idle = () => vi.advanceTimersByTimeAsync(30_000)

test('a table has one session for all, until a while after the last has gone', async () => {
  const registry = createSessionRegistry<Probe>()
  const [first, second] = [registry.acquire('a', create), registry.acquire('a', create)]
  expect(second.session).toBe(first.session)
  first.release()
  first.release()
  await idle()
  expect(made[0].dispose).not.toHaveBeenCalled()

  second.release()
  await vi.advanceTimersByTimeAsync(29_000)
  const back = registry.acquire('a', create)
  await idle()
  expect(back.session).toBe(first.session)

  back.release()
  await idle()
  expect(made[0].dispose).toHaveBeenCalledOnce()
  expect(registry.acquire('a', create).session.name).toBe(2)
})

test('a session with unsent writes lives until they are sent', async () => {
  const registry = createSessionRegistry<Probe>()
  const { session, release } = registry.acquire('a', create)
  session.isFree = false
  release()
  await idle()
  await idle()
  expect(registry.peek('a')).toBe(session)
  session.isFree = true
  await idle()
  expect(registry.size()).toBe(0)
})

test('a table is opened once, and again after an opening that came to nothing', async () => {
  const registry = createSessionRegistry<Probe>()
  const { session } = registry.acquire('a', create)
  const results = [Promise.resolve(false), Promise.reject(new Error('no')), Promise.resolve(true)]
  results[1].catch(() => {})
  const open = vi.fn(() => results.shift()!)
  expect(await registry.ensureOpened('a', open, session)).toBe(false)
  await expect(registry.ensureOpened('a', open, session)).rejects.toThrow('no')
  const opening = registry.ensureOpened('a', open, session)
  expect(registry.ensureOpened('a', open, session)).toBe(opening)
  expect(await opening).toBe(true)
  expect(open).toHaveBeenCalledTimes(3)
  expect(await registry.ensureOpened('a', open, create())).toBe(false)
})

test('a revoked table is purged at once, and nobody opens it before that is done', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const registry = createSessionRegistry<Probe>()
  const old = registry.acquire('a', create)
  let finish = (_error?: Error) => {}
  old.session.purge.mockImplementation(
    () => new Promise((resolve, reject) => (finish = error => (error ? reject(error) : resolve()))),
  )
  expect(registry.revoke('a', create())).toBe(false)
  expect(registry.revoke('a', old.session)).toBe(true)
  expect(registry.revoke('a', old.session)).toBe(false)
  await vi.advanceTimersByTimeAsync(0)
  finish(new Error('disk'))
  await vi.advanceTimersByTimeAsync(0)
  expect(old.session.dispose).toHaveBeenCalledOnce()

  const next = registry.acquire('a', create)
  expect(next.session).not.toBe(old.session)
  expect(registry.waitForCleanup('a', next.session)).toBeDefined()
  await vi.advanceTimersByTimeAsync(0)
  expect(old.session.purge).toHaveBeenCalledTimes(2)
  finish()
  await vi.advanceTimersByTimeAsync(0)
  expect(registry.waitForCleanup('a', next.session)).toBeUndefined()
  old.release()
  expect(registry.peek('a')).toBe(next.session)
})
