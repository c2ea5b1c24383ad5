import 'fake-indexeddb/auto'
import { vi } from 'vitest'
import { migrateValue } from '../actions/migrateValue.ts'
import { createGridFlushApi, createGridSyncApi, type RequestFunction } from '../flush/gridApi.ts'
import type { ApiEnvelope } from '../model/answer.ts'
import { createSnapshotBaseline } from '../reconcile/snapshotBaseline.ts'
import type { GridErrorReport } from '../runtime.ts'
import { createGridServer } from '../server/gridServer.ts'
import type { ServerManners } from '../server/operation.ts'
import { tersely } from '../server/tersely.ts'
import { createGridSession } from '../session/gridSession.ts'
import type { AttachedSource } from '../session/runtimeHooks.ts'
import type { GridSessionOptions } from '../session/sessionOptions.ts'
import { createIdbPersistence, type GridPersistence } from '../storage/persistence.ts'

/** Something on its way between a tab and the server. */
interface Message {
  kind: 'request' | 'answer' | 'event' | 'host'
  tab: Tab
  content: unknown
  deliver(): void
  /** Whoever waits for it hears that the link failed. */
  lose?(): void
  /** The server doesn't take a request. */
  refuse?(code: number): void
}

export interface Tab {
  name: string
  person: string
  session: ReturnType<typeof createGridSession>
  reports: GridErrorReport[]
  isAlive: boolean
  isJoined: boolean
}

export type World = ReturnType<typeof createWorld>

let worlds = 0

/**
 * A server, people with their devices, and the lines between them. Nothing arrives by itself: whoever runs the world says
 * what does, and when, so that the same choices always give the same story.
 */
export function createWorld(manners: Partial<ServerManners> = {}) {
  const world = ++worlds
  const messages: Message[] = []
  const tabs: Tab[] = []
  const everybody: Tab[] = []
  let tabCount = 0
  let ids = 0
  const server = createGridServer({
    manners,
    newId: prefix => `${prefix}_s${String(++ids).padStart(4, '0')}`,
    onEvent(logged) {
      const event = manners.isTerse ? tersely(logged) : logged
      for (const tab of tabs) {
        if (tab.isAlive && tab.isJoined) send(tab, 'event', event, () => hear(tab, event))
      }
    },
  })

  function send(
    tab: Tab,
    kind: Message['kind'],
    content: unknown,
    deliver: () => void,
    ends: Pick<Message, 'lose' | 'refuse'> = {},
  ) {
    messages.push({ kind, tab, content, deliver, ...ends })
  }

  function hear(tab: Tab, op: unknown) {
    tab.session.inbox.push('socket', { kind: 'op', op: structuredClone(op) })
  }

  const requestOf =
    (tab: Tab): RequestFunction =>
    ({ url, data }) =>
      new Promise((resolve, reject) => {
        const lose = () => reject(new Error('link lost'))
        const body = JSON.parse(JSON.stringify(data))
        const actor = { userId: tab.person, rightTo: () => 'edit' as const }
        const answerWith = (answer: ApiEnvelope) =>
          send(tab, 'answer', answer, () => resolve(answer), { lose })
        const arrive = () => answerWith(server.request({ url, body }, actor))
        const refuse = (code: number) => answerWith({ code, msg: 'refused', data: null })
        send(tab, 'request', { url, body }, arrive, { lose, refuse })
      })

  /** Opens the table on a person's device; all tabs of a person share its storage. */
  function openTab(
    person: string,
    given: Partial<GridSessionOptions> | ((tab: Tab) => Partial<GridSessionOptions>) = {},
  ): Tab {
    const tab = {
      name: `${person}${++tabCount}`,
      person,
      reports: [],
      isAlive: true,
      isJoined: false,
    } as unknown as Tab
    const options = typeof given === 'function' ? given(tab) : given
    const persistence = mortal(createIdbPersistence({ cacheKey: `${person}-${world}` }), () => tab.isAlive)
    const request = requestOf(tab)
    const syncApi = createGridSyncApi(() => 'table', request)
    tab.session = createGridSession({
      tableId: 'table',
      clientId: tab.name,
      persistence,
      syncApi,
      baseline: createSnapshotBaseline(syncApi),
      flushApi: createGridFlushApi(() => 'table', request),
      consistencyScope: () => person,
      migrateValue,
      newOpId: () => `op_${tab.name}_${String(++ids).padStart(4, '0')}`,
      onError: report => tab.reports.push(report),
      onFieldRemoved: removed =>
        tab.reports.push({ kind: 'saveFailed', message: removed.name, detail: removed }),
      onDraftError: error => {
        if (process.env.GRID_TRACE) console.log('draft error', error)
      },
      onTrace: (event, fields) => {
        if (process.env.GRID_TRACE) console.log(tab.name, event, fields)
      },
      ...options,
    })
    const source = options.recoverySource as AttachedSource | undefined
    source?.attach(tab.session)
    tabs.push(tab)
    everybody.push(tab)
    return tab
  }

  return {
    server,
    messages,
    /** Asks the host of the tab's device. Question and answer can get lost; what isn't lost keeps its order. */
    askHost<Answer>(tab: Tab, answer: () => Answer, unknown: Answer): Promise<Answer> {
      return new Promise(resolve => {
        const lose = () => resolve(unknown)
        setTimeout(lose, 1100)
        const hearAnswer = () => {
          const reply = structuredClone(answer())
          send(tab, 'host', reply, () => resolve(reply), { lose })
        }
        send(tab, 'host', 'question', hearAnswer, { lose })
      })
    },
    tabs,
    /** Those that are gone, too. */
    everybody,
    openTab,
    /** Joins the table's socket. From now on the tab hears of every change. */
    join(tab: Tab) {
      tab.isJoined = true
      void tab.session.reconcile()
    },
    /** Cuts the socket; what was on its way on it is gone. */
    drop(tab: Tab) {
      tab.isJoined = false
      for (let at = messages.length - 1; at >= 0; at--) {
        if (messages[at].kind === 'event' && messages[at].tab === tab) messages.splice(at, 1)
      }
    },
    /** The browser is gone in the middle of whatever it did. */
    kill(tab: Tab) {
      tab.isAlive = false
      tab.session.dispose()
      for (let at = messages.length - 1; at >= 0; at--) {
        if (messages[at].tab === tab && messages[at].kind !== 'request') messages.splice(at, 1)
      }
      tabs.splice(tabs.indexOf(tab), 1)
    },
    /** What can happen next on the lines: answers and requests in any order, a tab's events in theirs. */
    deliverable: () =>
      messages.filter(
        ({ kind, tab }, at) =>
          (kind !== 'event' && kind !== 'host') ||
          messages.findIndex(each => each.kind === kind && each.tab === tab) === at,
      ),
    take(message: Message) {
      messages.splice(messages.indexOf(message), 1)
      const { kind, tab, content } = message
      if (process.env.GRID_TRACE) console.log(kind, tab.name, JSON.stringify(content)?.slice(0, 400))
      return message
    },
    /** Lets everybody do what they can without the lines and without time passing. */
    settle,
    /** Lets everything arrive, and time pass, until nobody has anything to say. `work` lets hosts do what they can. */
    async calmDown(work = () => false) {
      for (let quiet = 0, rounds = 0; quiet < 3; rounds++) {
        if (rounds > 2000) throw new Error('The world never comes to rest')
        await settle()
        if (messages.length || work()) {
          quiet = 0
          for (const message of this.deliverable()) this.take(message).deliver()
        } else {
          quiet++
          vi.advanceTimersByTime(100_000)
        }
      }
    },
  }
}

