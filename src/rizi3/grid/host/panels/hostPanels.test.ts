import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  configureGrid,
  createTableHandle,
  fieldOptions,
  type GridAttachment,
  type GridField,
} from '../../core/index.ts'
import { createWorld, type Tab, type World } from '../../core/testing/worldForTests.ts'
import { openRowDetail, openValueInput } from '../../ui/canvas/panelRequests.ts'
import { staticAnchor } from '../../ui/popovers/popoverAnchor.ts'
import type { RowDetailRequest, ValueInputRequest } from '../../ui/runtimeHooks.ts'
import { createTableView } from '../../ui/surface/tableView.ts'
import { bindTable } from '../bindTable.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from '../gridCommands.ts'
import { dispatchInboundGridCommand, type GridPayload, gridCommandRecords } from '../gridEvents.ts'
import { ATTACHMENT_LIMITS, validateAttachmentList } from './attachmentList.ts'
import { hostPanels } from './hostPanels.ts'
import { openHostViewMenu } from './viewMenu.ts'
import { isValidViewChanges } from './viewMenuActions.ts'

const tableId = 'table'
const errors: string[] = []
const endings: (() => void)[] = []
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  errors.length = 0
  configureGrid({
    t: (key, values) => [key, ...Object.values(values ?? {})].join(' '),
    onError: ({ message }) => void errors.push(message),
  })
})
afterEach(() => {
  for (const end of endings.splice(0)) end()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const settle = () => new Promise(resolve => setImmediate(resolve))

/** What the host heard last under a name. */
function heard(name: string): GridPayload {
  const record = gridCommandRecords().findLast(
    ({ command, direction }) => command === name && direction === 'out',
  )
  return record?.payload as GridPayload
}

async function send(name: Parameters<typeof dispatchInboundGridCommand>[0], payload: GridPayload) {
  dispatchInboundGridCommand(name, payload)
  await settle()
}

const field = (fieldId: string, uidt: string, more = {}): GridField => ({
  ...{ fieldId, tableId, name: fieldId.toUpperCase(), uidt },
  ...more,
})

function openRow(changes: Partial<RowDetailRequest> = {}) {
  const request = {
    tableId,
    rowId: 'r1',
    fields: [field('a', 'SINGLE_LINE_TEXT'), field('n', 'NUMBER'), field('c', 'CREATED_TIME')],
    values: { a: 'one' },
    canPrev: false,
    canNext: true,
    onSubmit: vi.fn(),
    onDelete: vi.fn(),
    ...changes,
  } as unknown as RowDetailRequest
  endings.push(hostPanels.rowDetail!(request))
  return { request, sessionId: heard(GRID_OUT_EVENTS.rowPanel).sessionId }
}

const { rowCommit, attachmentAdd, attachmentDelete, tableAction, tableClose } = GRID_IN_EVENTS

test('a row is written by the panel that is open, without what its columns cannot take', async () => {
  const first = openRow()
  const second = openRow({
    getFields: () => [field('a2', 'SINGLE_LINE_TEXT'), field('n', 'NUMBER'), field('c', 'CREATED_TIME')],
    currentId: id => (id === 'a' ? 'a2' : id),
  })
  const changes = { a: 'two', n: 'many', c: 5, gone: 1 }
  await send(rowCommit, { sessionId: first.sessionId, rowId: 'r1', action: 'commit', changes })
  await send(rowCommit, { sessionId: second.sessionId, rowId: 'r2', action: 'commit', changes })
  expect(first.request.onSubmit).not.toHaveBeenCalled()
  expect(second.request.onSubmit).not.toHaveBeenCalled()
  await send(rowCommit, { sessionId: second.sessionId, rowId: 'r1', action: 'commit', changes })
  expect(second.request.onSubmit).toHaveBeenCalledExactlyOnceWith(
    { a2: 'two' },
    { a: 'one', n: null, c: null },
  )
  expect(errors).toEqual(['memo.database.host.partlysaved N, C, gone'])
})

test('nobody without the right changes or deletes a row, and a new row has no id', async () => {
  const { request, sessionId } = openRow({ canEdit: () => false })
  for (const action of ['commit', 'delete'])
    await send(rowCommit, { sessionId, action, changes: { a: 'two' } })
  expect(request.onSubmit).not.toHaveBeenCalled()
  expect(request.onDelete).not.toHaveBeenCalled()
  const fresh = openRow({ rowId: undefined })
  const changes = { a: 'two' }
  await send(rowCommit, { sessionId: fresh.sessionId, rowId: 'r9', action: 'commit', changes })
  await send(rowCommit, { sessionId: fresh.sessionId, rowId: '', action: 'commit', changes })
  expect(fresh.request.onSubmit).toHaveBeenCalledExactlyOnceWith(changes, expect.anything())
})

function openFiles(changes: Partial<ValueInputRequest> = {}) {
  const cell = { files: [] as GridAttachment[], writes: 0 }
  const request = {
    kind: 'attachment',
    tableId,
    rowId: 'r1',
    field: field('f', 'ATTACHMENT'),
    getCurrent: () => cell.files,
    onSubmit(files: GridAttachment[]) {
      cell.writes++
      cell.files = files
    },
    ...changes,
  } as unknown as ValueInputRequest
  const close = hostPanels.valueInput!(request)!
  const { sessionId } = heard(GRID_OUT_EVENTS.attachmentPanel)
  const run = async (name: typeof attachmentAdd | typeof attachmentDelete, content: GridPayload) => {
    await send(name, { sessionId, tableId, rowId: 'r1', fieldId: 'f', ...content })
    return heard(name)
  }
  return { cell, close, run }
}

const file = (fileId: string) => ({
  ...{ fileId, fileName: `${fileId}.png`, fileSize: 5, type: 'Image', url: `https://files.test/${fileId}` },
})

test('a whole list of files keeps the first of those that it names twice', () => {
  const list = validateAttachmentList([file('a'), file('b'), file('a')], ATTACHMENT_LIMITS, true)
  expect(list.map(each => each.fileId)).toEqual(['a', 'b'])
})

test('an operation on files that the host repeats happens once, and is answered each time', async () => {
  const { cell, run, close } = openFiles()
  const add = { operationId: '1', attachments: [file('a'), file('b'), file('a')] }
  expect(await run(attachmentAdd, add)).toMatchObject({ isResponse: true, success: true, revision: 1 })
  expect(await run(attachmentAdd, add)).toMatchObject({ success: true, revision: 2 })
  expect([cell.writes, cell.files.map(each => each.fileId)]).toEqual([1, ['a', 'b']])
  const answers = [
    await run(attachmentAdd, { operationId: '1', attachments: [file('c')] }),
    await run(attachmentAdd, { operationId: '2', attachments: [] }),
    await run(attachmentAdd, {
      operationId: '3',
      attachments: [{ ...file('c'), url: 'ftp://files.test/c' }],
    }),
    await run(attachmentAdd, {
      operationId: '4',
      attachments: Array.from({ length: 50 }, (_, i) => file(`${i}`)),
    }),
    await run(attachmentDelete, { operationId: '5', fileId: 'a', rowId: 'r2' }),
  ]
  expect(answers.map(answer => (answer.error as { code: string }).code)).toEqual([
    ...[
      'INVALID_PAYLOAD',
      'INVALID_PAYLOAD',
      'INVALID_PAYLOAD',
      'ATTACHMENT_LIMIT_EXCEEDED',
      'CELL_MISMATCH',
    ],
  ])
  expect(await run(attachmentDelete, { operationId: '6', fileId: 'none' })).toMatchObject({ success: true })
  expect(cell.writes).toBe(1)
  expect(await run(attachmentDelete, { operationId: '7', fileId: 'a' })).toMatchObject({ success: true })
  expect(cell.files.map(each => each.fileId)).toEqual(['b'])
  close()
  expect(await run(attachmentDelete, { operationId: '8', fileId: 'b' })).toMatchObject({
    error: { code: 'SESSION_INVALID' },
  })
})

async function openTable(world: World): Promise<Tab> {
  const tab = world.openTab('ada')
  await tab.session.openFromCache()
  world.join(tab)
  await world.calmDown()
  tab.session.drafts.attach(() => true)
  return tab
}

test('the host adds, changes and deletes columns by any id that they had, and reads rows', async () => {
  const world = createWorld({ mintsIds: true })
  const { session } = await openTable(world)
  endings.push(bindTable(createTableHandle(session.tableId, session)))
  const names = () => session.store.snapshot().fields.map(({ name }) => name)
  const ofTable = { tableId: session.tableId }
  await send(GRID_IN_EVENTS.fieldCreate, { ...ofTable, name: ' Notes ', uidt: 'NUMBER' })
  const { fieldId } = session.store.snapshot().fields.at(-1)!
  await world.calmDown()
  await send(GRID_IN_EVENTS.fieldUpdate, { ...ofTable, fieldId, name: 'Sum', uidt: 'NONSENSE' })
  await send(GRID_IN_EVENTS.fieldUpdate, { ...ofTable, fieldId, name: ' ' })
  expect(names()).toEqual(['Name', 'Sum'])
  const { rowId } = await session.actions.addRow({ [session.store.snapshot().fields[0].fieldId]: 'One' })
  await send(GRID_IN_EVENTS.row, { ...ofTable, rowId, include: ['values'] })
  expect(Object.values(heard(GRID_OUT_EVENTS.row).values as object)).toEqual(['One', null])
  await send(GRID_IN_EVENTS.row, { ...ofTable, rowId: 'none' })
  expect(heard(GRID_OUT_EVENTS.row)).toEqual({ ...ofTable, rowId: 'none', missing: true })
  for (const each of session.store.snapshot().fields)
    await send(GRID_IN_EVENTS.fieldDelete, { ...ofTable, fieldId: each.fieldId })
  expect(names()).toEqual(['Name'])
})

test('a column keeps the options that the host leaves out', async () => {
  const { session } = await openTable(createWorld())
  endings.push(bindTable(createTableHandle(session.tableId, session)))
  const options = [{ optionId: 'red', name: 'Red', color: 'red' }]
  const { fieldId } = await session.actions.addField({
    name: 'A',
    uidt: 'SINGLE_SELECT',
    colConfig: { options },
  })
  const change = { tableId: session.tableId, fieldId, name: 'B', colConfig: { options: null } }
  await send(GRID_IN_EVENTS.fieldUpdate, change)
  expect(session.store.getField(fieldId)).toMatchObject({ name: 'B', colConfig: { options } })
})

test('what the host saves of a row joins what colleagues have written since the host heard of it', async () => {
  const world = createWorld()
  const { session } = await openTable(world)
  const view = createTableView(session, { canWrite: () => true })
  endings.push(view.dispose, bindTable(createTableHandle(session.tableId, session)))
  configureGrid({ panels: hostPanels })
  const [{ fieldId }] = session.store.snapshot().fields
  const { rowId } = await session.actions.addRow({ [fieldId]: 'Bug' })
  const anchor = staticAnchor({ x: 0, y: 0, width: 0, height: 0 })
  openRowDetail(
    { session, view, canEdit: () => true, subscribeCanEdit: () => () => {} },
    anchor,
    rowId,
    () => {},
  )
  const { sessionId } = heard(GRID_OUT_EVENTS.rowPanel)
  async function save(text: string) {
    await send(rowCommit, { sessionId, rowId, action: 'commit', changes: { [fieldId]: text } })
    return session.store.getRecord(rowId)![fieldId]
  }
  await session.actions.updateCell({ rowId, fieldId, value: 'Big bug' })
  expect(await save('Bug, seen')).toBe('Big bug, seen')
  await send(GRID_IN_EVENTS.row, { tableId: session.tableId, rowId, include: ['values'] })
  expect(await save('Bug, fixed')).toBe('Bug, fixed')
})

test('a host that asks for the open row again gets what formulas give, too', async () => {
  const world = createWorld()
  const { session } = await openTable(world)
  const view = createTableView(session, { canWrite: () => true })
  endings.push(view.dispose, bindTable(createTableHandle(session.tableId, session)))
  configureGrid({ panels: hostPanels })
  const [{ fieldId }] = session.store.snapshot().fields
  const formula = `{${fieldId}} & "!"`
  await session.actions.addField({ name: 'Loud', uidt: 'FORMULA', colConfig: { formula } })
  const { rowId } = await session.actions.addRow({ [fieldId]: 'Bug' })
  const anchor = staticAnchor({ x: 0, y: 0, width: 0, height: 0 })
  const table = { session, view, canEdit: () => true, subscribeCanEdit: () => () => {} }
  openRowDetail(table, anchor, rowId, () => {})
  const { values } = heard(GRID_OUT_EVENTS.rowPanel)
  expect(Object.values(values as object)).toEqual(['Bug', 'Bug!'])
  await send(GRID_IN_EVENTS.row, { tableId: session.tableId, rowId, include: ['values'] })
  expect(heard(GRID_OUT_EVENTS.row).values).toEqual(values)
})

test.each([
  ['what a colleague has set', Promise.resolve(), 'theirs'],
  ['what is known, if the server does not answer', new Promise<void>(() => {}), 'ours'],
])("the host's panel for filters begins with %s", async (_what, refreshed, fieldId) => {
  let value = { fieldId: 'ours', operator: 'empty' }
  void refreshed.then(() => {
    value = { fieldId: 'theirs', operator: 'empty' }
  })
  const anchor = staticAnchor({ x: 0, y: 0, width: 0, height: 0 })
  const [getValue, subscribe, onChange] = [() => value, () => () => {}, () => {}]
  hostPanels.filter!({ tableId: fieldId, anchor, fields: [], getValue, subscribe, refreshed, onChange })
  await settle()
  vi.advanceTimersByTime(1000)
  await settle()
  expect(heard(GRID_OUT_EVENTS.filterPanel)).toEqual({ tableId: fieldId, fields: [], value })
  expect(value.fieldId).toBe(fieldId)
})

test('the host chooses options by id or by name, and makes those that are new', async () => {
  const world = createWorld()
  const { session } = await openTable(world)
  const view = createTableView(session, { canWrite: () => true })
  endings.push(view.dispose)
  configureGrid({ panels: hostPanels })
  const options = ['Red', 'Blue'].map(name => ({ optionId: name, name, color: 'red' }))
  await session.actions.addField({ name: 'Colours', uidt: 'MULTI_SELECT', colConfig: { options } })
  const { rowId } = await session.actions.addRow()
  await world.calmDown()
  const column = () => session.store.snapshot().fields.at(-1)!
  const { fieldId } = column()
  const namesIn = () =>
    [session.store.getRecord(rowId)![fieldId] ?? []]
      .flat()
      .map(id => fieldOptions(column()).find(option => option.optionId === id)?.name)

  const table = { session, view, canEdit: () => true, subscribeCanEdit: () => () => {} }
  const place = { rowId, fieldId }
  const ask = () => openValueInput(table, place, staticAnchor({ x: 0, y: 0, width: 0, height: 0 }))
  ask()
  const { sessionId } = heard(GRID_OUT_EVENTS.valuePanel)
  // With the second click of a double click.
  ask()
  const choose = async (value: unknown) => {
    await send(GRID_IN_EVENTS.valueCommit, { sessionId, ...place, value })
    await world.calmDown()
    return namesIn()
  }
  expect(await choose(['Red', { optionId: 'Blue' }])).toEqual(['Red', 'Blue'])
  expect(
    await choose([{ name: ' Green ', color: 'green' }, { name: 'Red' }, { optionId: null, name: 'Grey' }]),
  ).toEqual(['Green', 'Red', 'Grey'])
  expect(fieldOptions(column()).map(({ name, color }) => `${name} ${color}`)).toEqual([
    ...['Red red', 'Blue red', 'Green green', 'Grey purple'],
  ])
  expect(errors).toEqual([])
  expect(await choose([{ optionId: 'gone' }])).toEqual(['Green', 'Red', 'Grey'])
  expect(errors).toEqual(['common.operation.failed.label'])
})

test('the host manages views, and the table shows the one that it ended on', async () => {
  const world = createWorld()
  const { session } = await openTable(world)
  const active = { viewId: session.store.snapshot().viewId! }
  const [select, onClosed] = [vi.fn(async () => {}), vi.fn()]
  openHostViewMenu({ session, active, canWrite: () => true, select, onClosed })
  await world.calmDown()
  const { sessionId, views, active: shown } = heard(GRID_OUT_EVENTS.tablePanel)
  expect([shown, (views as unknown[]).length]).toEqual([active, 1])
  const act = async (action: string, content: GridPayload) => {
    const identity = { sessionId, tableId: session.tableId, operationId: `${action}-1` }
    await send(tableAction, { ...identity, action, ...content })
    await world.calmDown()
    return heard(GRID_OUT_EVENTS.tableResult)
  }
  expect(await act('rename', active)).toMatchObject({ status: 'failed', error: { code: 'INVALID_PAYLOAD' } })
  const { viewId } = await act('create', { name: 'Mine' })
  const changes = { sorts: [{ fieldId: session.store.snapshot().fields[0].fieldId, direction: 'desc' }] }
  expect(await act('saveConfig', { viewId, changes })).toMatchObject({ status: 'accepted' })
  expect(await act('getView', { viewId })).toMatchObject({ view: { name: 'Mine', ...changes } })
  await send(tableClose, { sessionId, tableId: session.tableId, active: { viewId } })
  await world.calmDown()
  expect(select).toHaveBeenCalledOnce()
  expect(onClosed).toHaveBeenCalledOnce()
})

test.each([
  [{}, false],
  [{ columns: [] }, false],
  [
    {
      columns: [
        { fieldId: 'a', show: true },
        { fieldId: 'a', width: 5 },
      ],
    },
    false,
  ],
  [{ columns: [{ fieldId: 'a', width: 0 }] }, false],
  [{ columns: [{ fieldId: 'a', width: 9 }], columnOrder: ['a', 'b'] }, true],
  [
    { filter: { conjunction: 'and', conditions: [{ fieldId: 'a', operator: 'eq', value: 1, more: 1 }] } },
    false,
  ],
  [
    { filter: { conjunction: 'and', conditions: [{ conjunction: 'or', conditions: [] }] }, grouping: null },
    true,
  ],
])('the host may ask for the changes %j: %s', (changes, isValid) => {
  expect(isValidViewChanges(changes)).toBe(isValid)
})
