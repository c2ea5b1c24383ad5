import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'

const browser = browserForTests()

const memoIn = (page: Page) => page.frameLocator('iframe').locator('.ProseMirror')
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

test.each(['web', 'Android'])(
  'one click opens the memo for a second person; the host steers it (%s)',
  async view => {
    const context = await browser().newContext()
    const page = await context.newPage()
    await page.goto(`${inject('hostUrl')}devhost/#memo/room-${view}/${view}/anna`)
    const editable = () => memoIn(page).getAttribute('contenteditable')
    await expect.poll(editable, { timeout: 20_000 }).toBe('true')
    await memoIn(page).pressSequentially('Plan')

    const opened = context.waitForEvent('page')
    await page.getByRole('link', { name: 'Open a second window as 陈美玲' }).click()
    const second = await opened
    await expect.poll(() => memoIn(second).innerText(), { timeout: 20_000 }).toContain('Plan')
    await memoIn(second).pressSequentially('Our ')
    await expect.poll(() => memoIn(page).innerText()).toContain('Our ')

    await press(page, 'Read-only')
    await expect.poll(editable).toBe('false')
    await press(page, 'Editable')
    await expect.poll(editable).toBe('true')
    await context.close()
  },
)
