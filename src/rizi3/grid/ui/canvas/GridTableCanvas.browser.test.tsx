import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { column, showTable } from '../testing/tableForTests.tsx'

const people = () =>
  showTable(
    [column('name'), column('size', 'NUMBER')],
    [{ name: 'a', size: 1 }, { name: 'b', size: 2 }, { name: 'c' }],
  )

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

test('a number that is refused stays open in its own cell', async () => {
  const table = await people()
  await table.click(1, 1)
  await userEvent.keyboard('1 or 2')
  await table.click(1, 2)
  const input = page.elementLocator(document.querySelector('.grid-cell-input')!)
  await expect.element(input).toHaveAttribute('aria-invalid', 'true')
  await userEvent.keyboard('{Control>}a{/Control}12{Enter}')
  expect(table.values('size')).toEqual([12, 2, null])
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
