import { vglobal } from '@visactor/vtable/es/vrender'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { leaveKeysToInputMethod } from '../../../ui/keysWhileComposing.ts'
import { configureGrid, dispatchPresence, fieldOptions } from '../../core/index.ts'
import { createAttachmentField } from '../attachments/attachmentField.ts'
import { createPersonField } from '../cells/personField.ts'
import { loadPersons, toTextList } from '../cells/persons.ts'
import { showPersonCard } from '../cells/showPersonCard.tsx'
import { webPanels } from '../panels/webPanels.tsx'
import { GridToolbar } from '../surface/GridToolbar.tsx'
import { historyKeys } from '../surface/historyKeys.ts'
import { column, showTable } from '../testing/tableForTests.tsx'
import { SIZE } from '../tokens.ts'
import type { CellController } from './cellController.ts'

const people = (props: Parameters<typeof showTable>[2] = {}) =>
  showTable(
    [column('name'), column('size', 'NUMBER')],
    [{ name: 'a', size: 1 }, { name: 'b', size: 2 }, { name: 'c' }],
    props,
  )

function paste(text: string) {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
}

type Table = Awaited<ReturnType<typeof people>>

test.each<[string, (table: Table) => unknown]>([
  ['another cell', ({ click }) => click(0, 3)],
  ['another column', ({ click }) => click(1, 2)],
  ['a header', ({ click }) => click(1, 0)],
  ['"New row"', () => page.getByRole('button', { name: 'New row' }).click()],
  [
    'nothing, as its row is filtered out',
    ({ view }) => view.change({ query: { filter: { fieldId: 'size', operator: 'eq', value: 2 } } }),
  ],
])('what is typed stays in its cell when the next click meets %s', async (_name, leave) => {
  const table = await people()
  await table.click(0, 1)
  await userEvent.keyboard('typed')
  await leave(table)
  await expect.poll(() => table.values('name').slice(0, 3)).toEqual(['typed', 'b', 'c'])
})

test.each([
  ['Enter', '7{Enter}8{Enter}9{Enter}10', ['a', 'b', 'c', null, null], [1, 7, 8, 9, 10]],
  ['the arrow keys', '7{ArrowDown}8{ArrowDown}9{ArrowDown}10', ['a', 'b', 'c', null, null], [1, 7, 8, 9, 10]],
  ['Tab', '7{Tab}8{Tab}9{Tab}10{Tab}11{Tab}12', ['a', 'b', '8', '10', '12'], [1, 7, 9, 11, null]],
  [
    'all of them',
    '7{Enter}8{Enter}{ArrowLeft}d{Tab}9{ArrowDown}{ArrowDown}10',
    ['a', 'b', 'c', 'd', null],
    [1, 7, 8, 9, 10],
  ],
])('what is typed with %s goes on in new rows below the last one', async (_key, keys, names, sizes) => {
  const { click, values } = await people()
  await click(1, 2)
  await userEvent.keyboard(`${keys}{Enter}`)
  expect([values('name'), values('size')]).toEqual([names, sizes])
})

test.each<[string, (table: Table) => unknown]>([
  ['sorted', ({ view }) => view.change({ query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } })],
  ['searched', ({ view }) => view.preferences.patch({ search: 'c' })],
  ['filled by others, too', () => {}],
])('a list typed with Tab leaves the rows of a table alone that is %s', async (_what, arrange) => {
  const { click, session, values, view } = await people()
  await click(0, 3)
  await arrange({ view } as Table)
  await userEvent.keyboard('{ArrowDown}')
  for (const [name, size] of [
    ['1st{Tab}', '7{Enter}'],
    ['2nd{Tab}', '8{Tab}'],
    ['3rd{Tab}', '9{ArrowDown}{ArrowLeft}'],
    ['4th{Tab}', '{Enter}10{Enter}'],
    ['5th{Enter}', '6th{Enter}'],
  ]) {
    await userEvent.keyboard(name)
    await session.actions.addRow({ name: 'theirs' })
    await userEvent.keyboard(size)
  }
  const sizes = values('size')
  const rows = values('name').map((name, row) => `${name} ${sizes[row] ?? ''}`.trim())
  const own = rows.filter(row => row !== 'theirs')
  expect(own).toEqual(['a 1', 'b 2', 'c', '1st 7', '2nd 8', '3rd 9', '4th 10', '5th', '6th'])
})

test('each row of a list that is typed with Tab begins in the same column, also in rows that are there', async () => {
  const { click, values } = await people()
  await click(0, 1)
  await userEvent.keyboard('d{Tab}4{Enter}e{Tab}5{Enter}f{Tab}6{Enter}g{Tab}7{Enter}')
  expect([values('name'), values('size')]).toEqual([
    ['d', 'e', 'f', 'g'],
    [4, 5, 6, 7],
  ])
  // Whoever leaves that way goes on below where they write.
  await click(0, 1)
  await userEvent.keyboard('{Tab}{ArrowLeft}{ArrowRight}8{Enter}9{Enter}')
  expect(values('size')).toEqual([8, 9, 6, 7])
})

test('a list goes on below a row that "New row" has made, wherever that is sorted', async () => {
  const { view, values } = await people()
  await view.change({ query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } })
  await page.getByRole('button', { name: 'New row' }).click()
  await userEvent.keyboard('1st{Tab}7{Enter}2nd{Enter}')
  expect([values('name'), values('size')]).toEqual([
    ['a', 'b', 'c', '1st', '2nd'],
    [1, 2, null, 7, null],
  ])
})

test('a row begins with what is typed below the last one, and goes with one undo', async () => {
  const { click, session, values, view } = await people()
  await view.change({ query: { sorts: [{ fieldId: 'name', direction: 'desc' }] } })
  await click(0, 3)
  await userEvent.keyboard('{ArrowDown}{Enter}{Enter}x{Escape}{Delete}')
  expect(values('name')).toEqual(['a', 'b', 'c'])
  const line = document.querySelector('.grid-cell-input')!
  expect(line.getBoundingClientRect().top).toBeGreaterThan(
    document.querySelector('.grid-canvas')!.getBoundingClientRect().bottom - 2,
  )
  await userEvent.keyboard('z{Enter}')
  // A colleague adds one, too.
  await session.actions.addRow({ name: 'y' })
  await userEvent.keyboard('x{Enter}')
  expect(values('name')).toEqual(['a', 'b', 'c', 'z', 'y', 'x'])
  const undo = historyKeys(session)
  document.addEventListener('keydown', undo)
  onTestFinished(() => document.removeEventListener('keydown', undo))
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  await expect.poll(() => values('name')).toEqual(['a', 'b', 'c', 'z', 'y'])
})

test('a table without rows gets one from what is typed, once its rows are deleted and by Tab', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { canvas, click, position, session, values } = await people()
  await click(0, 1)
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}')
  await canvas.click({ position: position(0, 2), button: 'right' })
  // Without a host, texts are called by their keys.
  await page.getByRole('menuitem', { name: 'delete.rows' }).click()
  await expect.poll(() => values('name')).toEqual([])
  await userEvent.keyboard('first{Enter}')
  expect(values('name')).toEqual(['first'])
  await session.history.undo()
  await userEvent.keyboard('{Escape}{Tab}{Shift>}{Tab}{/Shift}{Tab}7{Enter}')
  expect(values('size')).toEqual([7])
})

