import type { FrameLocator, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import type {} from '../../../../devhost/testing/startForTests.ts'
import { TEXT_END, TEXT_START } from '../../../common/testing/caretKeys.ts'

const browser = browserForTests()

async function openMemo(memo: string, view: string, person: string, options = {}) {
  const context = await browser().newContext({ viewport: { width: 1280, height: 900 }, ...options })
  const page = await context.newPage()
  await page.goto(`${inject('hostUrl')}devhost/#memo/${memo}/${view}/${person}`)
  const frame = page.locator('iframe').first().contentFrame()
  const card = frame.locator('.node-codeDiagram').first()
  // Blocks get their ids a moment after the first opening, and are then drawn anew.
  await frame.locator('h2[data-id]').first().waitFor()
  await card.scrollIntoViewIfNeeded()
  await card.locator('svg g.node').first().waitFor()
  return { page, frame, card }
}

/** Opens the source with the card's toolbar, which comes with the pointer. */
async function editSource(page: Page, frame: FrameLocator) {
  const card = frame.locator('.node-codeDiagram').first()
  const edit = frame.getByRole('button', { name: 'Edit', exact: true })
  await expect
    .poll(
      async () => {
        await page.mouse.move(0, 0)
        await card.hover()
        return edit.count()
      },
      { timeout: 60_000 },
    )
    .toBe(1)
  await edit.click()
  return card.getByRole('textbox', { name: 'Source of the diagram' })
}

test('two people write in one source, and undo takes back only what one of them wrote', async () => {
  const anna = await openMemo('sample-diagram-two', 'web', 'anna')
  const mei = await openMemo('sample-diagram-two', 'shadow', 'mei')
  const annas = await editSource(anna.page, anna.frame)
  const meis = await editSource(mei.page, mei.frame)
  await annas.press(TEXT_END)
  await meis.press(TEXT_START)
  await annas.pressSequentially('\n%% by Anna', { delay: 60 })
  await meis.pressSequentially('%% by Mei\n', { delay: 60 })
  const both = /^%% by Mei\nflowchart.*%% by Anna$/s
  await expect.poll(() => annas.inputValue()).toMatch(both)
  await expect.poll(() => meis.inputValue()).toMatch(both)
  await annas.pressSequentially('!')
  await annas.press('ControlOrMeta+z')
  expect(await annas.inputValue()).toMatch(both)
})

test('the app edits a source in a page of its own', async () => {
  const { page, card } = await openMemo('sample-diagram-app', 'Android', 'anna', { hasTouch: true })
  await card.getByRole('button', { name: 'More' }).tap()
  await page.getByRole('button', { name: 'edit', exact: true }).click()
  const sheet = page.locator('.comment-sheet')
  const source = sheet.locator('iframe').contentFrame().locator('textarea')
  await expect.poll(() => source.inputValue()).toContain('flowchart')
  await source.press(TEXT_END)
  await source.pressSequentially('\nE --> F[From the app]')
  await sheet.getByRole('button', { name: 'Done' }).click()
  await card.locator('svg', { hasText: 'From the app' }).waitFor()
})
