/*
 * Runs one scenario per host view in a real memo window: text is typed and saved, the page adds a
 * newer block, and the dialog inside the frame is answered without choosing anything else.
 */
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, untilSaved } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test.each(['shadow', 'iPhone'])(
  'a memo that gets content of a newer build says so, and can only be read from then on (%s)',
  async view => {
    const { page, frames, editors } = await openMemoWindow(browser(), view, 'anna')
    const [frame] = frames
    const [memo] = editors
    const editable = () => memo.getAttribute('contenteditable')
    await memo.pressSequentially('Plan')
    await untilSaved(page)

    await page.getByRole('button', { name: 'Add a block of a newer build' }).click()
    const upgrade = frame.getByRole('radio', {
      name: view === 'iPhone' ? 'Update now' : 'Update for this memo',
    })
    // Polled, because the option is checked only once the question for an update is settled.
    await expect.poll(() => upgrade.isChecked()).toBe(true)
    await frame.getByRole('button', { name: 'Continue' }).click()
    await expect.poll(() => frame.getByRole('alertdialog').count()).toBe(0)
    // Typed text must survive while editing ends.
    expect([await editable(), await memo.innerText()]).toEqual(['false', 'Plan'])
    await page.close()
  },
)
