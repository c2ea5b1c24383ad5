import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fieldOptions } from '../model/fieldTypes.ts'
import { createViewStore } from '../store/viewStore.ts'
import { createWorld, type Tab, type World } from '../testing/worldForTests.ts'
import { wrapFieldActions } from './viewFieldActions.ts'

let world: World
let ada: Tab['session']
let ben: Tab['session']
let isOnline: boolean

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  world = createWorld()
  isOnline = true
  ada = await open('ada')
  ben = await open('ben')
})
afterEach(() => {
  for (const tab of [...world.tabs]) world.kill(tab)
  vi.useRealTimers()
})

async function open(person: string) {
  const tab = world.openTab(person, { isOnline: () => isOnline || person !== 'ada' })
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  return tab.session
}

/** Waits until everybody has heard of what somebody does. */
async function done<Result>(action: Promise<Result>): Promise<Result> {
  const result = await action
  await world.calmDown()
  return result
}

/** A new column with a new row for each of the texts. */
async function column(...texts: string[]) {
  const { fieldId } = await done(ada.actions.addField({ name: 'Texts', uidt: 'SINGLE_LINE_TEXT' }))
  const rowIds: string[] = []
  for (const text of texts) rowIds.push((await done(ada.actions.addRow({ [fieldId]: text }))).rowId)
  const cells = () => ben.store.snapshot().allRecords.map(record => record[fieldId])
  return { fieldId, rowIds, cells }
}

test('what others write after a conversion outlives its undo and redo', async () => {
  const { fieldId, rowIds, cells } = await column('one', '2')
  await done(ada.actions.convertFieldType(ada.store.getField(fieldId)!, 'NUMBER'))
  await done(ben.actions.updateCell({ rowId: rowIds[1], fieldId, value: 20 }))
  await done(ben.actions.addRow({ [fieldId]: 30 }))
  await done(ada.history.undo())
  expect(cells()).toEqual(['one', '20', '30'])
  await done(ada.history.redo())
  expect(cells()).toEqual([null, 20, 30])
})

/**
 * Ada works without a connection while the others go on, and comes back. She does `andThen` once she has heard of them, before
 * anything of hers is sent.
 */
async function offline(work: () => Promise<unknown>, andThen?: () => Promise<unknown>) {
  const tab = world.tabs.find(each => each.session === ada)!
  world.drop(tab)
  isOnline = false
  await work()
  await world.calmDown()
  isOnline = true
  world.join(tab)
  const isRead = ({ kind, content }: World['messages'][number]) =>
    kind !== 'request' || !JSON.stringify(content).includes('opId')
  for (let turns = 0; andThen && turns < 9; turns++) {
    await world.settle()
    for (const message of world.deliverable().filter(isRead)) world.take(message).deliver()
  }
  await andThen?.()
  await world.calmDown()
}

const convert = (fieldId: string, uidt: string) =>
  ada.actions.convertFieldType(ada.store.getField(fieldId)!, uidt)

test.each<[string, (fieldId: string, rowId: string) => Promise<unknown>]>([
  ['deletes their row', (_fieldId, rowId) => ada.actions.deleteRow(rowId)],
  ['deletes their column', fieldId => ada.actions.deleteField(ada.store.getField(fieldId)!, 1)],
])('cells that others write stay when somebody offline %s and undoes it', async (_what, remove) => {
  const { fieldId, rowIds, cells } = await column('1')
  await offline(async () => {
    await remove(fieldId, rowIds[0])
    await ada.history.undo()
    await ben.actions.updateCell({ rowId: rowIds[0], fieldId, value: '2' })
    await ben.actions.addRow({ [fieldId]: '3' })
  })
  expect(cells()).toEqual(['2', '3'])
  expect(ada.store.snapshot().allRecords.map(record => record[fieldId])).toEqual(['2', '3'])
})

test('the type of a column changes only with a connection, and so does its undo', async () => {
  const { fieldId, rowIds, cells } = await column('1')
  await done(convert(fieldId, 'NUMBER'))
  await offline(async () => {
    expect(ada.actions.typeChangeBlocked(ada.store.getField(fieldId)!)).toBe('offline')
    await expect(convert(fieldId, 'DATE')).rejects.toThrow()
    await expect(ada.history.undo()).rejects.toThrow()
    await ben.actions.updateCell({ rowId: rowIds[0], fieldId, value: 2 })
  })
  expect(cells()).toEqual([2])
  await done(ada.history.undo())
  expect(cells()).toEqual(['2'])
})

