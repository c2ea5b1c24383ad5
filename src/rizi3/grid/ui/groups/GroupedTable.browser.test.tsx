import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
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
