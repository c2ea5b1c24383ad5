import type { Frame, Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import { openMemoWindow, untilSaved } from '../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

const tableOf = (rows: string[][], width = 120) =>
  `<table>${rows.map(row => `<tr>${row.map(cell => `<td colwidth="${width}"><p>${cell}</p></td>`).join('')}</tr>`).join('')}</table>`

const cellsIn = (frame: Frame) =>
  frame.evaluate(() =>
    [...document.querySelectorAll('.ProseMirror tr')]
      .map(row => [...row.children].map(cell => cell.textContent).join(' '))
      .join('/'),
  )

const handle = (frame: Frame, orientation: string, index: number) =>
  frame.locator(`[data-table-line-handle][data-orientation=${orientation}][data-index="${index}"]`)

async function centerOf(element: Locator) {
  const { x, y, width, height } = (await element.boundingBox())!
  return [x + width / 2, y + height / 2] as const
}

async function pointAt(page: Page, frame: Frame, text: string) {
  const [x, y] = await centerOf(frame.getByText(text, { exact: true }))
  await page.mouse.move(x, y)
  await page.mouse.move(x + 1, y)
  await handle(frame, 'row', 0).waitFor()
}

test.each(['web', 'shadow'] as const)(
  'rows are added, dragged and cut beside a colleague (%s)',
  async view => {
    const { page, frames } = await openMemoWindow(browser(), view, 'mei,anna')
    const [mine, theirs] = frames
    const content = tableOf([
      ['a', 'b'],
      ['c', 'd'],
      ['e', 'f'],
    ])
    await mine.evaluate(html => window.editor!.commands.setContent(html), content)
    await pointAt(page, mine, 'a')

    await mine.locator('.near[data-insert][data-orientation=row][data-index="0"]').click()
    await expect.poll(() => theirs.locator('tr').count()).toBe(4)

    const [x, y] = await centerOf(handle(mine, 'row', 3))
    const [, target] = await centerOf(handle(mine, 'row', 0))
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x, y - 10, { steps: 3 })
    await theirs.evaluate(() => window.editor!.chain().setTextSelection(4).addRowBefore().run())
    await mine.locator('tr').nth(4).waitFor()
    // The browser begins the drag with the first of them.
    for (const distance of [8, 6, 4]) await page.mouse.move(x, target + distance, { steps: 3 })
    await mine.locator('.richkit-table-dropcursor').waitFor()
    await page.mouse.up()
    await mine.locator('tr').first().getByText('e').waitFor()
    expect(await mine.locator('.ProseMirror').textContent()).not.toContain('orvik')

    await handle(mine, 'row', 0).waitFor()
    await page.keyboard.press('ControlOrMeta+x')
    await expect.poll(() => theirs.locator('tr').count()).toBe(4)
    await page.keyboard.press('ControlOrMeta+z')
    await expect.poll(() => theirs.locator('tr').count()).toBe(5)
    await page.close()
  },
)

test('a mouse button that is released outside the shadow root ends the selecting of cells', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'shadow', 'mei')
  const [memo] = frames
  await memo.evaluate(html => window.editor!.commands.setContent(html), tableOf([['a', 'b', 'c']]))
  const [a, b, c] = await Promise.all(
    ['a', 'b', 'c'].map(text => centerOf(memo.getByText(text, { exact: true }))),
  )
  await page.mouse.move(...a)
  await page.mouse.down()
  await page.mouse.move(...b, { steps: 3 })
  await page.mouse.move(b[0], 1, { steps: 3 })
  await page.mouse.up()
  await page.mouse.move(...c, { steps: 3 })
  expect(await memo.locator('.selectedCell').allTextContents()).toEqual(['a', 'b'])
  await page.close()
})

test('readers of a public memo, too, keep the header row of a long table in sight', async () => {
  const draft = await openMemoWindow(browser(), 'web', 'mei')
  const rows = Array.from({ length: 50 }, (_, row) => `<tr><td colwidth="90">${row}</td></tr>`)
  const content = `<table><tr><th colwidth="90">head</th></tr>${rows.join('')}</table>`
  await draft.frames[0].evaluate(html => window.editor!.commands.setContent(html), content)
  await untilSaved(draft.page)
  await draft.page.close()
  const { page, frames } = await openMemoWindow(browser(), 'web', 'guest', draft.memo)
  const [memo] = frames
  await memo.getByText('49', { exact: true }).scrollIntoViewIfNeeded()
  const top = () => memo.locator('th').evaluate(cell => cell.getBoundingClientRect().top)
  await expect.poll(top).toBeGreaterThan(-2)
  await page.close()
})

