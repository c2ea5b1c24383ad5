import { devices, type Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'

const browser = browserForTests()

async function openOnPhone(): Promise<Page> {
  const context = await browser().newContext({ ...devices['Pixel 7'], reducedMotion: 'reduce' })
  const page = await context.newPage()
  await page.goto(`${inject('hostUrl')}devhost/controls/`)
  return page
}

test('on a phone a menu is a sheet, its submenus unfold, and it closes without pressing what lies under it', async () => {
  const page = await openOnPhone()
  const menu = page.getByRole('menu')
  await page.getByRole('button', { name: 'More' }).tap()
  const box = (await menu.boundingBox())!
  expect(box.width).toBe(page.viewportSize()!.width)
  expect(box.y + box.height).toBeCloseTo(page.viewportSize()!.height, 0)

  await page.getByRole('menuitem', { name: 'Insert' }).tap()
  await page.getByRole('menuitem', { name: 'Table' }).tap()
  await expect.poll(() => menu.count()).toBe(0)

  const view = (await page.getByRole('button', { name: 'View' }).boundingBox())!
  await page.getByRole('button', { name: 'More' }).tap()
  await menu.waitFor()
  await page.touchscreen.tap(view.x + 5, view.y + 5)
  await expect.poll(() => menu.count()).toBe(0)
  await page.context().close()
})

test('a sheet closes when it is pulled down far enough', async () => {
  const page = await openOnPhone()
  await page.getByRole('button', { name: 'Ask' }).tap()
  const dialog = page.getByRole('dialog')
  const pull = async (distance: number) => {
    const { x, y, width } = (await dialog.boundingBox())!
    await page.mouse.move(x + width / 2, y - 10)
    await page.mouse.down()
    await page.mouse.move(x + width / 2, y - 10 + distance, { steps: 4 })
    await page.mouse.up()
  }
  await pull(30)
  await expect.poll(() => dialog.isVisible()).toBe(true)
  await pull(120)
  await expect.poll(() => dialog.count()).toBe(0)
  await page.context().close()
})
