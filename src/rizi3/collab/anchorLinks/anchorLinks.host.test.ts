import type { Frame } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, untilSaved } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

/** A memo so long that its last lines are out of sight. */
const fill = (frame: Frame) =>
  frame.evaluate(() => {
    const lines = Array.from({ length: 80 }, (_, at) => `<p>Line ${at}</p>`)
    window.editor!.commands.setContent(`${lines.join('')}<p>The place</p>${lines.join('')}`)
  })

function select(frame: Frame, words: string): Promise<void> {
  return frame.evaluate(words => {
    const { view, state, commands } = window.editor!
    view.focus()
    state.doc.descendants((node, position) => {
      const at = node.text?.indexOf(words) ?? -1
      if (at >= 0) commands.setTextSelection({ from: position + at, to: position + at + words.length })
    })
    commands.scrollIntoView()
  }, words)
}

test('a copied link leads to its place in the open memo, and opens the memo there', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await fill(frames[0])
  await untilSaved(page)
  await select(frames[0], 'place')
  await frames[0].getByRole('button', { name: 'Copy', exact: true }).click()
  await frames[0].getByText('Copy link').click()
  await page.getByText('Link copied').first().waitFor()
  const address = await page.evaluate(() => navigator.clipboard.readText())

  await frames[0].evaluate(() => window.editor!.commands.focus('start'))
  await page.getByRole('button', { name: 'Go to the copied place' }).click()
  await frames[0].locator('.memo-flash', { hasText: 'place' }).waitFor()
  await expect.poll(() => isInSight(frames[0].getByText('The place'))).toBe(true)

  await page.goto(address)
  const memo = page.locator('iframe').contentFrame()
  await memo.locator('.memo-flash', { hasText: 'place' }).waitFor()
  await expect.poll(() => isInSight(memo.getByText('The place'))).toBe(true)
  await page.close()
})

function isInSight(place: ReturnType<Frame['getByText']>): Promise<boolean> {
  return place.evaluate(element => {
    const { top, bottom } = element.getBoundingClientRect()
    return top >= 0 && bottom <= window.innerHeight
  })
}