test('a row begins with what is chosen below the last one, once it is chosen', async () => {
  const fields = [
    column('name'),
    column('state', 'SINGLE_SELECT', ['open', 'done']),
    column('topics', 'MULTI_SELECT', ['risk']),
    column('isPaid', 'CHECKBOX'),
  ]
  const { click, session, values } = await showTable(fields, [{ name: 'a' }])
  await click(1, 1)
  await userEvent.keyboard('{ArrowDown}zz{Escape}{Enter}{Escape}')
  await userEvent.keyboard('{ArrowRight}risk{Enter}{Backspace}{Escape}{ArrowLeft}')
  expect(values('state')).toEqual([null])
  for (const key of ['Enter', 'Shift>}{Tab}{/Shift']) {
    await userEvent.keyboard(`done{${key}}`)
    expect(values('state')).toEqual([null, 'done'])
    await session.history.undo()
    expect(values('state')).toEqual([null])
  }
  await userEvent.keyboard('typed anew{Tab}')
  expect(values('name')).toEqual(['a', 'typed anew'])
  await session.history.undo()

  await userEvent.keyboard('done{Enter}open{Enter}new{Enter}newer{Enter}')
  const names = () => {
    const options = fieldOptions(session.store.getField('state')!)
    return values('state').map(id => options.find(option => option.optionId === id)?.name)
  }
  expect(names()).toEqual([undefined, 'done', 'open', 'new', 'newer'])
  await session.history.undo()
  expect(names()).toEqual([undefined, 'done', 'open', 'new'])
  await session.history.redo()
  await userEvent.keyboard('done{Tab}risk{Tab} {ArrowDown} {ArrowLeft}{ArrowLeft}{ArrowLeft}b{Enter}')
  expect(names()).toEqual([undefined, 'done', 'open', 'new', 'newer', 'done', undefined])
  expect(values('topics').slice(5)).toEqual([['risk'], null])
  expect(values('isPaid').slice(5)).toEqual([true, true])
  expect(values('name').slice(5)).toEqual([null, 'b'])
})

test.each([
  ['typed', 'new', 'name', 'new'],
  ['chosen', '{ArrowRight}{Enter}ri{Enter}', 'topics', ['risk']],
])('a row keeps what is %s below the last one when the table closes', async (_how, keys, changed, value) => {
  const fields = [column('name'), column('topics', 'MULTI_SELECT', ['risk'])]
  const { click, rendered, values } = await showTable(fields, [{ name: 'a' }])
  const next = await people()
  await click(0, 1)
  await userEvent.keyboard(`{ArrowDown}${keys}`)
  await rendered.unmount()
  expect(values(changed)[1]).toEqual(value)
  await next.click(0, 1)
  await userEvent.keyboard('other{Enter}')
  expect(next.values('name')).toEqual(['other', 'b', 'c'])
})

test('the keyboard of a phone stays for whoever types a list', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  onTestFinished(() => void vi.restoreAllMocks())
  const { click, values } = await people()
  await click(0, 3)
  const field = document.querySelector<HTMLElement>('.grid-cell-input')!
  for (const letters of ['!', 'd', 'e']) {
    expect(field.inputMode).toBe('text')
    await userEvent.keyboard(`${letters}{Enter}`)
  }
  // Phones compose each word. The first letter may be a wrong one.
  for (const text of ['x', ''])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: 0, selectionEnd: 0 })
  expect(field.inputMode).toBe('text')
  expect(values('name')).toEqual(['a', 'b', 'c!', 'd', 'e'])
})

test('undo in a cell ends where its edit began, and redo brings nothing that was typed elsewhere', async () => {
  const { canvas, click, position, values } = await people()
  await click(0, 1)
  await userEvent.keyboard('Ada{Enter}Ben{Enter}')
  await canvas.dblClick({ position: position(0, 1) })
  await userEvent.keyboard('!{ControlOrMeta>}zzz{Shift>}zzz{/Shift}{/ControlOrMeta}{Enter}')
  expect(values('name')).toEqual(['Ada!', 'Ben', 'c'])
  // What was deleted in the same edit comes back.
  await click(0, 3)
  await userEvent.keyboard(
    '{Delete}{Enter}Cleo{ControlOrMeta>}a{/ControlOrMeta}{Delete}{ControlOrMeta>}z{/ControlOrMeta}{Enter}',
  )
  expect(values('name')).toEqual(['Ada!', 'Ben', 'Cleo'])
})

test('undo in a field beside the table leaves the selected cell alone', async () => {
  const { click, values } = await people()
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  await click(0, 1)
  await userEvent.keyboard('typed{Enter}')
  field.focus()
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  expect(document.activeElement).toBe(field)
  await click(1, 3)
  expect(values('name')).toEqual(['typed', 'b', 'c'])
})

test('whoever has dragged a row is in the table, and undo belongs to it', async () => {
  configureGrid({ rowDragEnabled: true })
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => {
    configureGrid({ rowDragEnabled: undefined })
    field.remove()
  })
  const { canvas, position, rendered, values } = await people()
  // The handle is in the page's margin.
  rendered.container.style.marginInlineStart = '60px'
  field.focus()
  await canvas.hover({ position: position(0, 3) })
  const handle = page.getByRole('button', { name: 'Drag to move' })
  await handle.dropTo(canvas, { targetPosition: position(0, 1), steps: 5 })
  await expect.poll(() => values('name')).toEqual(['c', 'a', 'b'])
  expect(document.activeElement).toBe(document.querySelector('.grid-cell-input'))
})

test('cells of a spreadsheet are pasted as such from a cell with files on, not as the picture that comes with them', async () => {
  const upload = vi.fn()
  configureGrid({
    fields: { ATTACHMENT: createAttachmentField({ maxFiles: 9, maxFileSize: 9, upload }) },
  })
  onTestFinished(() => configureGrid({ fields: {} }))
  const { click, values } = await showTable(
    [column('name'), column('files', 'ATTACHMENT'), column('note')],
    [{}],
  )
  await click(0, 1)
  await userEvent.keyboard('{ArrowRight}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<table><tr><td>Rent</td><td>1200</td></tr></table>')
  clipboardData.items.add(new File([], 'image.png', { type: 'image/png' }))
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await expect.poll(() => values('note')).toEqual(['1200'])
  expect(upload).not.toHaveBeenCalled()
})

test('new and pasted rows get what the filter asks for, or stay in sight until somebody leaves them or sets another filter', async () => {
  const state = column('state', 'SINGLE_SELECT', ['open', 'done'])
  const { click, view, values } = await showTable([column('name'), state], [{ name: 'bug 1', state: 'open' }])
  const shown = () => view.store.snapshot().records.map(record => record.name ?? null)
  await view.change({ query: { filter: { fieldId: 'state', operator: 'eq', value: 'open' } } })
  await page.getByRole('button', { name: 'New row' }).click()
  await userEvent.keyboard('bug 2{Enter}')
  await click(0, 2)
  paste('bug 2\topen\nbug 3\t\nidea')
  await expect.poll(shown).toEqual(['bug 1', 'bug 2', 'bug 3', 'idea'])
  expect(values('state')).toEqual(['open', 'open', 'open', 'open'])

  await view.change({ query: { filter: { fieldId: 'name', operator: 'contains', value: 'bug' } } })
  expect(shown()).toEqual(['bug 1', 'bug 2', 'bug 3'])
  await click(0, 3)
  paste('bug 3\nplan\nwish')
  await expect.poll(shown).toEqual(['bug 1', 'bug 2', 'bug 3', 'plan', 'wish'])
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(shown()).toHaveLength(5)
  await click(0, 1)
  await expect.poll(shown).toEqual(['bug 1', 'bug 2', 'bug 3'])
})

