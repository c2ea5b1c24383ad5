import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createOpJournal } from '../journal/opJournal.ts'
import { MAX_TOTAL_ROWS } from '../model/contract.ts'
import type { GridField } from '../model/field.ts'
import type { GridRecord } from '../model/row.ts'
import { createMemoryPersistence } from '../storage/persistence.ts'
import { GridQuotaExceededError } from '../storage/quotaError.ts'
import { createGridStore } from '../store/gridStore.ts'
import { createViewStore } from '../store/viewStore.ts'
import { createGridHistory } from './gridHistory.ts'
import { createHistoryRecorder } from './historyRecorder.ts'
import { migrateValue } from './migrateValue.ts'
import { wrapFieldActions } from './viewFieldActions.ts'
import { createWriteActions } from './writeActions.ts'

const field = (fieldId: string, uidt = 'SINGLE_LINE_TEXT', more: Partial<GridField> = {}): GridField => ({
  fieldId,
  tableId: 't',
  name: fieldId,
  uidt,
  ...more,
})
const FIELDS = [field('name', 'SINGLE_LINE_TEXT', { isPrimary: true }), field('x'), field('y')]
const row = (rowId: string, sortKey?: string, cells = {}): GridRecord => ({
  rowId,
  rev: 1,
  sortKey,
  ...cells,
})

/** A table whose writes stay in the queue. */
function open(records: readonly GridRecord[] = [row('a', 'i1'), row('b', 'i2'), row('c', 'i3')]) {
  const reports: string[] = []
  const store = createGridStore('t', { onError: ({ step = '' }) => void reports.push(step) })
  store.setBase({ kind: 'setFields', fields: FIELDS })
  store.setBase({ kind: 'setRecords', records, truncated: false })
  const persistence = createMemoryPersistence()
  const journal = createOpJournal({ persistence, tableId: 't', clientId: 'c' })
  const recorder = createHistoryRecorder()
  const onLimitExceeded = vi.fn()
  const actions = createWriteActions({
    store,
    journal,
    recorder,
    tableId: 't',
    clientId: 'c',
    migrateValue,
    requestFlush: () => {},
    track: () => {},
    stored: () => {},
    untrack: recorder.forget,
    awaitSettled: async () => null,
    onLimitExceeded,
  })
  const history = createGridHistory({ recorder, unrecorded: actions.unrecorded })
  const requests = async () => (await journal.listAll()).map(entry => entry.request)
  const order = () =>
    store
      .snapshot()
      .allRecords.map(record => record.rowId)
      .join(' ')
  return { store, persistence, journal, actions, history, requests, order, reports, onLimitExceeded }
}

describe('rows', () => {
  test('a new row goes to the end, which is the server’s to fix', async () => {
    const { actions, requests, order } = open()
    const { rowId } = await actions.addRow({ x: 1 })
    expect(order()).toBe(`a b c ${rowId}`)
    expect((await requests())[0].body).toMatchObject({ rowId, data: { x: 1 } })
    expect((await requests())[0].body).not.toHaveProperty('sortKey')
  })

  test('a full table takes no more', async () => {
    const { actions, requests, onLimitExceeded } = open(
      Array.from({ length: MAX_TOTAL_ROWS }, (_, place) => row(`r${place}`)),
    )
    expect(await actions.addRow()).toMatchObject({ rowId: '', refused: 'rows' })
    expect(onLimitExceeded).toHaveBeenCalledWith({
      kind: 'rows',
      limit: MAX_TOTAL_ROWS,
      current: MAX_TOTAL_ROWS,
    })
    expect(await requests()).toEqual([])
  })

  test.each([
    ['to the top', 0, 'c a b', { afterRowId: 'a', sortKey: expect.any(String) }],
    ['between two others', 1, 'a c b', { beforeRowId: 'a', afterRowId: 'b', sortKey: expect.any(String) }],
    ['beyond the end', 9, 'a b c', { beforeRowId: 'b', sortKey: expect.any(String) }],
  ])('moves %s', async (_name, toIndex, after, body) => {
    const { actions, requests, order } = open()
    await actions.moveRow({ rowId: 'c', toIndex })
    expect(order()).toBe(after)
    expect((await requests())[0].body).toMatchObject(body)
  })

  test('moves among the rows that are shown, and names only the neighbours where they have no places', async () => {
    const { actions, requests, order, store } = open([
      row('a', 'i1', { x: 1 }),
      row('hidden', 'i1'),
      row('b', 'i1', { x: 1 }),
      row('c', 'i3', { x: 1 }),
    ])
    store.setViewConfig({ filter: { fieldId: 'x', operator: 'notEmpty' } })
    await actions.moveRow({ rowId: 'hidden', toIndex: 0 })
    await actions.moveRow({ rowId: 'c', toIndex: 1 })
    expect(order()).toBe('a c hidden b')
    expect((await requests()).map(({ body }) => body)).toMatchObject([{ beforeRowId: 'a', afterRowId: 'b' }])
    expect((await requests())[0].body).not.toHaveProperty('sortKey')
  })

  test('what can’t be stored disappears again, and is told', async () => {
    const { actions, store, journal, reports, history } = open()
    vi.spyOn(journal, 'append').mockRejectedValue(new GridQuotaExceededError(null))
    await expect(actions.updateCell({ rowId: 'a', fieldId: 'x', value: 1 })).rejects.toThrow()
    expect(store.getRecord('a')!.x).toBeUndefined()
    expect(reports).toEqual(['row/updateCells:quota'])
    expect(history.canUndo()).toBe(false)
  })
})

