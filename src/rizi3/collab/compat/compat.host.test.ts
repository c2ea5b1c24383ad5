import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'

const browser = browserForTests()

test.each(['shadow', 'iPhone'])(
  'a memo that gets content of a newer build says so, and can only be read from then on (%s)',
  async view => {
    const page = await browser().newPage({ viewport: { width: 1400, height: 900 } })
    await page.goto(`${inject('hostUrl')}devhost/#memo/newer-${view}/${view}/anna`)
    const frame = page.frameLocator('iframe')
    const memo = frame.locator('.ProseMirror')
    const editable = () => memo.getAttribute('contenteditable')
    await expect.poll(editable, { timeout: 20_000 }).toBe('true')
    await memo.pressSequentially('Plan')
    await expect.poll(() => page.locator('.traffic').innerText()).toContain('"saved"')

    await page.getByRole('button', { name: 'Add a block of a newer build' }).click()
    const upgrade = frame.getByRole('radio', {
      name: view === 'iPhone' ? 'Update now' : 'Update for this memo',
    })
    await expect.poll(() => upgrade.isChecked(), { timeout: 10_000 }).toBe(true)
    await frame.getByRole('button', { name: 'Continue' }).click()
    await expect.poll(() => frame.getByRole('alertdialog').count()).toBe(0)
    expect([await editable(), await memo.innerText()]).toEqual(['false', 'Plan'])
    await page.close()
  },
)