test('a cell that is pasted below the last row begins one, and rows that are pasted there follow each other', async () => {
  const { click, values } = await people()
  await click(0, 3)
  await userEvent.keyboard('{ArrowDown}')
  paste('d')
  await expect.poll(() => values('name')).toHaveLength(4)
  await userEvent.keyboard('{Tab}4{Enter}')
  await page.getByRole('button', { name: 'New row' }).click()
  paste('e\nf')
  await expect.poll(() => values('name')).toHaveLength(6)
  await userEvent.keyboard('{Tab}5{Enter}6{Enter}')
  expect([values('name'), values('size')]).toEqual([
    ['a', 'b', 'c', 'd', 'e', 'f'],
    [1, 2, null, 4, 5, 6],
  ])
})

test('a list is pasted name by name with numbers beside them, also into rows that are there', async () => {
  const { click, session, values } = await people()
  await click(0, 2)
  for (const [name, size] of ['d4', 'e5', 'f6']) {
    paste(name)
    await expect.poll(() => values('name')).toContain(name)
    await userEvent.keyboard(`{Tab}${size}{Enter}`)
  }
  // Whoever takes back what they pasted goes on in the empty row.
  paste('g')
  await expect.poll(() => values('name')).toHaveLength(5)
  await session.history.undo()
  await expect.poll(() => values('name')).toHaveLength(4)
  await userEvent.keyboard('{Tab}7{Enter}')
  expect([values('name'), values('size')]).toEqual([
    ['a', 'd', 'e', 'f', null],
    [1, 4, 5, 6, 7],
  ])
})

test('a list below the last row is typed and pasted by turns', async () => {
  const { click, values } = await people()
  await click(0, 3)
  await userEvent.keyboard('{ArrowDown}d{Enter}')
  paste('e')
  await expect.poll(() => values('name')).toHaveLength(5)
  await userEvent.keyboard('{Enter}f{Enter}')
  paste('g')
  await expect.poll(() => values('name')).toHaveLength(7)
  paste('h')
  await expect.poll(() => values('name')).toHaveLength(8)
  expect(values('name')).toEqual(['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'])
})

test('rows that no longer fit the filter keep their order while a colleague takes away one above', async () => {
  const { click, session, view, values } = await people()
  await view.change({ query: { filter: { fieldId: 'size', operator: 'neq', value: 9 } } })
  await click(1, 2)
  await userEvent.keyboard('9{Enter}9')
  await session.actions.deleteRow('r1')
  await userEvent.keyboard('{Enter}7{Enter}')
  expect(values('size')).toEqual([9, 9, 7])
})

test('a row that no longer fits the filter can be clicked and corrected', async () => {
  const { click, view, values } = await people()
  await view.change({ query: { filter: { fieldId: 'size', operator: 'neq', value: 9 } } })
  await click(1, 1)
  await userEvent.keyboard('9{Enter}9{Enter}')
  await click(1, 1)
  await userEvent.keyboard('8{Enter}')
  expect(values('size')).toEqual([8, 9, null])
})

test('the native app shows a filter in its own panel, also from its chip', async () => {
  const filter = vi.fn(() => () => {})
  configureGrid({ panels: { valueInputKinds: [], filter } })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { view, session } = await people()
  await view.change({ query: { filter: { fieldId: 'size', operator: 'eq', value: 2 } } })
  await render(<GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />)
  await page.getByRole('button', { name: /^size / }).click()
  expect(filter).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('an open row leads to its neighbours, also when it has just left the view', async () => {
  await page.viewport(1200, 700)
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const rows = ['a', 'b', 'c', 'd'].map(name => ({ name, size: 1 }))
  const { canvas, position, view } = await showTable([column('name'), column('size', 'NUMBER')], rows)
  await view.change({ query: { filter: { fieldId: 'size', operator: 'eq', value: 1 } } })
  await canvas.hover({ position: position(0, 3) })
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  const title = page.getByPlaceholder('Untitled')
  for (const [button, name] of [
    ['Next row', 'd'],
    ['Previous row', 'b'],
  ]) {
    await page.getByRole('textbox', { name: 'size' }).fill('2')
    await page.getByRole('button', { name: button }).click()
    await expect.element(title).toHaveValue(name)
  }
  await userEvent.keyboard('{Escape}')
})

test('"New row" makes none while a cell holds what does not fit it', async () => {
  const { click, values } = await people()
  await click(1, 1)
  await userEvent.keyboard('many{Enter}')
  await page.getByRole('button', { name: 'New row' }).click()
  await userEvent.keyboard('{Backspace}{Backspace}{Backspace}{Backspace}7{Enter}')
  expect(values('size')).toEqual([7, 2, null])
})

test('Tab leads through the cells and out of the table, and so does Escape', async () => {
  const { values } = await people()
  await userEvent.keyboard('{Tab}1{Tab}11{Tab}2{Tab}22{Tab}3{Tab}')
  await expect.element(page.getByLabelText('3, size')).toHaveFocus()
  await userEvent.keyboard('33{Tab}{Tab}{Tab}')
  expect([values('name'), values('size')]).toEqual([
    ['1', '2', '3'],
    [11, 22, 33],
  ])
  await expect.element(page.getByRole('button', { name: 'New row' })).toHaveFocus()
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{Tab}{Tab}{/Shift}')
  await expect.element(page.getByLabelText('name, 3')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(document.body)
  expect(page.getByLabelText('name, 3').query()).toBeNull()
  await userEvent.keyboard('{Tab}{Shift>}{Tab}{/Shift}')
  await expect.element(page.getByLabelText('name, 3')).toHaveFocus()
})

test.each<[string, (table: Table) => unknown]>([
  [
    'filter',
    ({ view }) => view.change({ query: { filter: { fieldId: 'name', operator: 'neq', value: 'x' } } }),
  ],
  ['search', ({ view }) => view.preferences.patch({ search: 'a' })],
])('Tab leads on in a row that no longer fits the %s, until somebody leaves it', async (_what, narrow) => {
  const table = await people()
  const { view, click, values } = table
  for (const rowId of ['r2', 'r3']) await view.actions.updateCells(rowId, { name: `a ${rowId}` })
  await click(0, 2)
  await narrow(table)
  const shown = () => view.store.snapshot().records.map(record => record.rowId)
  await userEvent.keyboard('x{Tab}7')
  expect(shown()).toEqual(['r1', 'r2', 'r3'])
  await userEvent.keyboard('{Enter}')
  expect(shown()).toHaveLength(3)
  document.body.click()
  await expect.poll(shown).toEqual(['r1', 'r3'])
  expect(values('size')).toEqual([1, 7, null])
})

test('rows stay where they are while somebody fills them in with the keys, and are sorted then', async () => {
  const { click, view, values } = await people()
  await view.change({ query: { sorts: [{ fieldId: 'size', direction: 'asc' }] } })
  await click(1, 1)
  await userEvent.keyboard('9{Enter}8{Enter}7{Enter}6{Enter}')
  expect([values('name'), values('size')]).toEqual([
    ['a', 'b', 'c', null],
    [9, 8, 7, 6],
  ])
  await click(1, 2)
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}{Delete}5{Enter}')
  expect(values('size')).toEqual([9, 5, null, 6])
  document.body.click()
  await expect.poll(() => view.store.snapshot().records.map(record => record.size)).toEqual([5, 6, 9, null])
})

test('cells can be selected by mouse right after a row that is sorted elsewhere was filled in', async () => {
  const { canvas, click, position, view, values } = await people()
  await view.change({ query: { sorts: [{ fieldId: 'size', direction: 'asc' }] } })
  await click(1, 1)
  await userEvent.keyboard('9{Enter}')
  await canvas.click({ position: position(1, 3), modifiers: ['Shift'] })
  await userEvent.keyboard('{Delete}7{Enter}')
  expect(values('size')).toEqual([9, 7, null])
})

test('the page scrolls with whoever goes through a table by keyboard', async () => {
  const { canvas, click } = await showTable([column('name')], Array(12).fill({ name: 'a' }))
  const page = canvas.element().closest<HTMLElement>('body > *')!
  Object.assign(page.style, { height: '200px', overflow: 'auto' })
  await click(0, 1)
  const isSeen = () => {
    const [cell, { top, bottom }] = [document.activeElement!, page].map(each => each.getBoundingClientRect())
    return cell.top >= top && cell.bottom <= bottom
  }
  for (const keys of ['{ArrowDown}'.repeat(9), '{ArrowUp}'.repeat(9)]) {
    await userEvent.keyboard(keys)
    expect(isSeen()).toBe(true)
  }
})

test('a column goes where it is dropped, also before the browser has told of the movement', async () => {
  await page.viewport(900, 600)
  const { canvas, position, view } = await showTable([column('name'), column('a'), column('b')], [{}])
  const target = canvas.element().querySelector('canvas')!
  const { left, top } = target.getBoundingClientRect()
  const at = (type: string, col: number) => {
    const { x, y } = position(col, 0)
    const place = { clientX: left + x, clientY: top + y, buttons: type === 'pointerup' ? 0 : 1 }
    target.dispatchEvent(
      new PointerEvent(type, { ...place, bubbles: true, pointerType: 'mouse', isPrimary: true }),
    )
  }
  const order = () => view.store.snapshot().fields.map(field => field.name)
  await canvas.hover({ position: position(2, 0) })
  at('pointerdown', 2)
  at('pointerup', 1)
  await expect.poll(order).toEqual(['name', 'b', 'a'])
})

test('a person is shown with their whole name while the pointer rests on them', async () => {
  const load = async () => [{ id: 'anna', name: 'Anna Lindqvist' }]
  configureGrid({ fields: { USER: createPersonField({ load, hover: showPersonCard }) } })
  const { canvas, position } = await showTable([column('name'), column('who', 'USER')], [{ who: 'anna' }])
  await loadPersons()
  const { y } = position(1, 1)
  // A table that is still laid out ends the hover.
  await vi.waitFor(async () => {
    await canvas.hover({ position: position(0, 1) })
    await canvas.hover({ position: { x: SIZE.colWidth + SIZE.paddingL + SIZE.avatar / 2, y } })
    await expect.element(page.getByText('Anna Lindqvist'), { timeout: 2000 }).toBeVisible()
  }, 10_000)
  await canvas.hover({ position: position(0, 1) })
  await expect.element(page.getByText('Anna Lindqvist')).not.toBeInTheDocument()
})

test('the arrow keys go on in the table once a panel has closed, and its button closes it, too', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { click, view, session, values } = await people()
  await render(<GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />)
  const panel = page.getByRole('dialog')
  for (const name of ['Filter', 'Sort', 'Group']) {
    const button = page.getByRole('button', { name, exact: true })
    for (const close of [() => userEvent.keyboard('{Escape}'), () => button.click()]) {
      await click(1, 1)
      await button.click()
      await expect.element(panel).toBeVisible()
      await close()
      await expect.element(panel).not.toBeInTheDocument()
      await userEvent.keyboard('{ArrowLeft}{ArrowDown}')
      await expect.element(page.getByLabelText('name, b')).toHaveFocus()
    }
  }
  await click(0, 2)
  await page.getByRole('button', { name: 'Search' }).click()
  await userEvent.keyboard('b{Escape}')
  await expect.element(page.getByLabelText('name, b')).toHaveFocus()
  await click(1, 0)
  const columnName = page.getByLabelText('Column name')
  await expect.element(columnName).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(columnName).not.toBeInTheDocument()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}22{Enter}')
  expect(values('size')).toEqual([1, 22, null])
})

