/*
 * Plays random stories in which pages hand unsent edits to a host on the same device. Each person
 * gets a device with one recovery owner and one lock, shared by all of that person's tabs, and
 * each tab gets its own recovery source. The stories can close a source, let the host upload one
 * write, or kill a tab, which frees its lock. They run once with kept ids and once with a server
 * that mints its own.
 */
import { createRecoveryOwner } from '../server/recoveryOwner.ts'
import { testStories } from '../testing/randomStoriesForTests.ts'
import type { CreateCompanion } from '../testing/storyForTests.ts'
import type { Tab } from '../testing/worldForTests.ts'
import { createRecoverySource, type GridRecoverySource } from './recoverySource.ts'

type Release = () => void

/** Named locks of one device. A page that dies lets go of its own. */
function createLocks() {
  // There is a single holder because the lock's name is ignored: all requests on a device compete
  // for the same lock, in the order they came.
  let holder: { tab: Tab; release: Release } | undefined
  const waiting: { tab: Tab; start: () => void }[] = []

  function next() {
    holder = undefined
    waiting.shift()?.start()
  }
  return {
    forTab: (tab: Tab) => ({
      request(_name: string, options: { signal: AbortSignal }, work: () => Promise<unknown>) {
        return new Promise<unknown>((resolve, reject) => {
          const start = () => {
            // `release` can run twice, once when the tab is killed and again when its work
            // settles. Only the first may pass the lock on, or a later holder would lose it.
            let isHeld = true
            const release = () => {
              if (isHeld) next()
              isHeld = false
            }
            holder = { tab, release }
            work().then(resolve, reject).finally(release)
          }
          // An abort takes a waiting request out of the queue. A request that already holds the
          // lock keeps it until its work settles, though its promise is rejected at once.
          options.signal.addEventListener('abort', () => {
            const place = waiting.findIndex(each => each.start === start)
            if (place >= 0) waiting.splice(place, 1)
            reject(new Error('aborted'))
          })
          if (holder) waiting.push({ tab, start })
          else start()
        })
      },
    }),
    kill(tab: Tab) {
      // Waiting requests of the dead tab go first, so that releasing its lock can't start one of
      // them. The loop runs backwards because `splice` shifts what follows.
      for (let at = waiting.length - 1; at >= 0; at--) if (waiting[at].tab === tab) waiting.splice(at, 1)
      if (holder?.tab === tab) holder.release()
    },
  }
}

/** Each person's device has a host that takes over what its pages couldn't send. */
const withRecoveryOwners: CreateCompanion = world => {
  const devices = new Map<string, ReturnType<typeof createDevice>>()
  const sources = new Map<Tab, GridRecoverySource>()

  function createDevice(person: string) {
    const actor = { userId: person, rightTo: () => 'edit' as const }
    const send = (url: string, body: object) => world.server.request({ url, body: { ...body } }, actor)
    const owner = createRecoveryOwner()
    /** Uploads the next write. False when there is none. */
    function work(): boolean {
      const task = owner.next()
      // With no task the whole call is skipped, so nothing is sent.
      task?.answered(send(task.url, task.body))
      return task !== undefined
    }
    return { owner, work, locks: createLocks() }
  }
  function deviceOf(person: string) {
    if (!devices.has(person)) devices.set(person, createDevice(person))
    return devices.get(person)!
  }

  return {
    optionsFor(tab) {
      const { owner, locks } = deviceOf(tab.person)
      const recoverySource = createRecoverySource({
        localTableId: 'table',
        binding: { scope: 'scope', memoId: 'memo', localId: 'local' },
        isBound: () => true,
        ask: (request, payload) =>
          world.askHost(tab, () => owner.hear(request, structuredClone(payload)), { state: 'unknown' }),
        locks: locks.forTab(tab) as never,
        isOnline: () => true,
        finishEdits: () => true,
      })
      sources.set(tab, recoverySource)
      return { recoverySource, onDispose: recoverySource.dispose }
    },
    doings: {
      handOver: tab => sources.get(tab)?.close(),
      hostWorks: tab => void deviceOf(tab.person).work(),
    },
    // `some` stops at the first device that had something to send, so one call uploads at most one
    // write.
    work: () => [...devices.values()].some(device => device.work()),
    onKill: tab => deviceOf(tab.person).locks.kill(tab),
  }
}

testStories(
  'a host takes unsent edits over and gives the table back, and nothing is lost or sent twice',
  [
    ['keeps our ids', {}],
    ['names everything itself', { mintsIds: true }],
  ],
  withRecoveryOwners,
  { handOver: 6, hostWorks: 6 },
)
