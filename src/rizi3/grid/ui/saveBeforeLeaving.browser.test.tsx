import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { configureGrid, fieldOptions } from '../core/index.ts'
import { webPanels } from './panels/webPanels.tsx'
import { column, showTable } from './testing/tableForTests.tsx'

const openTable = () =>
  showTable(
    [
      column('name'),
      column('note', 'LONG_TEXT'),
      column('tags', 'MULTI_SELECT', ['old']),
      column('size', 'NUMBER'),
    ],
    [{ name: 'a', note: 'https://example.com', size: 1 }],
  )
type Table = Awaited<ReturnType<typeof openTable>>

/** Whether the browser asks before it leaves the page. */
const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))

beforeEach(async () => {
  await page.viewport(1000, 600)
  configureGrid({ panels: webPanels })
  return () => configureGrid({ panels: undefined })
})

async function openOptions({ click }: Table) {
  await click(2, 1)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).toBeVisible()
}

test.each<[string, (table: Table) => Promise<unknown>, (table: Table) => unknown, unknown]>([
  [
    'the text of a cell',
    async ({ click }) => {
      await click(0, 1)
      await userEvent.keyboard('half')
    },
    ({ values }) => values('name')[0],
    'half',
  ],
  [
    'the text of a new row',
    async ({ click }) => {
      await click(0, 1)
      await userEvent.keyboard('{ArrowDown}half')
    },
    ({ values }) => values('name')[1],
    'half',
  ],
  [
    'a text with links',
    async ({ click }) => {
      await click(1, 1)
      await userEvent.keyboard('{Enter}')
      await expect.element(page.getByRole('textbox', { name: 'note', exact: true })).toHaveFocus()
      await userEvent.keyboard(' half')
    },
    ({ values }) => values('note')[0],
    'https://example.com half',
  ],
  [
    'a row that is shown in full',
    async ({ canvas, position }) => {
      await canvas.hover({ position: position(0, 1) })
      await page.getByRole('button', { name: 'Open', exact: true }).click()
      await page.getByPlaceholder('Untitled').fill('half')
    },
    ({ values }) => values('name')[0],
    'half',
  ],
  [
    'the choice in a picker',
    async table => {
      await openOptions(table)
      await userEvent.keyboard('old{Enter}')
    },
    ({ values }) => values('tags')[0],
    ['old'],
  ],
  [
    'the name of an option',
    async table => {
      await openOptions(table)
      await page.getByRole('button', { name: 'More' }).click()
      await page.getByRole('textbox', { name: 'Option name' }).fill('half')
    },
    ({ session }) => fieldOptions(session.store.getField('tags')!)[0].name,
    'half',
  ],
  [
    'the name of a column',
    async ({ click }) => {
      await click(0, 0)
      await page.getByLabelText('Column name').fill('half')
    },
    ({ session }) => session.store.getField('name')!.name,
    'half',
  ],
])('%s is stored before the page is left, and the browser asks until it is', async (...args) => {
  const [, write, read, written] = args
  const table = await openTable()
  expect(asks()).toBe(false)
  await write(table)
  expect(read(table)).not.toEqual(written)
  expect(asks()).toBe(true)
  expect(read(table)).toEqual(written)
  await expect.poll(asks).toBe(false)
})

test('the browser asks for a text that its column cannot hold', async () => {
  const { click, values } = await openTable()
  await click(3, 1)
  await userEvent.keyboard('1 or 2')
  for (let attempt = 0; attempt < 2; attempt++) {
    expect(asks()).toBe(true)
    await new Promise(requestAnimationFrame)
  }
  expect(values('size')).toEqual([1])
})

test('a hidden page stores what is typed, and one goes on typing when it is shown again', async () => {
  const { click, values } = await openTable()
  await click(0, 1)
  await userEvent.keyboard('half')
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => hidden.mockRestore())
  document.dispatchEvent(new Event('visibilitychange'))
  expect(values('name')).toEqual(['half'])
  await userEvent.keyboard(' and more{Enter}')
  expect(values('name')).toEqual(['half and more'])
})
