/*
 * Runs the host's search against a memo that two people have open, once in a web view and once as
 * Android. One person's editor is searched and changed, and the other's shows what is shared and
 * what stays local.
 */
import { expect, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'
import { openMemoWindow } from '../testing/memoWindow.ts'

const browser = browserForTests()

test.each(['web', 'Android'])(
  "the host's search leads through the memo, opens folded sections and replaces (%s)",
  async view => {
    const { page, editors } = await openMemoWindow(browser(), view, 'anna,mei')
    const [anna, mei] = editors
    const search = page.locator('.host-search').first()
    await anna.pressSequentially('# Plan\nfish one\nfish two')
    await mei.getByText('fish two').waitFor()

    await anna.getByRole('button', { name: 'Fold section' }).click()
    await expect.poll(() => anna.locator('p').first().isVisible()).toBe(false)
    // Folding hides the section for one person only; the text stays visible to the other.
    expect(await mei.locator('p').first().isVisible()).toBe(true)

    await search.getByLabel('Search').fill('fish')
    await expect.poll(() => anna.locator('.richkit-search-current').isVisible()).toBe(true)
    await search.getByRole('button', { name: 'Next' }).click()
    // Waiting for the second match matters: Replace acts on the current one, and the next check
    // expects "fish one" untouched.
    await expect.poll(() => search.locator('output').innerText()).toBe('2 / 2')
    await search.getByLabel('Replace with').fill('bird')
    await search.getByRole('button', { name: 'Replace', exact: true }).click()
    await expect.poll(() => mei.locator('p').allInnerTexts()).toEqual(['fish one', 'bird two'])
    await page.getByRole('toolbar').first().getByRole('button', { name: 'Undo' }).click()
    await expect.poll(() => mei.locator('p').allInnerTexts()).toEqual(['fish one', 'fish two'])
    await page.close()
  },
)
