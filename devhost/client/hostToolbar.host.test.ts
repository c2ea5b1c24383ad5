import { expect, test } from 'vitest'
import { LINE_END } from '../../src/common/testing/caretKeys.ts'
import { browserForTests } from '../testing/browser.ts'
import { openMemoWindow } from '../testing/memoWindow.ts'

const browser = browserForTests()

test.each(['web', 'Android'])("the host's toolbar formats the memo and shows how it is (%s)", async view => {
  const { page, editors } = await openMemoWindow(browser(), view, 'anna,mei')
  const [anna, mei] = editors
  const toolbar = page.getByRole('toolbar').first()
  const button = (name: string) => toolbar.getByRole('button', { name, exact: true })

  await anna.pressSequentially('Plan')
  await button('Heading 1').click()
  await anna.press('ControlOrMeta+a')
  await button('Italic').click()
  await expect.poll(() => mei.locator('h1 em').innerText()).toContain('Plan')
  for (const name of ['Heading 1', 'Italic'])
    await expect.poll(() => button(name).getAttribute('aria-pressed')).toBe('true')

  await button('Undo').click()
  await expect.poll(() => mei.locator('em').count()).toBe(0)
  await expect.poll(() => button('Italic').getAttribute('aria-pressed')).toBe('false')
  await expect.poll(() => button('Undo').isEnabled()).toBe(true)
  await page.close()
})

test('on a phone the host leads to a place, and lets the person write again where they touch', async () => {
  const { page, editors } = await openMemoWindow(browser(), 'iPhone', 'anna')
  const [memo] = editors
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const scrolled = () => page.frames()[1].evaluate(() => window.scrollY)
  await memo.pressSequentially(`# Plan\n${'line\n'.repeat(40)}# Last`)

  await press('Outline')
  await press('Plan')
  await expect.poll(scrolled).toBe(0)
  await press('Last')
  await expect.poll(scrolled).toBeGreaterThan(200)

  await press('Done writing')
  await expect.poll(() => memo.getAttribute('contenteditable')).toBe('false')
  await memo.locator('h1').last().click()
  await expect.poll(() => memo.getAttribute('contenteditable')).toBe('true')
  await expect
    .poll(() => memo.evaluate(element => element === element.ownerDocument.activeElement))
    .toBe(true)
  await page.keyboard.press(LINE_END)
  await page.keyboard.type('!')
  await expect.poll(() => memo.locator('h1').last().innerText()).toBe('Last!')
  await page.close()
})
