import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GridField, GridOption } from '../model/field.ts'
import { fieldOptions } from '../model/fieldTypes.ts'
import type { GridRecord } from '../model/row.ts'
import { createWorld, type Tab, type World } from '../testing/worldForTests.ts'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

async function open(world: World, person: string): Promise<Tab> {
  const tab = world.openTab(person)
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  return tab
}

/** Lets the server answer without any time passing: everybody, or one of them. */
async function answerAll(world: World, only?: Tab) {
  for (let quiet = 0; quiet < 3; quiet++) {
    await world.settle()
    for (const message of world.deliverable().filter(({ tab }) => !only || tab === only)) {
      world.take(message).deliver()
      quiet = 0
    }
  }
}

test.each<[string, (world: World, tab: Tab) => Promise<unknown>]>([
  ['after a while', world => world.calmDown()],
  [
    'as soon as the server answers',
    (world, tab) => {
      world.join(tab)
      return answerAll(world)
    },
  ],
])('a view changed while the server is out of reach gets there %s', async (_when, recover) => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const { session } = ada
  session.drafts.attach(() => true)
  const target = { viewId: session.store.snapshot().viewId! }
  const opened = session.drafts.get(target, true)
  await world.calmDown()
  await opened
  const columns = [{ fieldId: session.store.snapshot().fields[0].fieldId, width: 90 }]
  await session.drafts.admit('op', { kind: 'saveConfig', target, changes: { columns } })
  for (let losses = 0; losses < 3; losses++) {
    await world.settle()
    for (const message of world.deliverable()) world.take(message).lose?.()
    vi.advanceTimersByTime(5000)
  }
  await recover(world, ada)
  expect(world.server.state.tables.get('table')!.views[0].columns).toMatchObject(columns)
})

const rowsOf = ({ session }: Tab) => {
  const { fields, allRecords } = session.store.snapshot()
  const cellsOf = (record: GridRecord) =>
    fields.flatMap(({ fieldId }) => (fieldId in record ? [[fieldId, record[fieldId]]] : []))
  return allRecords.map(record => ({ rev: record.rev, ...Object.fromEntries(cellsOf(record)) }))
}
const fieldOf = ({ session }: Tab) => session.store.snapshot().fields[0].fieldId

test('two people see what each of them does', async () => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const ben = await open(world, 'ben')
  const name = fieldOf(ada)
  const added = ada.session.actions.addRow({ [name]: 'A' })
  await world.calmDown()
  const { rowId, settled } = await added
  expect(await settled).toBe(rowId)
  expect(rowsOf(ben)).toEqual([{ rev: 1, [name]: 'A' }])
  await ben.session.actions.updateCell({ rowId, fieldId: name, value: 'B' })
  expect(rowsOf(ben)).toEqual([{ rev: 1, [name]: 'B' }])
  await world.calmDown()
  expect(rowsOf(ada)).toEqual([{ rev: 2, [name]: 'B' }])
  expect(await ben.session.unsentCount()).toBe(0)
  expect([...ada.reports, ...ben.reports]).toEqual([])
})

test('edits are on their way until the server has them, or the connection is lost', async () => {
  const world = createWorld()
  const { session } = await open(world, 'ada')
  const stages = []
  for (const isLost of [false, true]) {
    await session.actions.addRow()
    await world.settle()
    stages.push(session.isSending())
    if (isLost) for (const message of world.deliverable()) world.take(message).lose?.()
    else await answerAll(world)
    await world.settle()
    stages.push(session.isSending())
  }
  expect(stages).toEqual([true, false, true, false])
  expect(await session.unsentCount()).toBe(1)
})

test('a second tab shows what the first one types before the server has it', async () => {
  const world = createWorld()
  const first = await open(world, 'ada')
  const second = await open(world, 'ada')
  const name = fieldOf(first)
  const { rowId } = await first.session.actions.addRow({ [name]: 'A' })
  await world.settle()
  expect(rowsOf(second)).toEqual([{ rev: 0, [name]: 'A' }])
  await second.session.actions.updateCell({ rowId, fieldId: name, value: 'B' })
  await world.settle()
  expect(rowsOf(first)).toEqual([{ rev: 0, [name]: 'B' }])
  await world.calmDown()
  for (const tab of [first, second]) {
    expect(rowsOf(tab)).toEqual([{ rev: 2, [name]: 'B' }])
    expect(tab.session.store.pendingCount()).toBe(0)
  }
})

test('a refusal that nobody could tell of is told at the next visit, once', async () => {
  const world = createWorld()
  const before = await open(world, 'ada')
  const name = fieldOf(before)
  const { rowId } = await before.session.actions.addRow({ [name]: 'A' })
  const [entry] = await before.session.journal.listAll()
  await before.session.journal.settleTerminal([entry.opId], 'forbidden')
  world.kill(before)

  const after = await open(world, 'ada')
  const cells = [{ rowId, fieldId: name, value: 'A' }]
  expect(after.reports).toMatchObject([{ step: 'row/create', message: 'forbidden', detail: { cells } }])
  expect(rowsOf(after)).toEqual([])
  world.kill(after)
  expect((await open(world, 'ada')).reports).toEqual([])
})

