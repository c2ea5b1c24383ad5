import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { GridField } from '../model/field.ts'
import { fieldOptions } from '../model/fieldTypes.ts'
import type { FilterCondition, FilterGroup } from '../model/view.ts'
import type { ViewConfigChanges } from '../model/viewIntent.ts'
import { createWorld, type Tab, type World } from '../testing/worldForTests.ts'
import type { ViewEntry } from '../views/viewEntries.ts'

type Session = Tab['session']

/** Something that people name, write or set in a database: what it is at first, and what Ada and Ben make of it. */
interface Part {
  values: [first: unknown, adas: unknown, bens: unknown]
  write(session: Session, value: never): Promise<unknown>
  read(session: Session): unknown
  /** Undo leaves views alone. */
  isOfView?: boolean
}

const state = (session: Session) => session.store.getField('state')!

function option(id: string, part: 'name' | 'color', values: Part['values']): Part {
  return {
    values,
    read: session => fieldOptions(state(session)).find(({ optionId }) => optionId === id)?.[part],
    write(session, value) {
      const options = fieldOptions(state(session)).map(each =>
        each.optionId === id ? { ...each, [part]: value } : each,
      )
      return session.actions.updateField(state(session), { colConfig: { options } })
    },
  }
}

function cell(fieldId: string, values: Part['values']): Part {
  return {
    values,
    read: ({ store }) => store.snapshot().allRecords[0][fieldId],
    write: ({ actions, store }, value) =>
      actions.updateCell({ rowId: store.snapshot().allRecords[0].rowId, fieldId, value }),
  }
}

const targetOf = ({ store }: Session) => ({ viewId: store.snapshot().viewId! })

function ofView(
  values: Part['values'],
  read: (view: ViewEntry) => unknown,
  changesFor: (value: never) => ViewConfigChanges,
): Part {
  return {
    values,
    isOfView: true,
    read: async session => read(await session.drafts.get(targetOf(session), true)),
    write: (session, value) =>
      session.drafts.admit('test', {
        kind: 'saveConfig',
        target: targetOf(session),
        changes: changesFor(value),
      }),
  }
}

const width = (fieldId: string) =>
  ofView(
    [undefined, 100, 200],
    view => view.columns.find(column => column.fieldId === fieldId)?.width,
    width => ({ columns: [{ fieldId, width }] }),
  )

const PARTS: Record<string, Part> = {
  'name of a column': {
    values: ['State', 'Step', 'Phase'],
    read: session => state(session).name,
    write: (session, name) => session.actions.updateField(state(session), { name }),
  },
  'name of an option': option('done', 'name', ['Done', 'Finished', 'Over']),
  'name of another option': option('todo', 'name', ['To do', 'Later', 'Next']),
  'colour of a third option': option('open', 'color', ['gray', 'red', 'blue']),
  cell: cell('note', ['', 'ada', 'ben']),
  'choice in a cell': cell('state', ['todo', 'done', null]),
  'width of a column': width('state'),
  'width of another column': width('note'),
  'sorting of a view': ofView(
    [undefined, 'asc', 'desc'],
    view => view.config.sorts?.[0]?.direction,
    direction => ({ query: { sorts: [{ fieldId: 'note', direction }] } }),
  ),
  'filter of a view': ofView(
    [undefined, 'eq', 'neq'],
    view =>
      ((view.config.filter as FilterGroup | undefined)?.conditions[0] as FilterCondition | undefined)
        ?.operator,
    operator => ({
      query: { filter: { conjunction: 'and', conditions: [{ fieldId: 'note', operator, value: 'x' }] } },
    }),
  ),
}

let world: World
let ada: Session
let ben: Session

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  world = createWorld()
  ada = await open('ada')
  ben = await open('ben')
  const options = [
    { optionId: 'todo', name: 'To do', color: 'gray' },
    { optionId: 'done', name: 'Done', color: 'gray' },
    { optionId: 'open', name: 'Open', color: 'gray' },
  ]
  await ada.actions.addField({
    fieldId: 'state',
    name: 'State',
    uidt: 'SINGLE_SELECT',
    colConfig: { options },
  })
  await ada.actions.addField({ fieldId: 'note', name: 'Note', uidt: 'SINGLE_LINE_TEXT' })
  await ada.actions.addRow({ state: 'todo', note: '' })
  await world.calmDown()
})
afterEach(() => {
  for (const tab of [...world.tabs]) world.kill(tab)
  vi.useRealTimers()
})

