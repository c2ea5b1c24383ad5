import { expect, vi } from 'vitest'
import { isConfirmed } from '../journal/blocked.ts'
import { CODE } from '../model/contract.ts'
import type { GridField } from '../model/field.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { GridRecord } from '../model/row.ts'
import { compareRows } from '../model/sortKeys.ts'
import type { ServerManners } from '../server/operation.ts'
import { liveRows } from '../server/serverState.ts'
import { type GridSessionOptions, isUnsent } from '../session/sessionOptions.ts'
import { createWorld, type Tab, type World } from './worldForTests.ts'

/** Tells what happens while a story is played. */
const { GRID_STORY } = process.env

/** A value that somebody has seen saved on their device. */
interface Saved {
  value: string
  person: string
  rowId: string
  fieldId: string
  tab?: string
  /** How many values had been written when this one was stored. */
  storedAt?: number
}

/** What stands beside the pages in a story, such as a host that takes their writes over. */
export interface Companion {
  /** What a new page of a person gets of it. */
  optionsFor?(tab: Tab): Partial<GridSessionOptions>
  doings: Record<string, (tab: Tab, by: number) => unknown>
  /** Does a piece of what is left to do. False when nothing is. */
  work?(): boolean
  onKill?(tab: Tab): void
}

export type CreateCompanion = (world: World) => Companion

interface Story {
  world: World
  companion: Companion
  saved: Saved[]
  /** The same for everything that somebody tried to write. */
  tried: Saved[]
  /** Rows and columns that each person deleted: what was typed there before may never be sent. */
  deleted: Set<string>
  /** Every write of rows that a tab gave its journal. Taking back and doing again writes the same values once more. */
  written: { tab: Tab; request: GridRequest }[]
  count: number
  doings: Promise<unknown>[]
}

const pick = <Item>(items: readonly Item[], by: number): Item | undefined => items[by % (items.length || 1)]

type Doing = (story: Story, by: number) => unknown

function anyTab({ world }: Story, by: number): Tab {
  return pick(world.tabs, by)!
}

/** Writes a cell; gives it once it is stored, or within a batch once it is shown. */
async function writeCell(
  story: Story,
  by: number,
  tab = anyTab(story, by),
  actions = tab.session.actions,
): Promise<Saved | undefined> {
  const { fields, allRecords } = tab.session.store.snapshot()
  const texts = fields.filter(field => field.uidt === 'SINGLE_LINE_TEXT')
  const [row, field] = [pick(allRecords, by >> 3), pick(texts, by >> 7)]
  if (!row || !field) return
  const value = `v${++story.count}`
  const cell = { rowId: row.rowId, fieldId: field.fieldId }
  const written = { value, person: tab.person, tab: tab.name, ...cell }
  story.tried.push(written)
  await actions.updateCell({ ...cell, value })
  return written
}

async function edit(story: Story, by: number) {
  const saved = await writeCell(story, by)
  if (saved) noteSaved(story, saved)
}

function noteSaved(story: Story, saved: Saved) {
  saved.storedAt = story.count
  story.saved.push(saved)
}

async function paste(story: Story, by: number) {
  const tab = anyTab(story, by)
  const saved = await tab.session.actions.batch('paste', async actions => {
    const cells: (Saved | undefined)[] = []
    for (let at = 0; at < 4; at++) cells.push(await writeCell(story, by + at * 8, tab, actions))
    return cells
  })
  for (const each of saved) if (each) noteSaved(story, each)
}

async function add(story: Story, by: number) {
  const tab = anyTab(story, by)
  const field = tab.session.store.snapshot().fields.find(each => each.isPrimary)
  if (!field) return
  const saved = await tab.session.actions.batch('add', async actions => {
    const rows: Saved[] = []
    for (let count = by % 3; count >= 0; count--) {
      const value = `v${++story.count}`
      const { rowId } = await actions.addRow({ [field.fieldId]: value })
      rows.push({ value, person: tab.person, rowId, fieldId: field.fieldId })
    }
    return rows
  })
  story.saved.push(...saved)
}

