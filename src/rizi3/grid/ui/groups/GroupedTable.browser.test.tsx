import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Cells, GridField } from '../../core/index.ts'
import { column, showTable } from '../testing/tableForTests.tsx'
import { SIZE } from '../tokens.ts'
import { GroupedTable } from './GroupedTable.tsx'

test.each([
  ['the table of the next group', [{ state: 'open' }, { state: 'done' }], '.grid-cell-input'],
  ['the header of its new group', [{ state: 'open' }], '.grid-group-header'],
])('whoever takes the last row out of a group goes on in %s', async (_name, rows, focused) => {
  const state = column('state', 'SINGLE_SELECT', ['open', 'done'])
  const { session, view, rendered } = await showTable([column('name'), state], rows)
  await view.change({ query: { groups: [{ fieldId: 'state', direction: 'asc' }] } })
  await rendered.rerender(<GroupedTable session={session} view={view} readonly={false} field={state} />)
  const canvasOf = () => rendered.container.querySelector('.grid-canvas canvas')
  await expect.poll(canvasOf).not.toBeNull()
  await page.elementLocator(canvasOf()!).click({ position: { x: 40, y: 54 } })
  await session.actions.updateCells('r1', { state: 'done' })
  await expect.poll(() => rendered.container.querySelectorAll('.grid-group')).toHaveLength(1)
  expect(document.activeElement!.matches(focused)).toBe(true)
  await userEvent.keyboard('{Escape}')
})

test.each<[string, () => unknown]>([
  ['typed', () => userEvent.keyboard('done')],
  [
    'clicked',
    async () => {
      await userEvent.keyboard('{Enter}')
      await page.getByRole('button', { name: 'done' }).click()
    },
  ],
  ['deleted', () => userEvent.keyboard('{Delete}')],
])(
  'Tab leads on in a row whose %s value takes it to another group, until somebody leaves it',
  async (_how, change) => {
    const state = column('state', 'SINGLE_SELECT', ['open', 'done'])
    const rows = [{ state: 'open' }, { state: 'open' }]
    const { session, view, rendered, values } = await showTable(
      [column('name'), state, column('notes')],
      rows,
    )
    await view.change({ query: { groups: [{ fieldId: 'state', direction: 'asc' }] } })
    await rendered.rerender(<GroupedTable session={session} view={view} readonly={false} field={state} />)
    const canvasOf = () => rendered.container.querySelector('.grid-canvas canvas')
    await expect.poll(canvasOf).not.toBeNull()
    const click = (row: number) =>
      page
        .elementLocator(canvasOf()!)
        .click({ position: { x: 1.5 * SIZE.colWidth, y: (row + 0.5) * SIZE.rowHeight } })
    await click(1)
    await change()
    await userEvent.keyboard('{Tab}seen')
    const groups = () => rendered.container.querySelectorAll('.grid-group')
    expect(groups()).toHaveLength(1)
    await click(2)
    await expect.poll(groups).toHaveLength(2)
    expect(values('notes')).toEqual(['seen', null])
  },
)

const inGroups = async (rows: Cells[], groupedBy: GridField, others: GridField[] = []) => {
  await page.viewport(900, 600)
  // `showTable` waits for a row.
  const table = await showTable([column('name'), groupedBy, ...others], [...rows, {}])
  const { session, view, rendered } = table
  await session.actions.deleteRow(`r${rows.length + 1}`)
  await view.change({ query: { groups: [{ fieldId: groupedBy.fieldId, direction: 'asc' }] } })
  await rendered.rerender(<GroupedTable session={session} view={view} readonly={false} field={groupedBy} />)
  const canvases = () => rendered.container.querySelectorAll('.grid-canvas canvas')
  await expect.poll(() => canvases().length).toBeGreaterThan(0)
  const click = (group: number, col: number, row: number) =>
    page.elementLocator(canvases()[group]).click({ position: table.position(col, row) })
  return { ...table, click }
}

test('a click leads on in a row whose value has just taken it to another group', async () => {
  const state = column('state', 'SINGLE_SELECT', ['done', 'open'])
  const { click, values } = await inGroups([{ state: 'done' }, { state: 'open' }], state, [column('notes')])
  await click(0, 1, 1)
  await userEvent.keyboard('open{Tab}')
  await click(0, 2, 1)
  await userEvent.keyboard('seen{Enter}')
  expect([values('state'), values('notes')]).toEqual([
    ['open', 'open'],
    ['seen', null],
  ])
})

test.each<[string, GridField, Cells[], string]>([
  ['by what the server writes', column('by', 'CREATED_BY'), [{ by: 'anna' }], 'new{Tab}{Tab}seen{Enter}'],
  [
    'by what is typed first',
    column('by'),
    [{ by: 'a' }],
    '{ArrowRight}b{Tab}seen{Shift>}{Tab}{Tab}{/Shift}new{Enter}',
  ],
  ['without any rows', column('by'), [], 'new{Tab}{Tab}seen{Enter}'],
  ['by a tick, without any rows', column('by', 'CHECKBOX'), [], 'new{Tab}{Tab}seen{Enter}'],
])('a row is typed to its end in a table that is grouped %s', async (_how, by, rows, keys) => {
  const { values } = await inGroups(rows, by, [column('notes')])
  await page.getByRole('button', { name: 'New row' }).click()
  await userEvent.keyboard(keys)
  expect([values('name').slice(rows.length), values('notes').slice(rows.length)]).toEqual([['new'], ['seen']])
  // Also below the last row.
  await userEvent.keyboard(keys)
  expect(values('notes').slice(rows.length)).toEqual(['seen', 'seen'])
})
