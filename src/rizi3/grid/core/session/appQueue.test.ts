import { GRID_API, type GridOperation, isTerminalCode } from '../model/contract.ts'
import { testStories } from '../testing/randomStoriesForTests.ts'
import type { CreateCompanion } from '../testing/storyForTests.ts'
import type { Tab, World } from '../testing/worldForTests.ts'
import { fromHostQueue, type HostQueue, toHostQueueOps } from './hostQueue.ts'

type Status = 'pending' | 'handedOff' | 'uploaded' | 'failed'
interface Copy extends Pick<HostQueue, 'recovery'> {
  ops: readonly (HostQueue['ops'][number] & { status: Status })[]
}

/** The upload queue of the app on one device. It sends what it was given, and keeps old copies of the pages' queues. */
function createApp({ server }: World, person: string) {
  const actor = { userId: person, rightTo: () => 'edit' as const }
  const copies: Copy[] = []
  let queue: Copy = { ops: [], recovery: {} }

  function withStatus({ ops, recovery }: HostQueue, status: Status): Copy {
    return { ops: ops.map(op => ({ ...op, status })), recovery }
  }
  function change(next: Copy) {
    copies.push(queue)
    queue = next
  }

  return {
    /** Hears what waits in a page. */
    note: (queueOfPage: HostQueue) => copies.push(withStatus(queueOfPage, 'pending')),
    take(handedOff: HostQueue) {
      const { ops, recovery } = withStatus(handedOff, 'handedOff')
      change({ ops: [...queue.ops, ...ops], recovery: { ...queue.recovery, ...recovery } })
    },
    upload(): boolean {
      const next = queue.ops.find(op => op.status === 'handedOff')
      if (!next) return false
      const { request } = queue.recovery[next.opId]
      const url = GRID_API[request.kind as GridOperation]
      const { code } = server.request({ url, body: { ...request.body } }, actor)
      const status: Status = isTerminalCode(code) ? 'failed' : 'uploaded'
      change({ ...queue, ops: queue.ops.map(op => (op === next ? { ...op, status } : op)) })
      return true
    },
    /** Tells a page what became of its writes, and forgets them. */
    async report({ session }: Tab): Promise<void> {
      const done = queue.ops.filter(op => op.status !== 'handedOff')
      if (!done.length) return
      await session.settleExternal(
        done.map(({ opId, status }) => ({ opId, outcome: status === 'uploaded' ? 'success' : 'failed' })),
      )
      change({ ...queue, ops: queue.ops.filter(op => !done.includes(op)) })
    },
    isDone: () => !queue.ops.length,
    /** Its queue as it gives it to a new page, which may be an old copy together with the newest. */
    handBack: (by: number) => fromHostQueue([queue, ...(copies.length ? [copies[by % copies.length]] : [])]),
  }
}

const withApps: CreateCompanion = world => {
  const apps = new Map<string, ReturnType<typeof createApp>>()
  let turns = 0
  function appOf({ person }: Tab) {
    if (!apps.has(person)) apps.set(person, createApp(world, person))
    return apps.get(person)!
  }
  return {
    optionsFor: tab => ({
      onQueueChange: ({ ops }) => appOf(tab).note(toHostQueueOps(ops)),
      readExternalQueue: () => appOf(tab).handBack(++turns * 7),
    }),
    doings: {
      async appTakes(tab, by) {
        const { ops } = await tab.session.handOffQueue({ ordered: by % 2 === 0 })
        appOf(tab).take(toHostQueueOps(ops))
      },
      appUploads: tab => void appOf(tab).upload(),
      appReports: tab => appOf(tab).report(tab),
    },
    work() {
      const isBusy = [...apps.values()].some(app => app.upload())
      for (const tab of world.tabs) {
        if (isBusy || appOf(tab).isDone()) continue
        void appOf(tab).report(tab)
        return true
      }
      return isBusy
    },
  }
}

testStories(
  'the app uploads what it takes from pages, and an old copy of their queue brings nothing back',
  [['keeps our ids', {}]],
  withApps,
  { appTakes: 5, appUploads: 5, appReports: 3, kill: 2 },
)