describe('columns', () => {
  test('a new name and type are a change and then a conversion of every cell', async () => {
    const { actions, requests, store } = open([row('a', 'i1', { x: ' 42 ' }), row('b', 'i2', { x: 'four' })])
    await actions.updateField(FIELDS[1], { name: 'Amount', uidt: 'NUMBER' })
    expect(await requests()).toMatchObject([
      { kind: 'field/update', body: { name: 'Amount' } },
      { kind: 'field/convert', body: { op: 'CONVERT', cells: [{ value: 42 }, { value: null }] } },
    ])
    expect(store.getField('x')).toMatchObject({ name: 'Amount', uidt: 'NUMBER' })
  })

  test('the primary column stays', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { actions, requests } = open()
    await actions.deleteField(FIELDS[0], 0)
    expect(warn).toHaveBeenCalled()
    expect(await requests()).toEqual([])
  })

  test('a view puts a new column beside its anchor and keeps the widths of the others', async () => {
    const { actions, persistence, store, requests } = open()
    const view = createViewStore(store, { viewId: 'v' })
    view.setColumns([{ fieldId: 'name' }, { fieldId: 'y', order: 1, width: 80 }, { fieldId: 'x', order: 2 }])
    const own = wrapFieldActions({ actions, persistence, tableId: 't' }, view)
    const { fieldId } = await own.addField({ name: 'new', uidt: 'NUMBER', anchorFieldId: 'y' })
    const shown = () => view.snapshot().fields.map(each => each.fieldId)
    expect(shown()).toEqual(['name', 'y', fieldId, 'x'])
    expect(view.getColumns()![1]).toMatchObject({ fieldId: 'y', width: 80 })
    expect((await requests()).at(-1)!.body).toMatchObject({ columnOrder: ['name', 'y', fieldId, 'x'] })
    vi.spyOn(actions, 'addField').mockRejectedValue(new Error('full'))
    await expect(own.addField({ name: '', uidt: 'NUMBER' })).rejects.toThrow('full')
    expect(shown()).toEqual(['name', 'y', fieldId, 'x'])
  })
})