/** Takes something back, or does it again. What it changes counts as edited or deleted by the person. */
async function travel(story: Story, by: number, way: 'undo' | 'redo') {
  const { session, person } = anyTab(story, by)
  const before = session.store.snapshot()
  const began = story.tried.length
  // What fails halfway has changed something, too.
  await session.history[way]().catch(() => {})
  const after = session.store.snapshot()
  const left = new Map(after.allRecords.map(record => [record.rowId, record]))
  // Somebody may have typed before it began, and it may have taken just that back.
  for (const { rowId, fieldId, value, person: by } of story.tried.slice(began)) {
    if (by === person && left.get(rowId)?.[fieldId] !== value)
      story.tried.push({ value: `v${++story.count}`, person, rowId, fieldId })
  }
  for (const { fieldId } of before.fields) {
    if (!session.store.getField(fieldId)) story.deleted.add(`${person} ${fieldId}`)
  }
  for (const record of before.allRecords) {
    const { rowId } = record
    const now = left.get(rowId)
    if (!now) story.deleted.add(`${person} ${rowId}`)
    else {
      for (const fieldId of Object.keys({ ...record, ...now })) {
        if (now[fieldId] !== record[fieldId])
          story.tried.push({ value: `v${++story.count}`, person, rowId, fieldId })
      }
    }
  }
}

/** What can happen, and how often in comparison. */
export const doings: Record<string, [weight: number, Doing]> = {
  edit: [12, edit],
  add: [4, add],
  paste: [1, paste],
  deleteRow: [
    2,
    (story, by) => {
      const tab = anyTab(story, by)
      const row = pick(tab.session.store.snapshot().allRecords, by >> 3)
      if (!row) return
      story.deleted.add(`${tab.person} ${row.rowId}`)
      return tab.session.actions.deleteRow(row.rowId)
    },
  ],
  moveRow: [
    2,
    (story, by) => {
      const tab = anyTab(story, by)
      const row = pick(tab.session.store.snapshot().allRecords, by >> 3)
      return row && tab.session.actions.moveRow({ rowId: row.rowId, toIndex: by % 7 })
    },
  ],
  addField: [
    1,
    (story, by) =>
      anyTab(story, by).session.actions.addField({ name: `f${++story.count}`, uidt: 'SINGLE_LINE_TEXT' }),
  ],
  deleteField: [
    1,
    (story, by) => {
      const tab = anyTab(story, by)
      const { fields } = tab.session.store.snapshot()
      const field = pick(fields.slice(1), by >> 3)
      if (!field) return
      story.deleted.add(`${tab.person} ${field.fieldId}`)
      return tab.session.actions.deleteField(field, fields.indexOf(field))
    },
  ],
  convert: [
    1,
    (story, by) => {
      const tab = anyTab(story, by)
      const field = pick(tab.session.store.snapshot().fields.slice(1), by >> 3)
      const uidt = field?.uidt === 'NUMBER' ? 'SINGLE_LINE_TEXT' : 'NUMBER'
      return field && tab.session.actions.convertFieldType(field, uidt)
    },
  ],
  renameField: [
    1,
    (story, by) => {
      const tab = anyTab(story, by)
      const field = pick(tab.session.store.snapshot().fields, by >> 3)
      return field && tab.session.actions.updateField(field, { name: `f${++story.count}` })
    },
  ],
  undo: [2, (story, by) => travel(story, by, 'undo')],
  redo: [1, (story, by) => travel(story, by, 'redo')],
  deliver: [30, ({ world }, by) => deliver(world, by)],
  lose: [
    3,
    ({ world }, by) => {
      const message = pick(
        world.deliverable().filter(each => each.lose),
        by,
      )
      if (message) world.take(message).lose!()
    },
  ],
  refuse: [
    1,
    ({ world }, by) => {
      const message = pick(
        world.deliverable().filter(each => each.refuse),
        by >> 1,
      )
      if (message) world.take(message).refuse!(by % 2 ? CODE.forbidden : CODE.failed)
    },
  ],
  drop: [1, (story, by) => story.world.drop(anyTab(story, by))],
  join: [
    2,
    (story, by) => {
      const tab = anyTab(story, by)
      if (!tab.isJoined) story.world.join(tab)
    },
  ],
  kill: [
    1,
    (story, by) => {
      const tab = anyTab(story, by)
      story.companion.onKill?.(tab)
      story.world.kill(tab)
      return start(story, tab.person)
    },
  ],
  otherTab: [
    1,
    (story, by) => (story.world.tabs.length < 4 ? start(story, anyTab(story, by).person) : undefined),
  ],
  wait: [2, (_story, by) => void vi.advanceTimersByTime([1_000, 5_000, 100_000][by % 3])],
  fullDevice: [1, () => failCommit('QuotaExceededError')],
  brokenDisk: [1, () => failCommit('UnknownError')],
}