const AT_ONCE: PropertyKey[] = ['takeChanges', 'areShared', 'onOtherTabs']

/** A storage whose owner can die: from then on nothing is stored and nothing answers. */
function mortal(persistence: GridPersistence, isAlive: () => boolean): GridPersistence {
  const never = new Promise<never>(() => {})
  const guard = (target: object): object =>
    new Proxy(target, {
      get(owner, key) {
        const member = Reflect.get(owner, key)
        if (typeof member === 'object' && member !== null) return guard(member)
        if (typeof member !== 'function' || AT_ONCE.includes(key)) return member
        return async (...parameters: unknown[]) => {
          if (!isAlive()) return never
          const result = await member(...parameters)
          return isAlive() ? result : never
        }
      },
    })
  return guard(persistence) as GridPersistence
}

/** Tells the other tabs of a person at the next turn, so that a story always goes the same way. */
class TabChannel {
  static readonly open = new Set<TabChannel>()
  onmessage?: (event: { data: unknown }) => void
  readonly name: string

  constructor(name: string) {
    this.name = name
    TabChannel.open.add(this)
  }
  postMessage(data: unknown) {
    setImmediate(() => {
      for (const each of TabChannel.open)
        if (each !== this && each.name === this.name) each.onmessage?.({ data })
    })
  }
  close() {
    TabChannel.open.delete(this)
  }
}
Object.assign(globalThis, { BroadcastChannel: TabChannel })

let openTransactions = 0
const startTransaction = IDBDatabase.prototype.transaction
IDBDatabase.prototype.transaction = function (
  this: IDBDatabase,
  ...parameters: Parameters<typeof startTransaction>
) {
  const transaction = startTransaction.apply(this, parameters)
  openTransactions++
  const end = () => openTransactions--
  transaction.addEventListener('complete', end, { once: true })
  transaction.addEventListener('abort', end, { once: true })
  return transaction
} as typeof startTransaction

async function settle(): Promise<void> {
  for (let quiet = 0; quiet < 4; ) {
    await new Promise(setImmediate)
    quiet = openTransactions ? 0 : quiet + 1
  }
}