test.each<[string, (table: Table) => Promise<unknown>, string, unknown[]]>([
  ['the menu of a column', ({ click }) => click(1, 0), 'size', [7, 2, null]],
  [
    'a row in full',
    async ({ canvas, position }) => {
      await canvas.hover({ position: position(0, 2) })
      await page.getByRole('button', { name: 'Open', exact: true }).click()
    },
    'name',
    ['a', '7', 'c'],
  ],
])('letters replace nothing once %s has closed, and the arrow keys begin there', async (...args) => {
  const [, open, changed, expected] = args
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const table = await people()
  const before = [table.values('name'), table.values('size')]
  // Also when a cell was selected before, elsewhere.
  for (const selectBefore of [() => {}, () => table.click(0, 3)]) {
    await selectBefore()
    await open(table)
    const panel = page.elementLocator(document.body).getByRole('textbox').first()
    await expect.element(panel).toBeVisible()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.elementLocator(document.querySelector('.grid-cell-input')!)).toHaveFocus()
    await userEvent.keyboard('x{Enter}{Delete}')
    expect([table.values('name'), table.values('size')]).toEqual(before)
  }
  await userEvent.keyboard('{ArrowDown}7{Enter}')
  expect(table.values(changed)).toEqual(expected)
})

test('a column that is added behind the others leaves the "+" in sight', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  await page.viewport(500, 600)
  const controller: { current: CellController | null } = { current: null }
  const { canvas, view } = await people({ controller })
  await canvas.click({ position: { x: 2 * SIZE.colWidth + 16, y: SIZE.headerHeight / 2 } })
  await page.getByRole('menuitem', { name: 'singlelinetext' }).click()
  await expect.poll(() => view.store.snapshot().fields).toHaveLength(3)
  await expect.poll(() => controller.current!.grid.headerAnchor().rect()!.width).toBeGreaterThan(0)
})

test.each([
  ['behind the others', 2, 16, []],
  ['beside another one', 1, SIZE.colWidth / 2, ['Insert right']],
])('what is typed after a column was added %s goes into it', async (_where, col, left, entries) => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  await page.viewport(900, 600)
  const { canvas, click, values, view } = await people()
  await click(0, 2)
  await canvas.click({ position: { x: col * SIZE.colWidth + left, y: SIZE.headerHeight / 2 } })
  // Without a host, types are called by the keys of their texts.
  for (const name of [...entries, 'singlelinetext']) await page.getByRole('menuitem', { name }).click()
  await expect.element(page.getByLabelText(/^a, /)).toHaveFocus()
  await userEvent.keyboard('new{Enter}')
  expect(values('name')).toEqual(['a', 'b', 'c'])
  expect(values(view.store.snapshot().fields[2].fieldId)).toEqual(['new', null, null])
})

test('what is typed in the menu of a column is its new name, and the menu of rows names all that it deletes', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { canvas, click, position, session, values } = await people()
  await click(1, 0)
  await expect.element(page.getByLabelText('Column name')).toHaveFocus()
  await userEvent.keyboard('Value{Enter}')
  expect(session.store.getField('size')!.name).toBe('Value')

  await click(0, 1)
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  await canvas.click({ position: position(0, 2), button: 'right' })
  // Without a host, texts are called by their keys.
  await page.getByRole('menuitem', { name: 'delete.rows' }).click()
  await expect.poll(() => values('name')).toEqual(['c'])
  await canvas.click({ position: position(0, 1), button: 'right' })
  await expect.element(page.getByRole('menuitem', { name: /delete.row$/ })).toBeVisible()
})