test('the toolbar of a row leaves the handles above it to the pointer', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(
    html => window.editor!.commands.setContent(html),
    `<p>1</p><p>2</p><p>3</p>${tableOf([['a'], ['b'], ['c']])}`,
  )
  await pointAt(page, memo, 'a')
  for (const [line, index] of [
    ['row', 2],
    ['row', 1],
    ['row', 0],
    ['column', 0],
  ] as const) {
    await page.mouse.click(...(await centerOf(handle(memo, line, index))))
    await memo.getByRole('toolbar', { name: `${line} ${index + 1}` }).waitFor()
  }
  await page.close()
})

test('a column border stops at the border of the table above, and one undo takes it back', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  const content = `${tableOf([['a', 'b']], 200)}<p>between</p>${tableOf([['c', 'd']], 120)}`
  await memo.evaluate(html => window.editor!.commands.setContent(html), content)
  await pointAt(page, memo, 'c')
  const [x, y] = await centerOf(memo.locator('[data-resize="0"]'))
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + 76, y, { steps: 5 })
  await page.locator('iframe').first().contentFrame().locator('.table-column-align-guide').waitFor()
  const width = () => memo.locator('td').nth(2).getAttribute('colwidth')
  expect(await width()).toBe('120')
  await page.mouse.up()
  await expect.poll(width).toBe('200')
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(width).toBe('120')
  await page.close()
})

test('in a column, too, the handles leave the line above to the pointer', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  const column = (content: string) => `<div data-type="column">${content}</div>`
  const content = `<div data-type="columns">${column(`<p>above</p>${tableOf([['a', 'b']])}`)}${column('<p>c</p>')}</div>`
  await memo.evaluate(html => window.editor!.commands.setContent(html), content)
  await pointAt(page, memo, 'a')
  const { x, y, height } = (await memo.getByText('above').boundingBox())!
  await page.mouse.click(x + 5, y + height - 1)
  await page.keyboard.type('x')
  await expect.poll(() => memo.locator('.ProseMirror').textContent()).toContain('x')
  await page.close()
})

test.each(['web', 'iPhone'])(
  'a column grows as far as its border is dragged, also where that is out of sight (%s)',
  async view => {
    const { page, frames } = await openMemoWindow(browser(), view, 'mei')
    const [memo] = frames
    const content = `<div data-type="columns"><div data-type="column">${tableOf([['a', 'b']], 250)}</div><div data-type="column"><p>c</p></div></div>`
    await memo.evaluate(html => window.editor!.commands.setContent(html), content)
    await memo.getByText('a', { exact: true }).click()
    const border = memo.locator('[data-resize="0"]')
    const [x, y] = await centerOf(border)
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 150, y)
    await border.waitFor({ state: 'hidden' })
    await page.mouse.move(x + 200, y)
    await page.mouse.up()
    await expect.poll(() => memo.locator('td').first().getAttribute('colwidth')).toBe('450')
    await page.close()
  },
)

test('the app draws the menu of a row, whose command reaches that row, and the next tap leaves it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'iPhone', 'mei')
  const [memo] = frames
  await memo.evaluate(
    html => window.editor!.commands.setContent(`<p>above</p>${html}`),
    tableOf([
      ['a', 'b'],
      ['c', 'd'],
    ]),
  )
  await memo.getByText('c', { exact: true }).tap()
  await handle(memo, 'row', 1).tap()
  await page.getByRole('button', { name: 'moveRowUp' }).tap()
  await expect.poll(() => cellsIn(memo)).toBe('c d/a b')
  await memo.getByText('a', { exact: true }).tap()
  await page.keyboard.type('x')
  await expect.poll(() => cellsIn(memo)).toMatch(/^c d\/(ax|xa) b$/)
  // The handles leave room for the line above.
  const line = memo.getByText('above')
  await line.tap({ position: { x: 2, y: (await line.boundingBox())!.height - 6 } })
  await page.keyboard.type('y')
  await expect.poll(() => memo.locator('.ProseMirror > p').first().textContent()).toBe('yabove')
  await page.close()
})
