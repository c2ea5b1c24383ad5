import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TEXT_END, typed } from '../../../common/testing/caretKeys.ts'
import { configureGrid, fieldOptions, type GridSession, type ViewQuery } from '../core/index.ts'
import { GridTableCanvas } from './canvas/GridTableCanvas.tsx'
import { createPersonField } from './cells/personField.ts'
import { loadPersons } from './cells/persons.ts'
import { webPanels } from './panels/webPanels.tsx'
import { GridToolbar } from './surface/GridToolbar.tsx'
import { column, showTable } from './testing/tableForTests.tsx'

const bugs = () =>
  showTable(
    [
      column('name'),
      column('note', 'LONG_TEXT'),
      column('tags', 'MULTI_SELECT', ['slow', 'ugly', 'new']),
      { ...column('who', 'USER'), colConfig: { multiple: true } },
      column('size', 'NUMBER'),
      column('state', 'SINGLE_SELECT', ['open', 'fixed', 'done']),
      column('due', 'DATE'),
    ],
    [{ name: 'Crash', note: 'See https://a.test', tags: ['slow'], who: ['Anna'], size: 1 }, { name: 'Blur' }],
  )
type Table = Awaited<ReturnType<typeof bugs>>

beforeEach(async () => {
  await page.viewport(1500, 700)
  const load = async () => ['Anna', 'Ben', 'Cleo'].map(name => ({ id: name, name }))
  configureGrid({ panels: webPanels, fields: { USER: createPersonField({ load }) } })
  await loadPersons()
  return () => configureGrid({ panels: undefined, fields: undefined })
})

/** A colleague's change. Undo here passes over it. */
const write = (session: GridSession, fieldId: string, value: unknown) =>
  session.actions.unrecorded.updateCell({ rowId: 'r1', fieldId, value })

async function openRow({ canvas, position }: Table) {
  await canvas.hover({ position: position(0, 1) })
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await expect.element(page.getByPlaceholder('Untitled')).toBeVisible()
}

test.each<
  [string, string, (table: Table) => Promise<unknown>, leave: string, theirs: unknown, both: unknown]
>([
  [
    'the text of a cell',
    'name',
    async ({ click }) => {
      await click(0, 1)
      await userEvent.keyboard('{Enter} twice')
    },
    '{Enter}',
    'Crash at start',
    'Crash at start twice',
  ],
  [
    'a text with links',
    'note',
    async ({ click }) => {
      await click(1, 1)
      await userEvent.keyboard('{Enter}')
      await expect.element(page.getByRole('textbox', { name: 'note', exact: true })).toHaveFocus()
      await userEvent.keyboard(' and b')
    },
    '{ControlOrMeta>}{Enter}{/ControlOrMeta}',
    'Please see https://a.test',
    'Please see https://a.test and b',
  ],
  [
    'the options of a cell',
    'tags',
    async ({ click }) => {
      await click(2, 1)
      await userEvent.keyboard('{Enter}{Backspace}new{Enter}')
    },
    '{Escape}',
    ['slow', 'ugly'],
    ['ugly', 'new'],
  ],
  [
    'the people of a cell',
    'who',
    async ({ click }) => {
      await click(3, 1)
      await userEvent.keyboard('{Enter}ben{Enter}')
    },
    '{Escape}',
    ['Anna', 'Cleo'],
    ['Anna', 'Cleo', 'Ben'],
  ],
  [
    'a number',
    'size',
    async ({ click }) => {
      await click(4, 1)
      await userEvent.keyboard('3')
    },
    '{Enter}',
    2,
    3,
  ],
  [
    'the choice of a cell',
    'state',
    async ({ click }) => {
      await click(5, 1)
      await userEvent.keyboard('done')
    },
    '{Enter}',
    'fixed',
    'done',
  ],
  [
    'a date',
    'due',
    async ({ click }) => {
      await click(6, 1)
      await userEvent.keyboard('2026-01-05')
    },
    '{Enter}',
    Date.UTC(2026, 0, 6),
    Date.UTC(2026, 0, 5),
  ],
  [
    'a text of an open row',
    'note',
    async table => {
      await openRow(table)
      await page.getByRole('textbox', { name: 'note' }).click()
      await userEvent.keyboard(`${typed(TEXT_END)} and b`)
    },
    '{Escape}',
    'Please see https://a.test',
    'Please see https://a.test and b',
  ],
  [
    'a list of an open row',
    'tags',
    async table => {
      await openRow(table)
      await page.getByRole('button', { name: 'slow' }).click()
      await userEvent.keyboard('new{Enter}{Escape}')
    },
    '{Escape}',
    ['slow', 'ugly'],
    ['slow', 'ugly', 'new'],
  ],
  [
    'a field of an open row that nobody has touched',
    'note',
    async table => {
      await openRow(table)
      await page.getByPlaceholder('Untitled').fill('Crashes')
    },
    '{Escape}',
    'Fixed',
    'Fixed',
  ],
])(
  "a colleague's change stays when somebody closes %s",
  async (_name, fieldId, edit, leave, theirs, both) => {
    const table = await bugs()
    await edit(table)
    await write(table.session, fieldId, theirs)
    await userEvent.keyboard(leave)
    await expect.poll(() => table.values(fieldId)[0]).toEqual(both)
    await table.session.history.undo()
    expect(table.values(fieldId)[0]).toEqual(theirs)
  },
)