function failCommit(name: string) {
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
    throw new DOMException('The write failed', name)
  })
}

function deliver(world: World, by: number) {
  const message = pick(world.deliverable(), by)
  if (message) world.take(message).deliver()
}

async function start({ world, written, companion }: Story, person: string): Promise<Tab> {
  const tab = world.openTab(person, companion.optionsFor)
  const { journal } = tab.session
  const { append } = journal
  journal.append = write => {
    if (write.request.kind.startsWith('row/')) written.push({ tab, request: write.request })
    return append(write)
  }
  // A page that can't open its table tries again.
  const open = (): Promise<unknown> => tab.session.openFromCache().catch(open)
  await open()
  world.join(tab)
  return tab
}

/** The rows as people see them: in their order, with the cells that have a column. */
function shown(records: readonly GridRecord[], fieldIds: readonly string[]) {
  return records.map(record => {
    const cells = fieldIds.map(id => [id, record[id] ?? null])
    return { rowId: record.rowId, rev: record.rev, ...Object.fromEntries(cells) }
  })
}

function serverTable({ server }: World) {
  const table = server.state.tables.get('table')!
  const fieldIds = table.fields.map(field => field.fieldId)
  const records = liveRows(table)
    .sort(compareRows)
    .map(({ data, ...row }) => ({ ...data, ...row }))
  return { fields: table.fields, rows: shown(records, fieldIds), fieldIds }
}

function columns(fields: readonly GridField[]) {
  return Object.fromEntries(fields.map(({ fieldId, name, uidt }) => [fieldId, `${name}: ${uidt}`]))
}

async function checkEverybody(story: Story) {
  const { world } = story
  const truth = serverTable(world)
  const reports = world.everybody.flatMap(tab => tab.reports)
  for (const tab of [...world.tabs]) {
    const { store, journal } = tab.session
    const { fields, allRecords } = store.snapshot()
    const ops = await journal.listAll()
    const isOpen = (entry: JournalEntry) => isUnsent(entry) || isConfirmed(entry)
    expect(ops.filter(isOpen), `${tab.name} has nothing left to send`).toEqual([])
    expect(columns(fields), `columns of ${tab.name}`).toEqual(columns(truth.fields))
    expect(shown(allRecords, truth.fieldIds), `rows of ${tab.name}`).toEqual(truth.rows)
    expect(store.pendingCount(), `edits that ${tab.name} still shows as unsent`).toBe(0)
  }
  if (GRID_STORY) console.log(JSON.stringify(story.saved))
  const { feed } = world.server.state.tables.get('table')!
  const log = JSON.stringify(feed)
  checkLog(story, log)
  // What is typed into a column that somebody deletes goes with it, even when the column comes back.
  const removed = new Set(feed.flatMap(op => (op.type === 'FIELD_DELETE' ? op.changes?.fieldId : [])))
  const told = JSON.stringify(reports)
  const names = await serverNames(world)
  const named = (each: Saved) => ({ ...each, rowId: names(each.rowId), fieldId: names(each.fieldId) })
  const tried = story.tried.map(named)
  const deleted = new Set([...story.deleted].map(each => each.split(' ').map(names).join(' ')))
  for (const edit of story.saved.map(named)) {
    if (isReplaced(edit, tried, deleted)) continue
    if (removed.has(edit.fieldId)) continue
    if (log.includes(JSON.stringify(edit.value))) continue
    expect(told, `${edit.value} of ${edit.person} is neither at the server nor reported`).toContain(
      JSON.stringify(edit.value),
    )
  }
}