test('an edit of a row that somebody else has deleted is told in words, with its value', async () => {
  const world = createWorld()
  const [ada, ben] = [await open(world, 'ada'), await open(world, 'ben')]
  const { rowId } = await ada.session.actions.addRow()
  await world.calmDown()
  world.drop(ben)
  await ada.session.actions.deleteRow(rowId)
  await world.calmDown()
  const cell = { rowId, fieldId: fieldOf(ben), value: 'too late' }
  await ben.session.actions.updateCell(cell)
  await world.calmDown()
  const detail = { cells: [cell], reason: 'TARGET_REMOVED' }
  expect(ben.reports).toMatchObject([{ message: 'common.operation.failed.label', detail }])
})

test('on a full device nothing that was typed vanishes from the other tab while the first one sends it', async () => {
  const world = createWorld()
  const first = await open(world, 'ada')
  const second = await open(world, 'ada')
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const name = fieldOf(first)
  const { actions } = first.session
  await actions.addRow({ [name]: 'A' })
  await actions.addField({ name: 'Town', uidt: 'SINGLE_LINE_TEXT' })
  await world.settle()
  const { store } = second.session
  const seen = new Set<string>()
  const look = () => {
    const { fields, allRecords } = store.snapshot()
    seen.add([...fields.map(field => field.name), ...allRecords.map(record => record[name])].join())
  }
  store.subscribe(look)
  look()
  await world.calmDown()
  expect([...seen]).toEqual(['Name,Town,A'])
  expect(store.pendingCount()).toBe(0)
})

test('an edit leaves as soon as the server answers again, however long it was away', async () => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const name = fieldOf(ada)
  await ada.session.actions.addRow({ [name]: 'A' })
  for (let losses = 0; losses < 5; losses++) {
    await world.settle()
    for (const message of world.deliverable()) world.take(message).lose?.()
    vi.advanceTimersByTime([1_000, 2_000, 5_000, 10_000, 7_000][losses])
  }
  world.join(ada)
  await answerAll(world)
  expect(await ada.session.unsentCount()).toBe(0)
  expect(rowsOf(ada)).toEqual([{ rev: 1, [name]: 'A' }])
})

test.each([
  ['one of several', (name: string, other: string) => ({ [name]: 'kept', [other]: 'lost' })],
  ['the only one', (_name: string, other: string) => ({ [other]: 'lost' })],
])('a value that goes with a removed column is told of once: %s', async (_what, valuesFor) => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const ben = await open(world, 'ben')
  const name = fieldOf(ada)
  const { rowId } = await ada.session.actions.addRow({})
  const { fieldId } = await ada.session.actions.addField({ name: 'Notes', uidt: 'SINGLE_LINE_TEXT' })
  await world.calmDown()
  world.drop(ada)
  const [, field] = ben.session.store.snapshot().fields
  await ben.session.actions.deleteField(field, 1)
  await answerAll(world)
  await ada.session.actions.updateCells(rowId, valuesFor(name, fieldId))
  await world.settle()
  for (const message of world.deliverable()) world.take(message).lose?.()
  world.join(ada)
  await world.calmDown()
  expect(ada.reports).toMatchObject([{ message: 'Notes', detail: { droppedWrites: 1 } }])
})

test.each<[string, (tab: Tab, field: GridField) => Promise<unknown>]>([
  [
    'brought back',
    async ({ session: { actions, history } }, field) => {
      await actions.deleteField(field, 1)
      await history.undo()
    },
  ],
  ['converted', ({ session }, field) => session.actions.convertFieldType(field, 'SINGLE_LINE_TEXT')],
])(
  'what others wrote in a column that was %s stays, also when the answer was lost',
  async (_what, change) => {
    const world = createWorld({ isTerse: true })
    const [ada, ben] = [await open(world, 'ada'), await open(world, 'ben')]
    const { fieldId } = await ada.session.actions.addField({ name: 'Size', uidt: 'NUMBER' })
    const { rowId } = await ada.session.actions.addRow({ [fieldId]: 1 })
    await world.calmDown()
    await change(ada, ada.session.store.getField(fieldId)!)
    const isAnswer = ({ kind, content }: World['messages'][number]) =>
      kind === 'answer' && /"data":{"field/.test(JSON.stringify(content))
    for (await world.settle(); !world.deliverable().some(isAnswer); await world.settle()) {
      world.take(world.deliverable()[0]).deliver()
    }
    world.take(world.deliverable().find(isAnswer)!).lose!()
    await answerAll(world, ben)
    await ben.session.actions.updateCells(rowId, { [fieldId]: null })
    await answerAll(world, ben)
    await world.calmDown()
    expect(ada.session.store.getRecord(rowId)?.[fieldId]).toBeNull()
  },
)

test('what was typed into a new column that the server refuses is told of with the column', async () => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const { fieldId } = await ada.session.actions.addField({ name: 'Notes', uidt: 'SINGLE_LINE_TEXT' })
  await ada.session.actions.addRow({ [fieldId]: 'typed' })
  await world.settle()
  const request = world.deliverable().find(message => message.refuse)!
  world.take(request).refuse!(40300)
  await world.calmDown()
  expect(ada.reports).toMatchObject([{ step: 'field/create', detail: { cells: [{ value: 'typed' }] } }])
})