test('an open row shows what colleagues write in fields that one has not changed', async () => {
  const table = await bugs()
  await openRow(table)
  const [title, note] = [page.getByPlaceholder('Untitled'), page.getByRole('textbox', { name: 'note' })]
  await title.fill('A crash')
  await write(table.session, 'note', 'Fixed')
  await expect.element(note).toHaveValue('Fixed')
  await note.click()
  await userEvent.keyboard(`${typed(TEXT_END)} by me`)
  await write(table.session, 'name', 'Crash at start')
  await write(table.session, 'note', 'Fixed in 2.1')
  await expect.element(title).toHaveValue('A crash')
  await userEvent.keyboard('{Escape}')
  expect([table.values('name')[0], table.values('note')[0]]).toEqual([
    'A crash at start',
    'Fixed in 2.1 by me',
  ])
})

test('an open row can be written in as soon as the memo can, and no longer', async () => {
  const { rendered, session, view, ...table } = await bugs()
  const show = (readonly: boolean) =>
    rendered.rerender(<GridTableCanvas session={session} view={view} readonly={readonly} />)
  await openRow({ rendered, session, view, ...table })
  const note = page.getByRole('textbox', { name: 'note' })
  await note.fill('Half a day')
  await show(true)
  await expect.element(note).not.toBeInTheDocument()
  await expect.element(page.getByText('Half a day')).toBeVisible()
  await show(false)
  await expect.element(note).toHaveValue('Half a day')
})

test('what is written in an open row stays in sight when a colleague deletes the row, and is saved if it returns', async () => {
  const table = await bugs()
  const { actions, history } = table.session
  await openRow(table)
  const note = page.getByRole('textbox', { name: 'note' })
  await note.fill('Half a day')
  await actions.deleteRow('r1')
  await expect.element(note).not.toBeInTheDocument()
  await expect.element(page.getByText('Half a day')).toBeVisible()
  await history.undo()
  await expect.element(note).toHaveValue('Half a day')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => table.values('note')[0]).toBe('Half a day')
})

test("an option keeps a colleague's name for it when its menu closes", async () => {
  const { click, session } = await bugs()
  const names = () => fieldOptions(session.store.getField('tags')!).map(option => option.name)
  const rename = (name: string) => {
    const [first, ...others] = fieldOptions(session.store.getField('tags')!)
    const options = [{ ...first, name }, ...others]
    return session.actions.updateField(session.store.getField('tags')!, { colConfig: { options } })
  }
  await click(2, 1)
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'More' }).first().click()
  const name = page.getByRole('textbox', { name: 'Option name' })
  await expect.element(name).toHaveValue('slow')
  await rename('Slow')
  await expect.element(name).toHaveValue('Slow')
  await userEvent.keyboard('{Escape}')
  expect(names()).toEqual(['Slow', 'ugly', 'new'])
})

test("the menu of a column keeps a colleague's name for it", async () => {
  const { click, session } = await bugs()
  const field = () => session.store.getField('who')!
  await click(3, 0)
  await expect.element(page.getByLabelText('Column name')).toHaveFocus()
  await session.actions.updateField(field(), { name: 'People' })
  await page.getByRole('menuitemcheckbox').click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(field).toMatchObject({ name: 'People', colConfig: { multiple: false } })
})

const [theirFilter, theirSort] = [
  { fieldId: 'name', operator: 'contains', value: 'Crash' },
  { fieldId: 'name', direction: 'desc' as const },
]

test.each<[string, ViewQuery, add: string, both: ViewQuery]>([
  [
    'Filter',
    { filter: theirFilter },
    'Add condition',
    {
      filter: {
        conjunction: 'and',
        conditions: [theirFilter, { fieldId: 'size', operator: 'eq', value: '' }],
      },
    },
  ],
  ['Sort', { sorts: [theirSort] }, 'Add sort', { sorts: [theirSort, { fieldId: 'size', direction: 'asc' }] }],
])('the panel %s adds to what a colleague has set since it opened', async (name, theirs, add, both) => {
  const { session, view } = await bugs()
  const toolbar = <GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />
  // A panel closes when its button moves, as it would below a table that gets shorter.
  await render(<div style={{ position: 'fixed', top: 300, width: 900 }}>{toolbar}</div>)
  await page.getByRole('button', { name, exact: true }).click()
  const panel = page.getByRole('dialog')
  await expect.element(panel).toBeVisible()
  await view.change({ query: theirs })
  await panel.getByRole('button', { name: add }).click()
  await panel.getByRole('button', { name: 'size' }).click()
  expect(view.store.getViewConfig()).toEqual(both)
})
