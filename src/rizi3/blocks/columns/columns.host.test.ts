import type { Frame, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

/** Lines as text, columns as `{one/two}` with their rounded widths. */
const drawn = (frame: Frame) =>
  frame.evaluate(() => {
    type Node = NonNullable<typeof window.editor>['state']['doc']
    const draw = (node: Node): string => {
      if (node.isTextblock) return node.textContent
      if (node.type.name !== 'columns')
        return (
          node.children.map(draw).join(',') + (node.attrs.width ? ` ${Math.round(node.attrs.width)}` : '')
        )
      const columns = node.children.filter(({ type }) => type.name === 'column')
      return `{${columns.map(draw).join('/')}}`
    }
    return window.editor!.state.doc.children.map(draw).join('|')
  })

async function drag(page: Page, from: { x: number; y: number }, to: { x: number; y: number }) {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move((from.x + to.x) / 2, to.y, { steps: 5 })
  await page.mouse.move(to.x, to.y, { steps: 5 })
  await page.mouse.up()
}

/** The middle of the grip beside a line. */
async function gripOf(page: Page, frame: Frame, text: string) {
  const line = (await frame.getByText(text, { exact: true }).boundingBox())!
  await page.mouse.move(line.x + 2, line.y + line.height / 2)
  await frame.locator('.bab-root').waitFor()
  const grip = (await frame.locator('.bab-grip').boundingBox())!
  return { x: grip.x + grip.width / 2, y: grip.y + grip.height / 2 }
}

test('a block dropped beside another makes columns, their divider moves, and dropped back it is there once', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one<br>1<br>1</p><p>two</p><p>three</p>'))
  const one = (await memo.getByText('one').boundingBox())!
  await drag(page, await gripOf(page, memo, 'two'), { x: one.x + one.width - 8, y: one.y + 20 })
  await expect.poll(() => drawn(memo)).toMatch(/^\{one.*\/two\}\|three/)

  const divider = (await memo.locator('[data-column-tool]').first().boundingBox())!
  const grab = { x: divider.x + divider.width / 2, y: divider.y + divider.height - 4 }
  await drag(page, grab, { x: grab.x - 120, y: grab.y })
  await expect.poll(() => drawn(memo)).toMatch(/^\{one.* [23]\d\/two [67]\d\}\|three/)

  // Also beside a single line, where the handle of that line is.
  await gripOf(page, memo, 'two')
  const moved = (await memo.locator('[data-column-tool]').first().boundingBox())!
  const top = { x: moved.x + moved.width / 2, y: moved.y + 14 }
  await drag(page, top, { x: top.x + 120, y: top.y })
  await expect.poll(() => drawn(memo)).toMatch(/^\{one.* [45]\d\/two [45]\d\}\|three/)

  const left = (await memo.getByText('one').boundingBox())!
  await drag(page, await gripOf(page, memo, 'two'), {
    x: left.x + left.width / 2,
    y: left.y + left.height - 4,
  })
  await expect.poll(() => drawn(memo)).toMatch(/^one.*\|two\|three/)

  // A meeting stands in no column: it goes above or below.
  await memo.evaluate(() => {
    const card = { type: 'aiMeetingNote', attrs: { cardId: 'card' } }
    const [one, two] = ['one', 'two'].map(text => ({ type: 'paragraph', content: [{ type: 'text', text }] }))
    window.editor!.commands.setContent({ type: 'doc', content: [card, one, two] })
  })
  const last = (await memo.getByText('two', { exact: true }).boundingBox())!
  await drag(page, await gripOf(page, memo, 'Meeting notes'), { x: last.x + 8, y: last.y + last.height - 2 })
  await expect.poll(() => drawn(memo)).toMatch(/^one\|(\|two|two\|)/)
  await page.close()
})