describe('undo', () => {
  let table: ReturnType<typeof open>
  beforeEach(() => {
    table = open([row('a', 'i1', { x: 1, y: 1 }), row('b', 'i2', { x: 2 }), row('c', 'i3')])
  })

  test('takes back one’s own cells and leaves what others wrote since', async () => {
    const { actions, history, store } = table
    await actions.updateCells('a', { x: 'mine', y: 'mine' })
    store.applyRemote({ kind: 'setCells', rowId: 'a', values: { y: 'theirs' } })
    store.replacePendingCells(new Map([[1, { kind: 'setCells', rowId: 'a', values: { x: 'mine' } }]]))
    expect(await history.undo()).toEqual({ applied: 1, skipped: 1 })
    expect(store.getRecord('a')).toMatchObject({ x: 1, y: 'theirs' })
    await history.redo()
    expect(store.getRecord('a')).toMatchObject({ x: 'mine', y: 'theirs' })
  })

  test('a deleted row comes back with its cells and in its place, a deleted column with its cells', async () => {
    const { actions, history, store, order } = table
    await actions.deleteRow('b')
    await actions.deleteField(FIELDS[1], 1)
    expect(store.getRecord('a')).not.toHaveProperty('x')
    await history.undo()
    await history.undo()
    expect(order()).toBe('a b c')
    expect([store.getRecord('a')!.x, store.getRecord('b')!.x]).toEqual([1, 2])
    expect(store.snapshot().fields.map(each => each.fieldId)).toEqual(['name', 'x', 'y'])
  })

  test('a conversion is taken back under its own name', async () => {
    const { actions, history, store, requests } = table
    await actions.convertFieldType(FIELDS[1], 'NUMBER')
    await history.undo()
    await history.redo()
    const ops = (await requests()).map(({ body }) => ('convertId' in body ? [body.convertId, body.op] : []))
    const [[convertId]] = ops
    expect(ops).toEqual([
      [convertId, 'CONVERT'],
      [convertId, 'UNDO'],
      [convertId, 'REDO'],
    ])
    expect(store.getField('x')!.uidt).toBe('NUMBER')
  })

  test('readers hear once of a batch, and once of its undo, so that a large paste is painted once', async () => {
    const { actions, history, store } = table
    const shown: unknown[] = []
    store.subscribe(() => shown.push(['a', 'c'].map(rowId => store.getRecord(rowId)!.x)))
    await actions.batch('paste', async together => {
      for (const rowId of ['a', 'c']) await together.updateCell({ rowId, fieldId: 'x', value: 'p' })
    })
    await history.undo()
    expect(shown).toEqual([
      ['p', 'p'],
      [1, null],
    ])
  })

  test('a batch is one step; a hundred steps are kept; a new one ends what could be done again', async () => {
    const { actions, history, store } = table
    const write = (value: unknown) => actions.updateCell({ rowId: 'c', fieldId: 'x', value })
    await actions.batch('paste', async together => {
      await together.updateCell({ rowId: 'c', fieldId: 'x', value: 'p' })
      await together.updateCell({ rowId: 'c', fieldId: 'y', value: 'p' })
    })
    expect(history.peekLabels()).toEqual({ undo: 'paste' })
    await history.undo()
    expect(store.getRecord('c')).toMatchObject({ x: null, y: null })
    for (let count = 0; count <= 100; count++) await write(count)
    expect(history.canRedo()).toBe(false)
    while (history.canUndo()) await history.undo()
    expect(store.getRecord('c')!.x).toBe(0)
  })

  test('what somebody types while the table is set up, or a batch runs, is a step of its own', async () => {
    const { actions, history } = table
    const typed = (value: string) => actions.updateCell({ rowId: 'c', fieldId: 'x', value })
    await history.withoutRecording(async quiet => {
      await quiet.updateCell({ rowId: 'a', fieldId: 'x', value: 'set up' })
      await typed('one')
    })
    await actions.batch('paste', async together => {
      await typed('two')
      await together.updateCell({ rowId: 'a', fieldId: 'y', value: 'pasted' })
    })
    const undone: unknown[] = []
    while (history.canUndo()) {
      undone.push(history.peekLabels().undo)
      await history.undo()
    }
    expect(undone).toEqual(['paste', 'updateCell', 'updateCell'])
  })

  test('undo takes back what shows, also before it is stored', async () => {
    const { actions, history, store } = table
    const writes = ['one', 'two'].map(value => actions.updateCell({ rowId: 'c', fieldId: 'x', value }))
    await history.undo()
    expect(store.getRecord('c')!.x).toBe('one')
    await Promise.all(writes)
  })
})

const options = (...names: string[]) => ({
  colConfig: { options: names.map(name => ({ optionId: `id ${name}`, name, color: '' })) },
})

test.each([
  ['text to number', field('f'), field('f', 'NUMBER'), '1,200', 1200],
  ['words to number', field('f'), field('f', 'NUMBER'), '4 2', null],
  ['a long text to number', field('f', 'LONG_TEXT'), field('f', 'NUMBER'), '42', null],
  ['one kind of number to another', field('f', 'PERCENT'), field('f', 'NUMBER'), 0.45, 0.45],
  [
    'a moment to its day',
    field('f', 'DATETIME'),
    field('f', 'DATE'),
    new Date(2024, 0, 2, 23, 30).getTime(),
    Date.UTC(2024, 0, 2),
  ],
  ['number to text', field('f', 'NUMBER'), field('f'), 42, '42'],
  [
    'one option to several',
    field('f', 'SINGLE_SELECT', options('a')),
    field('f', 'MULTI_SELECT', options('a')),
    'id a',
    ['id a'],
  ],
  [
    'several options to the first that is known',
    field('f', 'MULTI_SELECT', options('a', 'b')),
    field('f', 'SINGLE_SELECT', options('b')),
    ['id a', 'id b'],
    'id b',
  ],
  ['files to text', field('f', 'ATTACHMENT'), field('f'), [{}], null],
  [
    'a typed date',
    field('f'),
    field('f', 'DATE', { colConfig: { dateFormat: 'DD/MM/YYYY' } }),
    '02/01/2024',
    Date.UTC(2024, 0, 2),
  ],
  ['a date as typing takes it', field('f'), field('f', 'DATE'), '2024年1月2日', Date.UTC(2024, 0, 2)],
  ['a date from a database', field('f'), field('f', 'DATE'), '2024-01-02 10:30:00.000', Date.UTC(2024, 0, 2)],
  [
    'a typed moment',
    field('f'),
    field('f', 'DATETIME'),
    '2024-01-02 13:30',
    new Date(2024, 0, 2, 13, 30).getTime(),
  ],
])('converts %s', (_name, before, after, value, expected) => {
  expect(migrateValue(before, after, value)).toEqual(expected)
})