test.each<[string, (table: Table) => Promise<unknown>, unknown[]]>([
  [
    'click',
    async ({ click }) => {
      await click(1, 2)
      await userEvent.keyboard('9{Enter}')
    },
    [1, 9, null],
  ],
  [
    'double click',
    async ({ canvas, position }) => {
      await canvas.dblClick({ position: position(1, 2) })
      await userEvent.keyboard('9{Enter}')
    },
    [1, 29, null],
  ],
  [
    'right click',
    async ({ canvas, position }) => {
      await canvas.click({ position: position(1, 2), button: 'right' })
      await page.getByRole('menuitem', { name: /delete.row$/ }).click()
    },
    [1, null],
  ],
  [
    'click on "Open"',
    async ({ canvas, position }) => {
      await canvas.hover({ position: position(0, 2) })
      await page.getByRole('button', { name: 'Open', exact: true }).click()
      await page.getByRole('textbox', { name: 'size' }).fill('29')
      await userEvent.keyboard('{Escape}')
    },
    [1, 29, null],
  ],
])(
  'a %s means the row under it, also when it stores a text that sorts the rows anew',
  async (_name, press, sizes) => {
    configureGrid({ panels: webPanels })
    onTestFinished(() => configureGrid({ panels: undefined }))
    const table = await people()
    await table.view.change({ query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } })
    await table.click(0, 1)
    await userEvent.keyboard('z')
    await press(table)
    await expect.poll(() => table.values('size')).toEqual(sizes)
  },
)

test('cells that are selected by dragging can be cleared with the keyboard', async () => {
  const { canvas, position, values } = await people()
  await canvas.dropTo(canvas, { sourcePosition: position(0, 1), targetPosition: position(0, 2), steps: 5 })
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => values('name')).toEqual([null, null, 'c'])
})

test.each<[string, (table: Table) => unknown, string[]]>([
  ['a click', ({ click }) => click(0, 2), ['a', 'new', 'c']],
  ['an arrow key', () => userEvent.keyboard('{ArrowDown}'), ['a', 'new', 'c']],
  ['Enter', () => userEvent.keyboard('first{Enter}'), ['first', 'new', 'c']],
  [
    'a click after one with Shift',
    async ({ canvas, click, position }) => {
      await canvas.click({ position: position(0, 2), modifiers: ['Shift'] })
      await click(0, 2)
    },
    ['a', 'new', 'c'],
  ],
])('%s leads from a range to its last cell, and so do the next letters', async (_name, lead, expected) => {
  const table = await people()
  await table.click(0, 1)
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  await lead(table)
  await userEvent.keyboard('new{Enter}')
  expect(table.values('name')).toEqual(expected)
})

test('a selection ends when rows that nobody selected come between its ends, and the keys go on at its beginning', async () => {
  const rows = ['a', 'b', 'c'].map((name, place) => ({ name, size: place }))
  const { click, session, values, view } = await showTable([column('name'), column('size', 'NUMBER')], rows)
  const shown = () => view.store.snapshot().records.map(record => record.name ?? null)
  await view.change({ query: { sorts: [{ fieldId: 'size', direction: 'asc' }] } })
  await click(0, 1)
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  await session.actions.updateCells(session.store.snapshot().records[0].rowId, { size: 9 })
  await expect.poll(shown).toEqual(['b', 'c', 'a'])
  await userEvent.keyboard('{Delete}{ArrowDown}new{Enter}')
  await expect.poll(() => values('name')).toEqual(['new', 'b', 'c'])
})

test('the second click on a cell edits its text, the first one after another cell selects it', async () => {
  const { click, values } = await people()
  await click(0, 1)
  await userEvent.keyboard('new{Enter}')
  await click(0, 1)
  await userEvent.keyboard('newer{Enter}')
  await click(0, 1)
  await click(0, 1)
  await userEvent.keyboard('!{Enter}')
  expect(values('name')).toEqual(['newer!', 'b', 'c'])
})

test.each([
  ['another window', () => dispatchEvent(new FocusEvent('blur'))],
  ['the page around the table', () => document.body.click()],
])('after a look into %s, the first click on the selected cell opens nothing', async (_where, leave) => {
  const { click, values } = await people()
  await click(0, 1)
  leave()
  await click(0, 1)
  await userEvent.keyboard('new{Enter}')
  expect(values('name')).toEqual(['new', 'b', 'c'])
})

test.each(['with several words', 'and https://a.test'])(
  'a double click on the selected text "%s" edits it at its end',
  async text => {
    const { canvas, click, position, values } = await showTable(
      [column('name'), column('notes')],
      [{ notes: text }],
    )
    await click(1, 1)
    await canvas.dblClick({ position: position(1, 1) })
    await userEvent.keyboard('!{Tab}')
    expect(values('notes')).toEqual([`${text}!`])
  },
)

test('whoever opens the options of a cell with a double click can search them', async () => {
  const fields = [column('name'), column('state', 'SINGLE_SELECT', ['open', 'done'])]
  const { canvas, position, values } = await showTable(fields, [{}])
  await canvas.dblClick({ position: position(1, 1) })
  await userEvent.keyboard('do{Enter}')
  await expect.poll(() => values('state')).toEqual(['done'])
})

test('new options are chosen, however soon their editors close', async () => {
  const { click, values, session } = await showTable(
    [column('name'), column('state', 'SINGLE_SELECT', ['old']), column('tags', 'MULTI_SELECT', ['old'])],
    [{ state: 'old', tags: ['old'] }],
  )
  await click(1, 1)
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('new{Enter}{Tab}{Enter}')
  await userEvent.keyboard('new{Enter}newer{Enter}{Enter}')
  const names = (fieldId: string) => {
    const options = fieldOptions(session.store.getField(fieldId)!)
    return toTextList(values(fieldId)[0]).map(id => options.find(({ optionId }) => optionId === id)?.name)
  }
  await expect.poll(() => names('tags')).toEqual(['old', 'new', 'newer'])
  expect(names('state')).toEqual(['new'])
})

test('letters search what a cell can hold, and the keys lead on as from a text', async () => {
  const load = async () =>
    ['Ruben', 'Anna Berg', 'Anna Lind', 'Benita', 'Ben'].map(name => ({ id: name, name }))
  configureGrid({ fields: { USER: createPersonField({ load, hover: showPersonCard }) } })
  await loadPersons()
  await page.viewport(1200, 700)
  const { click, values, session } = await showTable(
    [
      column('name'),
      column('state', 'SINGLE_SELECT', ['do later', 'Not done', 'Done']),
      column('tags', 'MULTI_SELECT', ['red', 'blue']),
      column('who', 'USER'),
    ],
    [{ state: 'Done' }, { state: 'Done' }, {}],
  )
  await click(1, 1)
  await userEvent.keyboard('later{Enter}done{Enter}Not done{Enter}don{Enter}')
  await click(2, 1)
  await userEvent.keyboard('bl{Enter}red{Enter}{Tab}anna l{Enter}')
  await userEvent.keyboard('{Tab}ben{Shift>}{Tab}{/Shift}blue{Tab}')
  const names = fieldOptions(session.store.getField('state')!).map(option => option.name)
  expect(names).toEqual(['do later', 'Not done', 'Done', 'later'])
  const { optionId } = fieldOptions(session.store.getField('state')!)[3]
  expect(values('state')).toEqual([optionId, 'Done', 'Not done', 'Done'])
  expect(values('tags')).toEqual([['blue', 'red'], ['blue'], null, null])
  expect(values('who')).toEqual([['Anna Lind'], ['Ben'], null, null])

  // Whoever takes somebody out goes on with another name.
  await click(3, 1)
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Delete: Anna Lind' }).click()
  await userEvent.keyboard('rub{Enter}')
  expect(values('who')[0]).toEqual(['Ruben'])
})