test.each([
  ['before ours leave', false],
  ['while ours are on their way', true],
])("other people's new options join ours: they come %s", async (_when, isSent) => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const ben = await open(world, 'ben')
  await ada.session.actions.addField({ name: 'State', uidt: 'SINGLE_SELECT', colConfig: { options: [] } })
  await world.calmDown()
  const add = ({ session }: Tab, name: string) => {
    const field = session.store.snapshot().fields[1]
    const options = [...fieldOptions(field), { optionId: `option-${name}`, name, color: 'blue' }]
    return session.actions.updateField(field, { colConfig: { options } })
  }
  const namesIn = ({ session }: Tab) =>
    fieldOptions(session.store.snapshot().fields[1]).map(option => option.name)
  const ofAda = () => world.deliverable().filter(message => message.tab === ada)

  await add(ada, 'Open')
  await world.settle()
  if (!isSent) for (const message of ofAda()) world.take(message).lose?.()
  await add(ben, 'Done')
  await world.settle()
  for (let turns = 0; turns < 6; turns++) {
    const isLate = (content: unknown) => isSent && JSON.stringify(content).includes('field/update')
    for (const message of world.deliverable().filter(each => each.tab === ben || !isLate(each.content))) {
      world.take(message).deliver()
      await world.settle()
    }
  }
  await world.calmDown()
  for (const tab of [ada, ben]) expect(namesIn(tab).sort()).toEqual(['Done', 'Open'])
})

const setOptions = async (
  { session }: Tab,
  change: (options: readonly GridOption[]) => readonly GridOption[],
) => {
  const [, field] = session.store.snapshot().fields
  await session.actions.updateField(field, { colConfig: { options: change(fieldOptions(field)) } })
}

const addOption = (tab: Tab, name: string) =>
  setOptions(tab, options => [...options, { optionId: `option-${name}`, name, color: 'blue' }])

const optionsAtServer = ({ server }: World) =>
  fieldOptions(server.state.tables.get('table')!.fields[1]).map(option => option.name)

async function withOptions(...names: string[]) {
  const world = createWorld()
  const [ada, ben] = [await open(world, 'ada'), await open(world, 'ben')]
  const options = names.map(name => ({ optionId: `option-${name}`, name, color: 'blue' }))
  await ada.session.actions.addField({ name: 'State', uidt: 'SINGLE_SELECT', colConfig: { options } })
  await world.calmDown()
  return { world, ada, ben }
}

test.each<[string, (ben: Tab) => Promise<unknown>, string[]]>([
  ['adds another', ben => addOption(ben, 'Ours'), ['Old', 'Open', 'Ours']],
  [
    'changes the type',
    ({ session }) => session.actions.convertFieldType(session.store.snapshot().fields[1], 'MULTI_SELECT'),
    ['Old', 'Open'],
  ],
])('a new option stays when somebody %s at the same moment', async (_what, act, expected) => {
  const { world, ada, ben } = await withOptions('Old')
  await Promise.all([addOption(ada, 'Open'), act(ben)])
  await world.calmDown()
  expect(optionsAtServer(world).sort()).toEqual(expected)
})

test('an option that somebody else renames back stays so', async () => {
  const { world, ada, ben } = await withOptions('Old')
  for (const [tab, name] of [
    [ada, 'New'],
    [ben, 'Old'],
  ] as const) {
    await setOptions(tab, options => options.map(option => ({ ...option, name })))
    await answerAll(world)
  }
  await world.calmDown()
  expect(optionsAtServer(world)).toEqual(['Old'])
})

test('an option that somebody else removes soon after it was added stays away', async () => {
  const { world, ada, ben } = await withOptions('Old')
  await addOption(ada, 'Open')
  await answerAll(world)
  vi.advanceTimersByTime(10_000)
  await answerAll(world)
  await setOptions(ben, options => options.slice(0, 1))
  await world.calmDown()
  expect(optionsAtServer(world)).toEqual(['Old'])
})