const option = (name: string) => ({ optionId: `id of ${name}`, name, color: 'gray' })
async function selectColumn(...names: string[]) {
  const colConfig = { options: names.map(option) }
  const { fieldId } = await done(ada.actions.addField({ name: 'State', uidt: 'SINGLE_SELECT', colConfig }))
  const optionsOf = (session: typeof ada) => fieldOptions(session.store.getField(fieldId)!)
  const write = (session: typeof ada, options: ReturnType<typeof optionsOf>) =>
    session.actions.updateField(session.store.getField(fieldId)!, { colConfig: { options } })
  return {
    fieldId,
    names: () => optionsOf(ben).map(each => each.name),
    add: (session: typeof ada, name: string) => write(session, [...optionsOf(session), option(name)]),
    remove: (session: typeof ada, name: string) =>
      write(
        session,
        optionsOf(session).filter(each => each.name !== name),
      ),
    rename: (session: typeof ada, from: string, name: string) =>
      write(
        session,
        optionsOf(session).map(each => (each.name === from ? { ...each, name } : each)),
      ),
  }
}

test('a select column that becomes text and is undone at once keeps its options', async () => {
  const { fieldId, names } = await selectColumn('To do', 'Done')
  await done(ada.actions.addRow({ [fieldId]: 'id of Done' }))
  await convert(fieldId, 'SINGLE_LINE_TEXT')
  await done(ada.history.undo())
  expect(names()).toEqual(['To do', 'Done'])
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe('id of Done')
})

test('undo brings back the percentages of a sample table', async () => {
  const { fieldId } = await done(ada.actions.addField({ name: 'Progress', uidt: 'PERCENT' }))
  await done(ada.actions.addRow({ [fieldId]: 0.6 }))
  await done(convert(fieldId, 'DATE'))
  await done(ada.history.undo())
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe(0.6)
})

test('a row deleted after its select column became text gets its option back when both are undone at once', async () => {
  const { fieldId } = await selectColumn('To do')
  const { rowId } = await done(ada.actions.addRow({ [fieldId]: 'id of To do' }))
  await done(convert(fieldId, 'SINGLE_LINE_TEXT'))
  await done(ada.actions.deleteRow(rowId))
  void ada.reconcile('full')
  await world.calmDown()
  await done(Promise.all([ada.history.undo(), ada.history.undo()]))
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe('id of To do')
})

test('a column keeps its new type when undo would empty a cell that others have written', async () => {
  const { fieldId } = await selectColumn('To do')
  const { rowId } = await done(ada.actions.addRow({ [fieldId]: 'id of To do' }))
  await done(convert(fieldId, 'SINGLE_LINE_TEXT'))
  await done(ben.actions.updateCell({ rowId, fieldId, value: 'Next week' }))
  await done(ada.history.undo())
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe('Next week')
  await done(ben.history.undo())
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe('To do')
})

test('two people who rename different options at the same moment both get their names', async () => {
  const { names, rename } = await selectColumn('To do', 'Done')
  await done(Promise.all([rename(ada, 'To do', 'Later'), rename(ben, 'Done', 'Finished')]))
  expect(names()).toEqual(['Later', 'Finished'])
})

test('a change of options stays undone, also when the server hears of both at once', async () => {
  const { names, add, rename } = await selectColumn('To do', 'Done')
  for (const change of [() => rename(ada, 'To do', 'Later'), () => add(ada, 'Blocked')]) {
    await change()
    await done(ada.history.undo())
    expect(names()).toEqual(['To do', 'Done'])
  }
})

test('options that others made meanwhile are kept by what somebody changes right after a lost connection', async () => {
  const { names, add } = await selectColumn()
  await offline(
    async () => {
      await add(ada, 'Late')
      await add(ben, 'Open')
    },
    () => add(ada, 'Later'),
  )
  expect(names().sort()).toEqual(['Late', 'Later', 'Open'])
})