test.each(['Untitled', 'Empty'])('an open row keeps the lines of its name in "%s"', async field => {
  configureGrid({ panels: webPanels })
  const { canvas, position, values } = await showTable([column('name')], [{ name: 'one\ntwo' }])
  await canvas.hover({ position: position(0, 1) })
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByPlaceholder(field).fill('one\ntwo!')
  await userEvent.keyboard('{Enter}{Escape}')
  expect(values('name')).toEqual(['one\ntwo!'])
})

test('an open row shows its texts in full where fields do not grow by themselves', async () => {
  configureGrid({ panels: webPanels })
  const style = document.head.appendChild(document.createElement('style'))
  onTestFinished(() => style.remove())
  style.textContent = 'textarea { field-sizing: fixed !important }'
  const name = 'Bring the long ropes. '.repeat(4)
  const { canvas, position } = await showTable([column('name')], [{ name }])
  await canvas.hover({ position: position(0, 1) })
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  const fields = page.getByRole('dialog').getByRole('textbox')
  const hidden = () => fields.elements().map(field => field.scrollHeight - field.clientHeight)
  expect(hidden()).toEqual([0, 0])
  await fields.last().fill(name.repeat(2))
  expect(hidden()).toEqual([0, 0])
  await userEvent.keyboard('{Escape}')
})

test('Alt+Enter begins a new line in a text, and so does it in one with links', async () => {
  const { click, values } = await showTable([column('name'), column('notes')], [{ notes: 'https://a.test' }])
  await click(0, 1)
  await userEvent.keyboard('one{Alt>}{Enter}{/Alt}two{Tab}{Enter}')
  await userEvent.keyboard('{Alt>}{Enter}{/Alt}two{Tab}')
  expect([values('name'), values('notes')]).toEqual([['one\ntwo'], ['https://a.test\ntwo']])
})

test('the next click on a cell whose calendar is open closes it', async () => {
  const { canvas, click, position } = await showTable([column('name'), column('due', 'DATE')], [{}])
  await canvas.dblClick({ position: position(1, 1) })
  const calendar = page.getByRole('dialog', { name: 'due' })
  await expect.element(calendar).toBeVisible()
  await click(1, 1)
  await expect.element(calendar).not.toBeInTheDocument()
})

test('a date can be typed on its cell, and one that is none stays open', async () => {
  const { click, values } = await showTable([column('name'), column('due', 'DATE')], [{}, {}, {}])
  await click(1, 1)
  await userEvent.keyboard('2025-04-01{Enter}2025/4/2{Enter}2025-02-30{Enter}')
  expect(values('due')).toEqual([Date.UTC(2025, 3, 1), Date.UTC(2025, 3, 2), null])
  await expect.element(page.getByLabelText('due')).toHaveAttribute('aria-invalid', 'true')
  await userEvent.keyboard('{Backspace}{Backspace}28{Enter}')
  expect(values('due')[2]).toBe(Date.UTC(2025, 1, 28))
  await click(1, 1)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  await userEvent.keyboard('2025-04-03{Enter}')
  expect(values('due')[0]).toBe(Date.UTC(2025, 3, 3))
})

test('an IME searches the options of a cell with what is chosen in it', async () => {
  const fields = [column('name'), column('state', 'SINGLE_SELECT', ['你好', '再见'])]
  const { click, values } = await showTable(fields, [{}])
  await click(1, 1)
  for (const text of ['z', 'zai'])
    await cdp().send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  await cdp().send('Input.insertText', { text: '再' })
  await expect.element(page.getByLabelText('Search options')).toHaveValue('再')
  await userEvent.keyboard('{Enter}')
  expect(values('state')).toEqual(['再见'])
})

test('a word that is given up while it is composed leaves the text of its cell', async () => {
  const { click, values } = await people()
  await click(0, 1)
  for (const text of ['か', ''])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: 0, selectionEnd: 0 })
  await click(0, 2)
  expect(values('name')).toEqual(['a', 'b', 'c'])
})

test('Enter on Android keeps a text, and chooses an option, whose last word is still composed', async () => {
  const system = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Android 14')
  onTestFinished(() => system.mockRestore())
  leaveKeysToInputMethod()
  const fields = [column('name'), column('state', 'SINGLE_SELECT', ['open', 'done'])]
  const { click, values } = await showTable(fields, [{}])
  for (const [place, text] of ['pear', 'done'].entries()) {
    await click(place, 1)
    await userEvent.keyboard('{Enter}')
    await cdp().send('Input.imeSetComposition', { text, selectionStart: 4, selectionEnd: 4 })
    await userEvent.keyboard('{Enter}')
  }
  expect([...values('name'), ...values('state')]).toEqual(['pear', 'done'])
})

test('an option that is typed joins those that were clicked before, also after one was dragged', async () => {
  const topics = column('topics', 'MULTI_SELECT', ['risk', 'build', 'design'])
  const { click, values } = await showTable([column('name'), topics], [{}])
  await click(1, 1)
  await userEvent.keyboard('{Enter}')
  const optionNamed = (name: string) => page.getByRole('button', { name }).last()
  await optionNamed('risk').click()
  await userEvent.keyboard('build{Enter}')
  await optionNamed('design').dropTo(optionNamed('risk'))
  await userEvent.keyboard('design{Enter}{Escape}')
  expect(values('topics')).toEqual([['risk', 'build', 'design']])
})

test('one undo brings an option back that was deleted in a cell that has it', async () => {
  const { click, values, session } = await showTable(
    [column('name'), column('state', 'SINGLE_SELECT', ['open', 'done'])],
    [{ state: 'open' }, { state: 'open' }],
  )
  const names = () => fieldOptions(session.store.getField('state')!).map(option => option.name)
  await click(1, 1)
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'More' }).first().click()
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}done')
  await expect.element(page.getByText('Another option has this name')).toBeVisible()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(names).toEqual(['done'])
  await expect.element(page.getByLabelText('Search options')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByLabelText('state', { exact: true })).toHaveFocus()
  await session.history.undo()
  expect([names(), values('state')]).toEqual([
    ['open', 'done'],
    ['open', 'open'],
  ])
  await expect.element(page.getByLabelText('state, open')).toHaveFocus()
})

test('a number that is refused stays open in its own cell', async () => {
  const table = await people()
  await table.click(1, 1)
  await userEvent.keyboard('1 or 2')
  await table.click(1, 2)
  const input = page.elementLocator(document.querySelector('.grid-cell-input')!)
  await expect.element(input).toHaveAttribute('aria-invalid', 'true')
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}12{Enter}')
  expect(table.values('size')).toEqual([12, 2, null])
})

test('undo gives a text back that letters have replaced', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { click, values } = await people()
  await click(0, 2)
  await userEvent.keyboard('xyz{ControlOrMeta>}z{/ControlOrMeta}')
  await click(0, 3)
  expect(values('name')).toEqual(['a', 'b', 'c'])
})

