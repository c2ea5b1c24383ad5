import { expect, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import { openMemoWindow, steerServer, untilSaved, writeInto } from '../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test.each(['shadow', 'iPhone'])(
  'two saved versions are compared, and the memo comes back (%s)',
  async view => {
    const { page, memo, frames } = await openMemoWindow(browser(), view, 'anna')
    const [frame] = frames
    await writeInto(frame, 'First draft')
    await untilSaved(page)
    await steerServer(page, memo, 'version')
    await frame.evaluate(() => window.editor!.commands.insertContentAt({ from: 1, to: 6 }, 'Second'))
    await untilSaved(page)
    await steerServer(page, memo, 'version')
    // What is written later belongs to neither.
    await writeInto(frame, ' and more')

    await page.getByRole('button', { name: 'Compare versions…' }).click()
    await page.getByRole('button', { name: 'Compare', exact: true }).click()
    const comparison = frame.locator('.pm-diff-mode')
    await expect.poll(() => comparison.textContent()).toBe('FirstSecond draft')
    expect(await comparison.locator('.pm-diff-deleted-widget').textContent()).toBe('First')
    expect(await comparison.getAttribute('contenteditable')).toBe('false')
    await expect.poll(() => page.locator('.traffic').textContent()).toContain('diff.content.height')

    await page.getByRole('button', { name: 'Back to the memo' }).click()
    await expect.poll(() => frame.locator('.ProseMirror').textContent()).toBe('Second draft and more')
    await page.close()
  },
)