test('undo takes back one’s own changes of options and leaves those of others', async () => {
  const { fieldId, names, add, remove, rename } = await selectColumn('To do', 'Done')
  await done(remove(ada, 'Done'))
  await done(rename(ada, 'To do', 'Later'))
  await done(add(ada, 'Blocked'))
  await done(add(ada, 'Unused'))
  await done(add(ben, 'Review'))
  await done(ben.actions.addRow({ [fieldId]: 'id of Blocked' }))
  while (ada.history.canUndo() && ada.history.peekLabels().undo === 'updateField') {
    await done(ada.history.undo())
  }
  expect(names().sort()).toEqual(['Blocked', 'Done', 'Review', 'To do'])
})

test.each(['a new column', 'a new row', 'pasted rows'])(
  'undo of %s spares what others have written in it',
  async what => {
    const { fieldId, rowIds, cells } = await column('a')
    let days = { fieldId, rowId: rowIds[0] }
    const author = what === 'a new column' ? ada : ben
    days.fieldId = (await done(author.actions.addField({ name: 'Days', uidt: 'NUMBER' }))).fieldId
    if (what !== 'a new column') {
      const paste = ada.actions.batch('paste', async together => {
        if (what === 'pasted rows') await together.addRow({ [fieldId]: 'untouched' })
        days = { ...days, rowId: (await together.addRow({ [fieldId]: 'b' })).rowId }
      })
      await done(paste)
    }
    const texts = cells().filter(text => text !== 'untouched')
    const written = () => ben.store.snapshot().allRecords.map(record => record[days.fieldId])
    await done(ben.actions.updateCell({ ...days, value: 3 }))
    await done(ada.history.undo())
    expect([cells(), written()]).toEqual([texts, expect.arrayContaining([3])])
    await done(ada.history.redo())
    expect(written()).toContain(3)
  },
)

test('settings that a column never had before can be undone and done again', async () => {
  const { fieldId } = await done(ada.actions.addField({ name: 'Owner', uidt: 'USER' }))
  const settings = () => {
    const { required, colConfig } = ben.store.getField(fieldId)!
    return [required, colConfig?.multiple]
  }
  const changes = { required: true, colConfig: { multiple: true } }
  await done(ada.actions.updateField(ada.store.getField(fieldId)!, changes))
  await done(ada.history.undo())
  expect(settings()).toEqual([false, false])
  await done(ada.history.redo())
  expect(settings()).toEqual([true, true])
})

test('a row goes where it is dropped in a view that hides others, and undo brings it back', async () => {
  const { fieldId, rowIds, cells } = await column('hidden', 'a', 'hidden', 'b', 'c')
  const view = createViewStore(ada.store)
  view.setViewConfig({ filter: { fieldId, operator: 'neq', value: 'hidden' } })
  await done(wrapFieldActions(ada, view).moveRow({ rowId: rowIds[4], toIndex: 1 }))
  expect(cells()).toEqual(['hidden', 'a', 'c', 'hidden', 'b'])
  await done(ada.history.undo())
  expect(cells()).toEqual(['hidden', 'a', 'hidden', 'b', 'c'])
})

test.each([
  ['higher', undefined],
  ['lower', '0'.repeat(24)],
])('undo brings a moved row back whose place a new one with a %s id takes', async (_id, newRow) => {
  const { fieldId, rowIds, cells } = await column('a', 'b', 'c')
  const adding = ben.actions.addRow({ [fieldId]: 'd' }, newRow)
  await done(Promise.all([adding, ada.actions.moveRow({ rowId: rowIds[0], toIndex: 2 })]))
  expect(cells()).toEqual(['b', 'c', 'a', 'd'])
  await done(ada.history.undo())
  expect(cells()).toEqual(['a', 'b', 'c', 'd'])
})

test('rows that are moved beside each other stand as the last move left them, whatever arrives first', async () => {
  const { rowIds, cells } = await column('a', 'b', 'c')
  await ada.actions.batch('move', async together => {
    for (const rowId of rowIds.slice(0, 2)) await together.moveRow({ rowId, toIndex: 1 })
  })
  await world.settle()
  for (let last = world.messages.at(-1); last; last = world.messages.at(-1)) {
    world.take(last).deliver()
    await world.settle()
  }
  await world.calmDown()
  expect(cells()).toEqual(['a', 'b', 'c'])
})