test('what is typed while the host has stopped the table is written once it goes on', async () => {
  const table = await people()
  const canWrite = vi.spyOn(table.session, 'canWrite').mockReturnValue(false)
  await table.click(0, 1)
  await userEvent.keyboard('late')
  await table.click(0, 2)
  await userEvent.keyboard('r')
  expect(table.values('name')).toEqual(['a', 'b', 'c'])
  canWrite.mockRestore()
  await table.click(0, 3)
  expect(table.values('name')).toEqual(['later', 'b', 'c'])
})

test('a long table is as high as the page shows, and its last rows can be reached', async () => {
  const rows = Array.from({ length: 3000 }, (_, row) => ({ name: `row ${row + 1}` }))
  const { canvas, click, session } = await showTable([column('name')], rows)
  const { height } = canvas.element().getBoundingClientRect()
  expect(height).toBeLessThanOrEqual(innerHeight)
  await click(0, 1)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}last{Enter}')
  expect(session.store.snapshot().allRecords.at(-1)!.name).toBe('last')
})

test.each<[string, (table: Table) => unknown]>([
  ['a colleague has deleted the first one', ({ session }) => session.actions.deleteRow('r1')],
  [
    'names that are typed at the end are sorted above them',
    async ({ view }) => {
      await view.change({ query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } })
      await userEvent.keyboard('{ArrowDown}aaa{Enter}{ArrowUp}')
    },
  ],
])('the last rows of a long table are drawn as they are once %s', async (_name, change) => {
  const rows = Array.from({ length: 300 }, (_, row) => ({ name: `row ${1000 + row}` }))
  const table = await showTable([column('name')], rows, { maxRows: 10 })
  table.view.preferences.patch({ rowHeights: { r2: 150, r295: 90 } })
  const picture = async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    return document.querySelector('canvas')!.toDataURL()
  }
  await table.click(0, 1)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  await change(table)
  const changed = await picture()
  await userEvent.keyboard('{Control>}{ArrowUp}{ArrowDown}{/Control}')
  expect((await picture()) === changed).toBe(true)
})

test('sideways, the wheel stays on the page over all that stands on the cells', async () => {
  const name = 'a name that is far too long for the width of its cell'
  const { canvas, click, position } = await showTable([column('name')], [{ name }])
  const isLeftToPage = (row: number, turn: WheelEventInit) => {
    const { left, top } = canvas.element().getBoundingClientRect()
    const { x, y } = position(0, row)
    const target = document.elementFromPoint(left + x, top + y)!
    return target.dispatchEvent(new WheelEvent('wheel', { ...turn, bubbles: true, cancelable: true }))
  }
  const expectToStay = (row: number) => {
    expect(isLeftToPage(row, { deltaX: -100 })).toBe(false)
    expect(isLeftToPage(row, { deltaY: 100 })).toBe(true)
  }
  await click(0, 1)
  await expect.element(page.elementLocator(document.querySelector('.grid-cell-text')!)).toBeVisible()
  expectToStay(1)
  await userEvent.keyboard('{F2}')
  expectToStay(1)
  await userEvent.keyboard('{Escape}{ArrowDown}')
  expectToStay(2)
})

test('the arrow keys lead on right after the wheel has turned', async () => {
  const rows = Array.from({ length: 40 }, (_, row) => ({ name: `row ${row + 1}` }))
  const { click, values } = await showTable([column('name')], rows, { maxRows: 6 })
  await click(0, 1)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}{ArrowDown}')
  for (const text of ['last', 'last but one']) {
    const turned = { deltaY: -100, bubbles: true, cancelable: true }
    document.querySelector('canvas')!.dispatchEvent(new WheelEvent('wheel', turned))
    await userEvent.keyboard(`{ArrowUp}${text}`)
  }
  await userEvent.keyboard('{Enter}')
  expect(values('name').slice(-2)).toEqual(['last but one', 'last'])
})

test('a column whose stored width is no number gets the usual one', async () => {
  const { view, click, values } = await people()
  await view.change({ columns: [{ fieldId: 'name', width: 'wide' as unknown as number }] })
  await click(1, 1)
  await userEvent.keyboard('7{Enter}')
  expect(values('size')).toEqual([7, 2, null])
})

test('a row keeps its height when columns change', async () => {
  const { view, canvas, session } = await people()
  view.preferences.patch({ rowHeights: { r1: 120 } })
  const height = () => canvas.element().getBoundingClientRect().height
  await expect.poll(height).toBe(SIZE.headerHeight + 120 + 2 * SIZE.rowHeight)
  await view.change({ columns: [{ fieldId: 'size', width: 90 }] })
  await session.actions.updateField(session.store.getField('size')!, { name: 'Size' })
  await new Promise(requestAnimationFrame)
  await canvas.click({ position: { x: 40, y: SIZE.headerHeight + 100 } })
  await userEvent.keyboard('high{Enter}low{Enter}')
  expect(session.store.snapshot().allRecords.map(record => record.name)).toEqual(['high', 'low', 'c'])
  expect(height()).toBe(SIZE.headerHeight + 120 + 2 * SIZE.rowHeight)
})

test('a row keeps its height when a table with persons is drawn anew', async () => {
  const { view, canvas } = await showTable([column('name'), column('owner', 'USER')], [{ name: 'a' }])
  view.preferences.patch({ rowHeights: { r1: 120 } })
  await view.change({ columns: [{ fieldId: 'name', width: 200 }] })
  await loadPersons()
  await canvas.click({ position: { x: 40, y: SIZE.headerHeight + 100 } })
  expect(document.activeElement!.getBoundingClientRect().height).toBeGreaterThan(100)
})

test('a row keeps its height when many rows change their places, also far from what is seen', async () => {
  const rows = Array.from({ length: 150 }, (_, size) => ({ name: 'a', size }))
  const { view, click } = await showTable([column('name'), column('size', 'NUMBER')], rows)
  view.preferences.patch({ rowHeights: { r1: 120 } })
  await view.change({ query: { sorts: [{ fieldId: 'size', direction: 'desc' }] } })
  await click(0, 1)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}{Enter}')
  await expect.poll(() => document.activeElement!.getBoundingClientRect().height).toBeGreaterThan(100)
})

test.each([
  ['a select', 'SINGLE_SELECT', 'Done'],
  ['a date', 'DATE', Date.UTC(2026, 4, 5)],
])('Enter opens the editor of %s, and once more closes it', async (_name, uidt, value) => {
  const { click, values } = await showTable(
    [column('name'), column('state', uidt, uidt === 'DATE' ? [] : ['To do', 'Done'])],
    [{ name: 'a', state: value }, { name: 'b' }],
  )
  for (const row of [1, 2]) {
    await click(1, row)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('dialog')).toBeVisible()
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  }
  expect(values('state')).toEqual([value, null])
})

test('a finger on the table leaves what is selected on the page', async () => {
  await people()
  const line = document.body.appendChild(document.createElement('p'))
  line.textContent = 'selected'
  const selection = getSelection()!
  const press = (pointerType: string) => {
    selection.selectAllChildren(line)
    const canvas = document.querySelector('canvas')!
    const { x, y } = canvas.getBoundingClientRect()
    const place = { clientX: x + 20, clientY: y + 60, pointerType, isPrimary: true, bubbles: true }
    canvas.dispatchEvent(new PointerEvent('pointerdown', place))
    const text = selection.toString()
    canvas.dispatchEvent(new PointerEvent('pointercancel', place))
    return text
  }
  expect(press('touch')).toBe('selected')
  expect(press('mouse')).toBe('')
})

