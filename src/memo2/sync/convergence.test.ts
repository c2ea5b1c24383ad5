import Delta, { type Op } from 'quill-delta'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pad, type PadMessage } from '../../../devhost/services/oldMemos/pad.ts'
import { changesetToDelta, textToDelta } from '../conversion/changesetToDelta.ts'
import { deltaToChangeset } from '../conversion/deltaToChangeset.ts'
import { randomFrom, seeds } from '../testing/random.ts'
import { cachedPadVo } from './cacheReport.ts'
import { MemoSync } from './memoSync.ts'
import { loadPadContent, restoreMemoFromCache } from './openPad.ts'
import { currentText, hasUnsaved, newPad, type PadState } from './padState.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** What happened to a marker: somebody typed it, or deleted it. */
type Deed = { marker: string; deleted: boolean }

/** A network that loses, delays and reorders, until it is mended. */
class Network {
  isBroken = true
  constructor(readonly random: (below: number) => number) {}

  carry(deliver: () => void) {
    if (this.isBroken && this.random(5) === 0) return
    setTimeout(deliver, this.isBroken ? this.random(900) : 1)
  }
}

class Server {
  readonly pad = new Pad({ padId: 'pad', pool: { numToAttrib: {}, nextNum: 0 }, revisions: [] })
  readonly pages: Page[] = []
}

/** A page with a plain document for an editor, and the app that holds its last report. */
class Page {
  document = new Delta()
  /** Missing while the app loads the page anew. */
  sync?: MemoSync
  report?: object
  deeds: Deed[] = []
  private unreported: Deed[] = []
  private lastArrival = 0

  constructor(
    private readonly server: Server,
    private readonly network: Network,
    private readonly first: () => PadState,
  ) {
    server.pages.push(this)
    this.open(first())
  }

  open(state: PadState) {
    const { server, network } = this
    const sync = new MemoSync({
      save: ({ userChange }) => {
        if (sync !== this.sync) return
        const text = JSON.stringify(userChange)
        const commit = () => {
          const before = server.pad.head
          for (const message of server.pad.commit(JSON.parse(text))) this.hear(message)
          for (const page of server.pages) {
            if (page !== this) for (const message of server.pad.since(before)) page.hear(message)
          }
        }
        this.tellApp(() => network.carry(commit))
      },
      cacheMemoState: () => {
        if (sync !== this.sync) return
        const text = JSON.stringify(cachedPadVo(sync))
        this.tellApp(() => {
          this.report = JSON.parse(text)
        })
        this.deeds.push(...this.unreported.splice(0))
      },
      show: (changeset, pool) => {
        this.document = this.document.compose(changesetToDelta(changeset, pool))
      },
      mayWrite: () => true,
    })
    this.sync = sync
    sync.open(state)
    this.document = textToDelta(currentText(state), state.globalApool)
    sync.sendLeftovers()
  }

  /** What the page says reaches the app late, but in its order. */
  private tellApp(hear: () => void) {
    this.lastArrival = Math.max(this.lastArrival, Date.now() + this.network.random(100))
    setTimeout(hear, this.lastArrival - Date.now())
  }

  hear(message: PadMessage) {
    this.network.carry(() => this.sync?.receive(JSON.parse(JSON.stringify(message))))
  }

  private edit(sync: MemoSync, delta: Delta) {
    const length = this.document.length()
    const { changeset } = deltaToChangeset(
      length,
      length + delta.changeLength(),
      delta,
      this.document,
      sync.state.globalApool,
    )
    this.document = this.document.compose(delta)
    sync.record(changeset)
  }

  /** Types a marker, deletes or formats something at a random place. */
  actAtRandom(marker: string) {
    const { sync } = this
    if (!sync) return
    const { random } = this.network
    const at = random(this.document.length())
    const length = Math.min(random(6), this.document.length() - 1 - at)
    switch (random(6)) {
      case 0:
        for (const { insert } of this.document.slice(at, at + length).ops) {
          for (const deleted of markersIn(insert)) this.unreported.push({ marker: deleted, deleted: true })
        }
        return this.edit(sync, new Delta().retain(at).delete(length))
      case 1: {
        const value = [null, '#ff0000', '#00ff00'][random(3)]
        return this.edit(sync, new Delta().retain(at).retain(length, { color: value }))
      }
      case 2:
        return this.edit(sync, new Delta().retain(at).insert('\n', { header: random(2) + 1 }))
      default:
        this.unreported.push({ marker, deleted: false })
        return this.edit(sync, new Delta().retain(at).insert(marker, random(2) ? { bold: true } : {}))
    }
  }

  /** The page ends and opens again from its last report, once that has arrived. What came after it is gone. */
  reload() {
    if (!this.sync) return
    this.sync = undefined
    this.unreported = []
    this.tellApp(() => this.open(this.report ? restoreMemoFromCache(this.report, '') : this.first()))
  }

  reconnect() {
    if (!this.sync) return
    for (const message of this.server.pad.since(this.sync.state.baseRev)) this.hear(message)
    this.sync.resume()
  }
}

const markersIn = (insert: Op['insert']) => (typeof insert === 'string' ? insert.replaceAll('\n', '') : '')

/** Every character with its formats, whatever pieces the document consists of. */
const seen = (document: Delta) =>
  document.ops.flatMap(({ insert, attributes }) =>
    String(insert)
      .split('')
      .map(character => `${character} ${JSON.stringify(Object.entries(attributes ?? {}).sort())}`),
  )

test.each([
  ['two pages of a memo', 2, (server: Server) => loadPadContent(server.pad.open(), '')],
  ['the page of a new memo', 1, newPad],
])(
  '%s and the server end with one text, every marker in it once, whatever gets lost',
  async (_name, count, first) => {
    for (const seed of seeds(100)) {
      const random = randomFrom(seed)
      const network = new Network(random)
      const server = new Server()
      const pages = Array.from({ length: count }, () => new Page(server, network, () => first(server)))
      for (let step = 0; step < 60; step++) {
        const page = pages[random(count)]
        const event = random(30)
        if (event === 0) page.reload()
        else if (event === 1) page.reconnect()
        else if (event === 2) page.sync?.flush()
        else page.actAtRandom(String.fromCodePoint(0x4e00 + step))
        await vi.advanceTimersByTimeAsync(random(400))
      }

      network.isBroken = false
      for (let round = 0; round < 6; round++) {
        for (const page of pages) page.reconnect()
        await vi.advanceTimersByTimeAsync(4000)
      }

      const { atext, apool } = server.pad.open()
      const expected = seen(textToDelta(atext, loadPadContent({ apool }, '').globalApool))
      for (const { document, sync } of pages) {
        expect(seen(document), `seed ${seed}`).toEqual(expected)
        expect(hasUnsaved(sync!.state)).toBe(false)
      }
      const deeds = pages.flatMap(page => page.deeds)
      const deleted = new Set(deeds.filter(deed => deed.deleted).map(deed => deed.marker))
      const typed = deeds.filter(deed => !deed.deleted && !deleted.has(deed.marker)).map(deed => deed.marker)
      expect([...atext.text.replaceAll('\n', '')].sort(), `seed ${seed}`).toEqual(typed.sort())
    }
  },
)