test('a column that was made and undone offline can be done again, and written in', async () => {
  const { rowIds } = await column('a')
  let fieldId = ''
  await offline(async () => {
    fieldId = (await ada.actions.addField({ name: 'Days', uidt: 'NUMBER' })).fieldId
    await ada.history.undo()
  })
  await done(ada.history.redo())
  await done(ada.actions.updateCell({ rowId: rowIds[0], fieldId, value: 3 }))
  expect(ben.store.snapshot().allRecords[0][fieldId]).toBe(3)
})

test.each(['at once', 'one by one'])(
  'a column and a row that were deleted come back %s with the cell that they share',
  async pace => {
    for (const tab of [...world.tabs]) world.kill(tab)
    world = createWorld({ mintsIds: true })
    ada = await open('ada')
    ben = await open('ben')
    await column('a')
    await done(ada.actions.deleteField(ada.store.snapshot().fields[1], 1))
    await done(ada.actions.deleteRow(ada.store.snapshot().records[0].rowId))
    if (pace === 'at once') void ada.history.undo()
    else await done(ada.history.undo())
    await done(ada.history.undo())
    const { fields, records } = ben.store.snapshot()
    expect(records.map(record => record[fields[1].fieldId])).toEqual(['a'])
  },
)

test('a deleted row comes back with its cell in a column that somebody else had deleted until then', async () => {
  const { fieldId, rowIds, cells } = await column('a', 'b')
  await done(ben.actions.deleteField(ben.store.getField(fieldId)!, 1))
  await done(ada.actions.deleteRow(rowIds[1]))
  await done(ben.history.undo())
  await done(ada.history.undo())
  expect(cells()).toEqual(['a', 'b'])
})

test('the first option of a new column is done again with the column, before the server has answered', async () => {
  const { fieldId } = await ada.actions.addField({ name: 'State', uidt: 'SINGLE_SELECT' })
  await ada.actions.updateField(ada.store.getField(fieldId)!, { colConfig: { options: [option('Done')] } })
  for (const way of ['undo', 'undo', 'redo', 'redo'] as const) await ada.history[way]()
  await world.calmDown()
  expect(fieldOptions(ben.store.getField(fieldId)!)).toEqual([option('Done')])
})

test('undo and redo that are asked for in quick succession keep their order', async () => {
  const { fieldId, rowIds, cells } = await column('a', 'b', 'c')
  await ada.actions.updateCell({ rowId: rowIds[0], fieldId, value: 'typed' })
  await ada.actions.batch('paste', async together => {
    for (const rowId of rowIds) await together.updateCell({ rowId, fieldId, value: 'pasted' })
  })
  await done(Promise.all([ada.history.undo(), ada.history.undo()]))
  expect(cells()).toEqual(['a', 'b', 'c'])
  await done(Promise.all([ada.history.redo(), ada.history.redo()]))
  expect(cells()).toEqual(['pasted', 'pasted', 'pasted'])
})

test('the undo of a paste shows whole before any of it is stored', async () => {
  const { fieldId, rowIds } = await column('a', 'b', 'c')
  await ada.actions.batch('paste', async together => {
    for (const rowId of rowIds) await together.updateCell({ rowId, fieldId, value: 'pasted' })
  })
  vi.spyOn(ada.journal, 'append').mockReturnValue(new Promise(() => {}))
  void ada.history.undo()
  await world.settle()
  expect(ada.store.snapshot().allRecords.map(record => record[fieldId])).toEqual(['a', 'b', 'c'])
})

test('a column keeps its place when it is the first that gets a width', async () => {
  for (const name of ['B', 'C']) await done(ada.actions.addField({ name, uidt: 'NUMBER' }))
  const target = { viewId: ada.store.snapshot().viewId! }
  const { fieldId } = ada.store.snapshot().fields[2]
  async function shown({ drafts, store }: Tab['session']) {
    const [entry] = await Promise.all([drafts.get(target, true), world.calmDown()])
    const view = createViewStore(store)
    view.setColumns(entry.columns)
    const { width } = entry.columns.find(each => each.fieldId === fieldId) ?? {}
    return [...view.snapshot().fields.map(field => field.name), width]
  }
  ada.drafts.attach(() => true)
  await shown(ada)
  const changes = { columns: [{ fieldId, width: 90 }] }
  await done(ada.drafts.admit('resize', { kind: 'saveConfig', target, changes }))
  expect(await shown(ada)).toEqual(['Name', 'B', 'C', 90])
  expect(await shown(ben)).toEqual(['Name', 'B', 'C', 90])
})