test.each<[string, (ben: Tab) => Promise<unknown>, string[]]>([
  ['removed another', ben => setOptions(ben, () => []), ['Open']],
  ['removed another and took it back', ben => setOptions(ben, options => [...options]), ['Old', 'Open']],
])(
  'a new option stays when a list from before it follows, because somebody %s',
  async (_what, act, expected) => {
    const { world, ada, ben } = await withOptions('Old')
    await addOption(ada, 'Open')
    await world.settle()
    await act(ben)
    await world.calmDown()
    expect(optionsAtServer(world)).toEqual(expected)
  },
)

test('a list of options that waited for a connection keeps what others added meanwhile', async () => {
  const { world, ada, ben } = await withOptions()
  world.drop(ben)
  await addOption(ben, 'Late')
  await world.settle()
  for (const message of world.deliverable()) world.take(message).lose?.()
  await addOption(ada, 'Open')
  await answerAll(world)
  world.kill(ada)
  // Ben's next attempt comes before his socket is back.
  vi.advanceTimersByTime(2_000)
  await answerAll(world)
  expect(optionsAtServer(world).sort()).toEqual(['Late', 'Open'])
})

test('a row and a column are found by the ids that they had before the server named them', async () => {
  const world = createWorld({ mintsIds: true })
  const ada = await open(world, 'ada')
  const { rowId } = await ada.session.actions.addRow({})
  const { fieldId } = await ada.session.actions.addField({ name: 'Notes', uidt: 'NUMBER' })
  await world.calmDown()
  const { allRecords, fields } = ada.session.store.snapshot()
  expect(ada.session.store.currentId(rowId)).toBe(allRecords[0].rowId)
  expect(ada.session.store.currentId(fieldId)).toBe(fields[1].fieldId)
  expect(allRecords[0].rowId).not.toBe(rowId)
})

test('undo and redo take what was done before they were asked for', async () => {
  const world = createWorld()
  const ada = await open(world, 'ada')
  const { actions, history, store } = ada.session
  const fieldId = fieldOf(ada)
  const rowIds: string[] = []
  for (const text of ['a', 'b', 'c']) rowIds.push((await actions.addRow({ [fieldId]: text })).rowId)
  const write = (row: number, value: string) => actions.updateCell({ rowId: rowIds[row], fieldId, value })
  const shown = () => store.snapshot().allRecords.map(record => record[fieldId])
  await write(0, 'a1')
  await write(1, 'b1')
  await Promise.all([history.undo(), history.undo(), history.redo()])
  expect(shown()).toEqual(['a1', 'b', 'c'])
  await Promise.all([history.undo(), write(2, 'typed last')])
  expect(shown()).toEqual(['a', 'b', 'typed last'])
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(() => {
    throw new DOMException('The write failed', 'UnknownError')
  })
  await expect(history.undo()).rejects.toThrow()
  await history.undo()
  expect(shown()).toEqual(['a', 'b', 'c'])
})

test('an edit is no failure where the server had the value already and says only that it changed nothing', async () => {
  const world = createWorld()
  const [ada, ben] = [await open(world, 'ada'), await open(world, 'ben')]
  const fieldId = fieldOf(ada)
  const { rowId } = await ada.session.actions.addRow()
  await world.calmDown()
  const { request } = world.server
  world.server.request = (asked, ...others) => {
    const row = world.server.state.tables.get('table')!.rows.get(rowId)!
    const isSame = asked.url.endsWith('update-cells') && row.data[fieldId] === 'done'
    return isSame ? { code: 0, msg: '', debugMsg: null, data: [], extend: null } : request(asked, ...others)
  }
  await Promise.all([ada, ben].map(tab => tab.session.actions.updateCell({ rowId, fieldId, value: 'done' })))
  await world.calmDown()
  expect([...ada.reports, ...ben.reports]).toEqual([])
  expect(await ben.session.unsentCount()).toBe(0)
})

test('a cell that was written before its row was deleted can be undone when the answer of the deletion was lost', async () => {
  const world = createWorld({ isTerse: true })
  const ada = await open(world, 'ada')
  const { actions, history, store } = ada.session
  const fieldId = fieldOf(ada)
  const { rowId } = await actions.addRow({ [fieldId]: 'old' })
  await world.calmDown()
  world.drop(ada)
  await Promise.all([actions.updateCell({ rowId, fieldId, value: 'new' }), actions.deleteRow(rowId)])
  await world.settle()
  const isRequest = ({ content }: World['messages'][number]) => JSON.stringify(content).includes('row/delete')
  world.take(world.deliverable().find(isRequest)!).deliver()
  for (const message of world.deliverable()) world.take(message).lose?.()
  world.join(ada)
  await world.calmDown()
  expect(ada.reports).toEqual([])
  await history.undo()
  await history.undo()
  expect(store.snapshot().allRecords[0][fieldId]).toBe('old')
})
