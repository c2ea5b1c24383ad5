import type { BrowserContext, FrameLocator, Page } from 'playwright'
import { afterEach, expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../../devhost/testing/browser.ts'

const browser = browserForTests()
let device: BrowserContext | undefined

afterEach(async () => {
  await device?.close()
  device = undefined
})

interface Visitor {
  window: Page
  /** The table as this person has it. */
  table: FrameLocator
}

async function openWindow(tableId: string, person: string): Promise<Visitor> {
  device ??= await browser().newContext({ viewport: { width: 1280, height: 800 } })
  const window = await device.newPage()
  await window.goto(`${inject('hostUrl')}devhost/#table/${tableId}/${person}`)
  return { window, table: window.frameLocator('iframe') }
}

const press = (place: Page | FrameLocator, name: string) =>
  place.getByRole('button', { name, exact: true }).click()
/** Presses a button of the server, and waits until the server knows. */
const steer = ({ window }: Visitor, name: string) =>
  Promise.all([window.waitForResponse(/\/conditions$/), press(window, name)])
const shows = ({ table }: Visitor, texts: readonly string[]) =>
  expect
    .poll(() =>
      table
        .locator('tbody input')
        .evaluateAll(inputs => inputs.map(input => (input as HTMLInputElement).value)),
    )
    .toEqual(texts)
const says = ({ table }: Visitor, text: string | RegExp) => table.getByText(text).waitFor()

async function write({ table }: Visitor, cell: number, text: string) {
  const input = table.locator('tbody input').nth(cell)
  await input.fill(text)
  await input.press('Enter')
}

test('a view made without a server survives its window, and everybody gets it', async () => {
  const anna = await openWindow('views', 'anna')
  await press(anna.table, 'Add row')
  await press(anna.table, 'Add row')
  await write(anna, 0, 'banana')
  await write(anna, 1, 'apple')
  const haruto = await openWindow('views', 'haruto')
  await shows(haruto, ['banana', 'apple'])

  await steer(haruto, 'Pull the plug')
  await press(anna.table, 'New view')
  const name = anna.table.getByLabel('Name of the view')
  await expect.poll(() => name.inputValue()).toBe('View 2')
  await name.fill('By name')
  await name.press('Enter')
  await press(anna.table, 'Name')
  await shows(anna, ['apple', 'banana'])
  await anna.window.close()

  const again = await openWindow('views', 'anna')
  await shows(again, ['apple', 'banana'])
  await steer(haruto, 'Plug in')
  await press(haruto.table, 'By name')
  await shows(haruto, ['apple', 'banana'])
})

test('nothing is lost when the plug is pulled and a window is killed', async () => {
  const table = crypto.randomUUID()
  const anna = await openWindow(table, 'anna')
  await says(anna, 'No rows yet')
  const haruto = await openWindow(table, 'haruto')
  await says(anna, 'Also here: 佐藤 陽翔')

  await press(anna.table, 'Add row')
  await write(anna, 0, 'together')
  await shows(haruto, ['together'])

  await steer(haruto, 'Pull the plug')
  await write(anna, 0, 'typed without a server')
  await press(anna.table, 'Add row')
  await write(anna, 1, 'so was this')
  await says(anna, '3 unsent')
  await anna.window.close()
  await shows(haruto, ['together'])

  const again = await openWindow(table, 'anna')
  await shows(again, ['typed without a server', 'so was this'])
  await steer(haruto, 'Plug in')
  await shows(haruto, ['typed without a server', 'so was this'])
  await says(again, 'Everything is saved')

  await press(again.table, 'Add column')
  await write(again, 1, 'in the new column')
  await shows(haruto, ['typed without a server', 'in the new column', 'so was this', ''])
  await steer(haruto, 'Refuse the next write')
  await write(again, 0, 'refused')
  await says(again, /^Refused: .*refused/)
  await shows(again, ['typed without a server', 'in the new column', 'so was this', ''])
})

test('somebody types on undisturbed while rows and columns arrive, and their row moves', async () => {
  const table = crypto.randomUUID()
  const anna = await openWindow(table, 'anna')
  const haruto = await openWindow(table, 'haruto')
  await press(anna.table, 'Add row')
  await write(anna, 0, 'ba')
  await anna.window.keyboard.type('na')

  await shows(haruto, ['ba'])
  await press(haruto.table, 'Add row')
  await write(haruto, 1, 'apple')
  await shows(anna, ['bana', 'apple'])
  await press(haruto.table, 'Add column')
  await shows(anna, ['bana', '', 'apple', ''])

  await anna.window.keyboard.type('na\n')
  await shows(haruto, ['banana', '', 'apple', ''])
  await press(anna.table, 'Name')
  await shows(anna, ['apple', '', 'banana', ''])
  await write(anna, 0, 'cherry')
  await shows(anna, ['banana', '', 'cherry', ''])
  await anna.window.keyboard.type(' pie\n')
  await shows(anna, ['banana', '', 'cherry pie', ''])
})

test('a press on a view counts although the name that was typed before is saved meanwhile', async () => {
  const anna = await openWindow(crypto.randomUUID(), 'anna')
  const views = anna.table.getByRole('group', { name: 'Views' }).getByRole('button')
  await views.first().waitFor()
  await press(anna.table, 'New view')
  await expect.poll(() => views.last().textContent()).toBe('View 2')
  await expect.poll(() => views.last().getAttribute('aria-pressed')).toBe('true')
  await anna.table.getByLabel('Name of the view').fill('Mine')
  await views.first().hover()
  await anna.window.mouse.down()
  await expect.poll(() => views.last().textContent()).toBe('Mine')
  await anna.window.mouse.up()
  await expect.poll(() => views.first().getAttribute('aria-pressed')).toBe('true')
})