test('a table stays where it is once the page scrolls under the finger', async () => {
  vglobal.supportsTouchEvents = true
  onTestFinished(() => {
    vglobal.supportsTouchEvents = false
  })
  const controller: { current: CellController | null } = { current: null }
  await people({ maxRows: 1, controller })
  const canvas = document.querySelector('.grid-canvas canvas')!
  const { left, bottom } = canvas.getBoundingClientRect()
  const move = (type: string, pageY: number, cancelable = true) => {
    const finger = new Touch({
      identifier: 1,
      target: canvas,
      clientX: left + 20,
      clientY: bottom - 9,
      pageY,
    })
    const fingers = { touches: [finger], changedTouches: [finger] }
    canvas.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable, ...fingers }))
  }
  move('touchstart', 300)
  move('touchmove', 280)
  const { widget } = controller.current!.grid
  expect(widget.scrollTop).toBe(20)
  // The browser lets nobody cancel what scrolls the page.
  move('touchmove', 295, false)
  move('touchend', 290, false)
  expect(widget.scrollTop).toBe(20)
})

test('colleagues are marked in the cells that are in sight, not on the page around them', async () => {
  const rows = Array.from({ length: 9 }, (_, row) => ({ name: `row ${row + 1}` }))
  const { click, session } = await showTable([column('name')], rows, { presence: 'on-selection', maxRows: 3 })
  for (const [userId, rowId] of Object.entries({ Ada: 'r1', Ben: 'r9' })) {
    const cursor = { userId, userName: userId, focusCell: { rowId, fieldId: 'name' } }
    dispatchPresence(session.tableId, { kind: 'cursor', cursor })
  }
  await expect.element(page.getByText('Ada')).toBeInViewport()
  await expect.element(page.getByText('Ben')).not.toBeInViewport()
  await click(0, 1)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  await expect.element(page.getByText('Ben')).toBeInViewport()
})

test('whoever selects a cell in another table takes their mark along, also by way of a text', async () => {
  const [first, second] = [await people({ presence: 'on-selection' }), await people()]
  const sendCursor = vi.spyOn(first.session, 'sendCursor')
  // By this, the same person's other windows know that the mark isn't their own.
  const selection = { clientId: first.session.clientId }
  await first.click(0, 2)
  expect(sendCursor).toHaveBeenLastCalledWith({ focusCell: { rowId: 'r2', fieldId: 'name' }, selection })
  ;(document.activeElement as HTMLElement).blur()
  expect(sendCursor).toHaveBeenCalledOnce()
  await second.click(0, 1)
  expect(sendCursor).toHaveBeenLastCalledWith({ focusCell: null, selection })
})

test('Tab leads from a text with links to the next cell', async () => {
  const { click, values } = await showTable(
    [column('name'), column('notes'), column('size')],
    [{ name: 'a', notes: 'https://example.org' }],
  )
  await click(1, 1)
  await userEvent.keyboard('{Enter} new{Tab}next{Enter}')
  expect([values('notes'), values('size')]).toEqual([['https://example.org new'], ['next']])
})

test('a text that is edited with its links stays in sight while its row scrolls away', async () => {
  const rows = Array.from({ length: 40 }, (_, row) => ({
    name: `row ${row}`,
    note: 'see https://example.com',
  }))
  const { canvas, position, values } = await showTable([column('name'), column('note', 'LONG_TEXT')], rows, {
    maxRows: 6,
  })
  await canvas.dblClick({ position: position(1, 1) })
  const editor = page.getByRole('textbox', { name: 'note', exact: true })
  await expect.element(editor).toBeVisible()
  const scrolled = { deltaY: 400, bubbles: true, cancelable: true }
  document.querySelector('canvas')!.dispatchEvent(new WheelEvent('wheel', scrolled))
  await new Promise(requestAnimationFrame)
  await userEvent.keyboard(' first')
  await expect.element(editor).toBeVisible()
  const table = canvas.element().getBoundingClientRect()
  const { top } = editor.element().getBoundingClientRect()
  expect(top - table.top).toBeGreaterThanOrEqual(SIZE.headerHeight)
  expect(top - table.top).toBeLessThan(SIZE.headerHeight + SIZE.rowHeight)
  await userEvent.keyboard('{ControlOrMeta>}{Enter}{/ControlOrMeta}')
  expect(values('note')[0]).toBe('see https://example.com first')
})

test.each([900, 340])('a text with links stays within a window of %i px', async windowWidth => {
  await page.viewport(windowWidth, 600)
  const note = 'see https://example.com '.repeat(9)
  const { canvas, position } = await showTable([column('name'), column('note', 'LONG_TEXT')], [{ note }])
  const table = canvas.element() as HTMLElement
  table.style.marginInlineStart = `${Math.max(innerWidth - 2 * SIZE.colWidth, 0)}px`
  await canvas.dblClick({ position: position(1, 1) })
  const editor = page.getByRole('textbox', { name: 'note', exact: true })
  await expect.poll(() => editor.element().getBoundingClientRect().right).toBeLessThan(innerWidth)
  expect(editor.element().getBoundingClientRect().left).toBeGreaterThan(0)
})

test.each([0, 1])('a row can be opened while the text of its column %i is shown in full', async col => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const name = 'a name that is far too long for the width of its cell'
  const { click } = await showTable([column('name'), column('notes')], [{ name, notes: name }])
  await click(col, 1)
  await expect.element(page.elementLocator(document.querySelector('.grid-cell-text')!)).toBeVisible()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await expect.element(page.getByPlaceholder('Untitled')).toHaveValue(name)
  expect(document.querySelector('.grid-cell-text')).toBeNull()
  await userEvent.keyboard('{Escape}')
})

test('Enter begins a new line in a text that is longer than its cell, and leaves short ones and names', async () => {
  const long = 'far too long '.repeat(20)
  const columns = [column('name'), column('notes')]
  const { canvas, position, values } = await showTable(columns, [
    { name: long, notes: long },
    { notes: 'short' },
  ])
  for (const [col, row] of [
    [1, 1],
    [1, 2],
    [0, 1],
  ]) {
    await canvas.dblClick({ position: position(col, row) })
    await userEvent.keyboard('{Enter}more{Control>}{Enter}{/Control}')
  }
  await expect.poll(() => values('name')).toEqual([long, 'more', null])
  expect(values('notes')).toEqual([`${long}\nmore`, 'short', 'more'])
})

test('Escape takes back what is typed over a cut text that is shown whole', async () => {
  const text = 'several words '.repeat(20)
  const { click, values } = await showTable([column('name')], [{ name: text }])
  await click(0, 1)
  await userEvent.keyboard('temp{Escape}')
  ;(document.activeElement as HTMLElement).blur()
  expect(values('name')).toEqual([text])
})

test('a tap on a cut text shows all of it, and the next one edits it', async () => {
  const name = 'a name that is far too long for the width of its cell'
  const { click, values } = await showTable([column('name')], [{ name }])
  await click(0, 1)
  const text = page.elementLocator(document.querySelector('.grid-cell-text')!)
  await expect.element(text).toHaveTextContent(name)
  // A browser sends the click of a tap to what lies under the finger by then.
  text.element().dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
  await expect.element(text).toBeVisible()
  // After a look into another window.
  dispatchEvent(new FocusEvent('blur'))
  await text.click()
  await expect.element(text).toBeVisible()
  await text.click()
  await userEvent.keyboard('!{Tab}')
  expect(values('name')).toEqual([`${name}!`])
})
