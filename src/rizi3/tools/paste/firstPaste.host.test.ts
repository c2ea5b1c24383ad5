import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn, writeInto } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test('what is typed while the first paste loads its converters stands behind it', async () => {
  let load = () => {}
  const isAllowed = new Promise<void>(resolve => {
    load = resolve
  })
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna', undefined, async page => {
    await page.route(/converters/, async route => {
      await isAllowed
      await route.continue()
    })
  })
  const [anna] = frames
  await writeInto(anna, 'one two')
  for (const _letter of 'two') await page.keyboard.press('Shift+ArrowLeft')
  await page.keyboard.press('ControlOrMeta+x')
  await page.keyboard.press('ControlOrMeta+v')
  await page.keyboard.type(' three')
  expect(await textIn(anna)).toBe('one  three')
  load()
  await expect.poll(() => textIn(anna)).toBe('one two three')
  await page.keyboard.type('!')
  await expect.poll(() => textIn(anna)).toBe('one two three!')
  await page.close()
})
