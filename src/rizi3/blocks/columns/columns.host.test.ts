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
  await page.mouse.move((from.x + to.x) / 2, to.y)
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

test('dragged text stands in the line under the pointer, and on a divider in the line before it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() =>
    window.editor!.commands.setContent('<p>one</p><ul><li><p>two</p></li></ul><p>end</p>'),
  )
  const [one, two] = await Promise.all(['one', 'two'].map(text => memo.getByText(text).boundingBox()))
  const word = { x: two!.x + 10, y: two!.y + two!.height / 2 }
  await page.mouse.dblclick(word.x, word.y)
  await drag(page, word, { x: one!.x + 1, y: one!.y + one!.height / 2 })
  await expect.poll(() => drawn(memo)).toBe('twoone||end')

  await memo.evaluate(() => {
    window.editor!.commands.setContent('<p>one</p><p>two</p><p>end</p>')
    window.editor!.commands.setTextSelection({ from: 1, to: 9 })
  })
  const [lines, end] = await Promise.all(['one', 'end'].map(text => memo.getByText(text).boundingBox()))
  await drag(page, { x: lines!.x + 8, y: lines!.y + 8 }, { x: end!.x + 32, y: end!.y + end!.height / 2 })
  await expect.poll(() => drawn(memo)).toBe('|endone|two')

  // The toolbar of the selected word comes back there.
  await memo.evaluate(() =>
    window.editor!.commands.setContent('<p>word</p><table><tr><td>cell</td></tr></table>'),
  )
  const [first, cell] = await Promise.all(['word', 'cell'].map(text => memo.getByText(text).boundingBox()))
  const top = { x: first!.x + 10, y: first!.y + first!.height / 2 }
  await page.mouse.dblclick(top.x, top.y)
  await memo.getByRole('button', { name: 'Underline' }).waitFor()
  await drag(page, top, { x: cell!.x + 1, y: cell!.y + cell!.height / 2 })
  await expect.poll(() => drawn(memo)).toBe('|wordcell')

  for (const [place, after] of [
    [0.2, '|{aword/b}'],
    [0.8, '|{a/wordb}'],
  ] as const) {
    await memo.evaluate(() => {
      const column = (text: string) => `<div data-type="column"><p>${text}</p></div>`
      window.editor!.commands.setContent(
        `<p>word</p><div data-type="columns">${column('a')}${column('b')}</div>`,
      )
    })
    const line = (await memo.getByText('word').boundingBox())!
    const divider = (await memo.locator('.column-tool').first().boundingBox())!
    const start = { x: line.x + 10, y: line.y + line.height / 2 }
    await page.mouse.dblclick(start.x, start.y)
    await drag(page, start, { x: divider.x + divider.width * place, y: divider.y + divider.height / 2 })
    await expect.poll(() => drawn(memo)).toBe(after)
  }
  await page.close()
})

test('the margin of the right column is its own: its handles are reached across the divider, and a press there sets the caret', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => {
    const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
    const items = ['a', 'b', 'c'].map(text => ({ type: 'listItem', content: [line(text)] }))
    const left = { type: 'column', content: [{ type: 'bulletList', content: items }] }
    const right = { type: 'column', content: ['one', 'two', 'three'].map(line) }
    const columns = [left, { type: 'columnTool' }, right, { type: 'columnTool' }]
    window.editor!.commands.setContent({ type: 'doc', content: [{ type: 'columns', content: columns }] })
  })

  const two = (await memo.getByText('two', { exact: true }).boundingBox())!
  const y = two.y + two.height / 2
  for (const [beside, caret] of [
    [-4, 0],
    [two.width + 6, 3],
  ]) {
    await page.mouse.click(two.x + beside, y)
    const place = () => memo.evaluate(() => window.editor!.state.selection.$head)
    await expect.poll(place).toMatchObject({ parentOffset: caret })
    expect(await memo.evaluate(() => window.editor!.state.selection.$head.parent.textContent)).toBe('two')
  }

  const grip = await gripOf(page, memo, 'two')
  await page.mouse.move(grip.x, grip.y, { steps: 20 })
  await memo.locator('.bab-root button').click()
  await memo.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(() => drawn(memo)).toBe('{a,b,c/one,three}')

  // Beside a list, whose items don't reach into the margin.
  const item = (await memo.getByText('b', { exact: true }).boundingBox())!
  await page.mouse.move(item.x - 40, item.y + item.height / 2, { steps: 5 })
  await expect.poll(async () => (await memo.locator('.bab-grip').boundingBox())?.x).toBeLessThan(item.x)
  await page.close()
})

test('a line dragged straight up or down by its handle stays in its column', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => {
    const column = (...lines: string[]) => ({
      type: 'column',
      content: lines.map(text => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
    })
    const tool = { type: 'columnTool' }
    const columns = [column('a', 'b', 'c'), tool, column('one', 'two', 'three'), tool]
    window.editor!.commands.setContent({ type: 'doc', content: [{ type: 'columns', content: columns }] })
  })
  for (const [line, target, part, expected] of [
    ['a', 'c', 0.8, '{b,c,a/one,two,three}'],
    ['a', 'b', 0.2, '{a,b,c/one,two,three}'],
    ['one', 'three', 0.8, '{a,b,c/two,three,one}'],
    ['one', 'two', 0.2, '{a,b,c/one,two,three}'],
  ] as const) {
    const grip = await gripOf(page, memo, line)
    const { y, height } = (await memo.getByText(target, { exact: true }).boundingBox())!
    await drag(page, grip, { x: grip.x, y: y + height * part })
    await expect.poll(() => drawn(memo)).toBe(expected)
  }
  await page.close()
})
