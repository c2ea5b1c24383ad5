import type { BrowserContext, Page } from 'playwright'
import { afterEach, expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../../devhost/testing/browser.ts'

const browser = browserForTests()
let device: BrowserContext | undefined

afterEach(() => device?.close())

async function openWindow(tableId: string, person: string): Promise<Page> {
  device ??= await browser().newContext({ viewport: { width: 1280, height: 800 } })
  const page = await device.newPage()
  await page.goto(`${inject('hostUrl')}devhost/#grid/${tableId}/${person}`)
  return page
}

const server = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const cells = (page: Page) =>
  page.locator('tbody input').evaluateAll(inputs => inputs.map(input => (input as HTMLInputElement).value))
const shows = (page: Page, texts: readonly string[]) =>
  expect.poll(() => cells(page), { timeout: 15_000 }).toEqual(texts)
const saved = (page: Page) => page.getByText('Everything is saved').waitFor()

async function write(page: Page, cell: number, text: string) {
  const input = page.locator('tbody input').nth(cell)
  await input.fill(text)
  await input.press('Enter')
}

test('nothing is lost when the plug is pulled and a window is killed', async () => {
  const anna = await openWindow('survives', 'anna')
  await anna.getByRole('columnheader').first().waitFor()
  const haruto = await openWindow('survives', 'haruto')
  await anna.getByText('Also here: 佐藤 陽翔').waitFor()

  await server(anna, 'Add a row')
  await write(anna, 0, 'together')
  await shows(haruto, ['together'])

  await server(haruto, 'Pull the plug')
  await write(anna, 0, 'typed without a server')
  await server(anna, 'Add a row')
  await write(anna, 1, 'so was this')
  await anna.getByText('3 unsent').waitFor()
  await anna.close()
  await shows(haruto, ['together'])

  const again = await openWindow('survives', 'anna')
  await shows(again, ['typed without a server', 'so was this'])
  await server(haruto, 'Plug in')
  await shows(haruto, ['typed without a server', 'so was this'])
  await saved(again)

  await server(again, 'Add a column')
  await write(again, 1, 'in the new column')
  await shows(haruto, ['typed without a server', 'in the new column', 'so was this', ''])
  await server(haruto, 'Refuse the next write')
  await write(again, 0, 'refused')
  await again.getByText(/^Refused: .*refused/).waitFor()
  await shows(again, ['typed without a server', 'in the new column', 'so was this', ''])
}, 90_000)