async function open(person: string) {
  const tab = world.openTab(person)
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  tab.session.drafts.attach(() => true)
  return tab.session
}

const names = Object.keys(PARTS)

describe.each(names)('Ada changes the %s', adas => {
  test.each(names)('and Ben the %s', async bens => {
    const one = PARTS[adas]
    const other = PARTS[bens]
    /** What each of the two sees of both parts once everything has arrived. */
    async function found() {
      await world.calmDown()
      const seen = Promise.all([ada, ben].flatMap(each => [one.read(each), other.read(each)]))
      await world.calmDown()
      return seen
    }
    const [before, adasValue] = one.values
    const bensValue = other.values[2]
    void one.write(ada, adasValue as never)
    void other.write(ben, bensValue as never)
    const after = await found()
    if (one === other) {
      expect([adasValue, bensValue]).toContain(after[0])
      expect(new Set(after).size).toBe(1)
      if (!one.isOfView) await (after[0] === adasValue ? ben : ada).history.undo()
      expect(await found()).toEqual(after)
      return
    }
    expect(after).toEqual([adasValue, bensValue, adasValue, bensValue])
    if (one.isOfView) return
    await ada.history.undo()
    expect(await found()).toEqual([before, bensValue, before, bensValue])
  })
})

const ADAS = 'Crash, as Ada saw'

/** Each has the same cell open, then writes it seconds after the other. Undo takes back one's own part. */
test.each<
  [
    string,
    Partial<GridField>,
    { first: unknown; adas: unknown; bens: unknown; both: unknown; left?: unknown },
  ]
>([
  [
    'text',
    { uidt: 'SINGLE_LINE_TEXT' },
    { first: 'Crash', adas: ADAS, bens: 'Big crash', both: `Big c${ADAS.slice(1)}`, left: 'Big crash' },
  ],
  [
    'long text',
    { uidt: 'LONG_TEXT' },
    { first: null, adas: 'by Ada', bens: 'by Ben', both: 'by Ada by Ben', left: 'by Ben' },
  ],
  [
    'list',
    { uidt: 'MULTI_SELECT' },
    { first: ['a', 'b'], adas: ['a', 'b', 'c'], bens: ['b', 'd'], both: ['b', 'c', 'd'], left: ['b', 'd'] },
  ],
  [
    'people',
    { uidt: 'USER', colConfig: { multiple: true } },
    { first: null, adas: ['ada'], bens: ['ben'], both: ['ada', 'ben'], left: ['ben'] },
  ],
  ['person', { uidt: 'USER' }, { first: ['cleo'], adas: ['ada'], bens: ['ben'], both: ['ben'] }],
  ['choice', { uidt: 'SINGLE_SELECT' }, { first: 'a', adas: 'b', bens: 'c', both: 'c' }],
  ['number', { uidt: 'NUMBER' }, { first: 1, adas: 2, bens: 3, both: 3 }],
  ['date', { uidt: 'DATE' }, { first: null, adas: 86_400_000, bens: 0, both: 0 }],
])('a cell that Ada and Ben have open holds what both made of its %s', async (_name, field, values) => {
  const { first, adas, bens, both, left = both } = values
  const [{ rowId }] = ada.store.snapshot().allRecords
  await ada.actions.addField({ fieldId: 'held', name: 'Held', uidt: 'NUMBER', ...field })
  await ada.actions.unrecorded.updateCell({ rowId, fieldId: 'held', value: first })
  async function found() {
    await world.calmDown()
    const [one, other] = [ada, ben].map(({ store }) => store.snapshot().allRecords[0].held ?? null)
    expect(other).toEqual(one)
    return one
  }
  await found()
  await ada.actions.updateCells(rowId, { held: adas }, { held: first })
  await found()
  await ben.actions.updateCells(rowId, { held: bens }, { held: first })
  expect(await found()).toEqual(both)
  await ben.history.undo()
  expect(await found()).toEqual(adas)
  await ben.history.redo()
  await found()
  await ada.history.undo()
  expect(await found()).toEqual(left)
})