/** No value is in the log more often than it was written, and none behind one that the same tab wrote over it. */
function checkLog({ written, count }: Story, log: string) {
  const requests = JSON.stringify(written.map(each => each.request))
  const timesIn = (text: string, value: unknown) => text.split(JSON.stringify(value)).length - 1
  for (let number = 1; number <= count; number++) {
    const value = `v${number}`
    expect(timesIn(log, value), `times that ${value} is logged`).toBeLessThanOrEqual(timesIn(requests, value))
  }
  const latest = new Map<string, number>()
  for (const { tab, request } of written) {
    if (request.kind !== 'row/update-cells') continue
    for (const { rowId, values } of request.body.changes) {
      for (const [fieldId, value] of Object.entries(values)) {
        const place = log.indexOf(JSON.stringify(value))
        if (typeof value !== 'string' || place < 0 || timesIn(requests, value) > 1) continue
        const cell = `${tab.name} ${rowId} ${fieldId}`
        expect(place, `place of ${value} in the log`).toBeGreaterThan(latest.get(cell) ?? -1)
        latest.set(cell, place)
      }
    }
  }
}

/** The ids that the server gave to what was made here. */
async function serverNames({ tabs }: World): Promise<(id: string) => string> {
  const lists = await Promise.all(
    tabs.map(({ session }) => session.persistence.commandLog.list('table', 'renamed-')),
  )
  const names = new Map(
    lists.flat().map(({ key, value }) => [key.split(':')[1], (value as { to: string }).to]),
  )
  const nameOf = (id: string): string => (names.has(id) ? nameOf(names.get(id)!) : id)
  return nameOf
}

/** Later edits of the same cell, or the deletion of its row or column, may have come before anything was sent. */
function isReplaced(
  { person, tab, rowId, fieldId, value }: Saved,
  tried: readonly Saved[],
  deleted: ReadonlySet<string>,
): boolean {
  const number = Number(value.slice(1))
  const isSameCell = (each: Saved) =>
    each.person === person && each.rowId === rowId && each.fieldId === fieldId
  return (
    deleted.has(`${person} ${rowId}`) ||
    deleted.has(`${person} ${fieldId}`) ||
    // Two tabs of a person that write at the same time store their edits in an order of their own.
    tried.some(
      each => isSameCell(each) && each.tab && each.tab !== tab && (each.storedAt ?? number) >= number,
    ) ||
    tried.some(each => isSameCell(each) && Number(each.value.slice(1)) > number)
  )
}

/** One thing that happens. `by` chooses who does it and to what. */
export interface Step {
  what: string
  by: number
  settles: boolean
}

function makeChanceRepeatable() {
  let seed = 1
  vi.setSystemTime(1_800_000_000_000)
  vi.spyOn(crypto, 'getRandomValues').mockImplementation(bytes => {
    for (let at = 0; at < (bytes as Uint8Array).length; at++) {
      seed = (seed * 48271) % 2147483647
      ;(bytes as Uint8Array)[at] = seed
    }
    return bytes
  })
}

/** Plays a story to its end, mends everything, and looks whether everybody has the same. */
export async function play(
  script: readonly Step[],
  manners: Partial<ServerManners>,
  createCompanion: CreateCompanion = () => ({ doings: {} }),
) {
  makeChanceRepeatable()
  const world = createWorld(manners)
  const story: Story = {
    world,
    companion: createCompanion(world),
    saved: [],
    tried: [],
    deleted: new Set(),
    written: [],
    count: 0,
    doings: [],
  }
  try {
    await playIn(story, script)
    await checkEverybody(story)
  } finally {
    // Nobody may act in the next story.
    for (const tab of [...world.tabs]) world.kill(tab)
  }
}

function act(story: Story, { what, by }: Step) {
  const own = story.companion.doings[what]
  return own ? own(anyTab(story, by), by >> 3) : doings[what][1](story, by)
}

async function playIn(story: Story, script: readonly Step[]) {
  const { world } = story
  const opened = Promise.all([start(story, 'ada'), start(story, 'ben')])
  // The databases open without any time passing.
  for (let turns = 0; turns < 10; turns++) await world.settle()
  await world.calmDown(story.companion.work)
  await opened
  for (const step of script) {
    if (process.env.GRID_STORY) console.log('---', JSON.stringify(step))
    const done = Promise.resolve()
      .then(() => act(story, step))
      .catch(error => process.env.GRID_STORY && console.log(error))
    story.doings.push(done)
    if (step.settles) await world.settle()
  }
  await world.settle()
  vi.mocked(IDBTransaction.prototype.commit).mockRestore?.()
  for (const tab of world.tabs) if (!tab.isJoined) world.join(tab)
  await world.calmDown(story.companion.work)
}
