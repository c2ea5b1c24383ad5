import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'

const browser = browserForTests()

test('whichever editors have closed, the host asks once, and restarts', async () => {
  const page = await browser().newPage({ viewport: { width: 1600, height: 900 } })
  await page.goto(`${inject('hostUrl')}devhost/?desktop#memo/${crypto.randomUUID()}/web/mei,haruto,anna`)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const bound = page.waitForFunction(() => window.__memoDesktopUpdateShared?.stores.size === 3)
  await bound
  // The first one has bound the shell's events, the newest one hears them.
  await page
    .locator('iframe')
    .first()
    .evaluate(frame => frame.remove())
  await press('Close the newest editor')
  await press('Download it')
  const dialog = page.getByRole('dialog', { name: 'Orvik Update Available' })
  await dialog.waitFor()
  expect(await page.locator('.memo-update-layer').count()).toBe(1)
  await dialog.getByRole('button', { name: 'Restart Now' }).click()
  await page.getByText('It restarts into the update.').waitFor()
})

test('an update that comes while somebody writes takes no key for an answer, and leads back to the text', async () => {
  const page = await browser().newPage({ viewport: { width: 1600, height: 900 } })
  await page.goto(`${inject('hostUrl')}devhost/?desktop#memo/${crypto.randomUUID()}/web/anna`)
  const memo = page.frameLocator('iframe').locator('.ProseMirror[contenteditable=true]')
  await memo.click()
  await page.keyboard.type('a')
  // A real click would take the focus out of the memo.
  await page.getByRole('button', { name: 'Download it' }).dispatchEvent('click')
  const dialog = page.getByRole('dialog', { name: 'Orvik Update Available' })
  await dialog.waitFor()
  await page.keyboard.press('Space')
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await page.keyboard.type('b')
  await expect.poll(() => memo.textContent()).toBe('ab')
})
