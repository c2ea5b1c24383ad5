import { expect, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'
import { openMemoWindow } from '../testing/memoWindow.ts'

const browser = browserForTests()

test.each(['web', 'Android'])(
  'one click opens the memo for a second person; the host steers it (%s)',
  async view => {
    const { page, editors } = await openMemoWindow(browser(), view, 'anna')
    const [memo] = editors
    const editable = () => memo.getAttribute('contenteditable')
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    await memo.pressSequentially('Plan')

    const opened = page.context().waitForEvent('page')
    await page.getByRole('link', { name: 'Open a second window as 陈美玲' }).click()
    const second = (await opened).frameLocator('iframe').locator('.ProseMirror')
    await second.getByText('Plan').waitFor()
    await second.pressSequentially('Our ')
    await expect.poll(() => memo.innerText()).toContain('Our ')

    await press('Read-only')
    await expect.poll(editable).toBe('false')
    await press('Read-only')
    await expect.poll(editable).toBe('true')
    await page.close()
  },
)
