import { resolve } from 'node:path'
import type { Frame, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

async function pointAt(page: Page, frame: Frame, text: string) {
  const box = (await frame.getByText(text, { exact: true }).boundingBox())!
  await page.mouse.move(box.x + 2, box.y + box.height / 2)
  await frame.locator('.bab-root').waitFor()
  return box
}

test('the handle moves a block along the margin, with what a colleague writes in it meanwhile; its menu changes it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei,anna')
  const [mine, theirs] = frames
  await mine.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p><p>three</p>'))
  await expect.poll(() => textIn(theirs)).toBe('one|two|three')

  await pointAt(page, mine, 'one')
  const grip = (await mine.locator('.bab-grip').boundingBox())!
  const last = (await mine.getByText('three').boundingBox())!
  const x = grip.x + grip.width / 2
  await page.mouse.move(x, grip.y + grip.height / 2)
  await page.mouse.down()
  await page.mouse.move(x, last.y, { steps: 5 })
  await theirs.evaluate(() => window.editor!.commands.insertContentAt(4, ' more'))
  await expect.poll(() => textIn(mine)).toBe('one more|two|three')
  await page.mouse.move(x, last.y + last.height - 3, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => textIn(theirs)).toBe('two|three|one more')

  await pointAt(page, mine, 'two')
  await mine.locator('.bab-root button').click()
  await mine.getByRole('menuitem', { name: 'Turn into' }).click()
  await mine.getByRole('menuitemradio', { name: 'Heading 2' }).click()
  await mine.getByRole('heading', { name: 'two' }).waitFor()
  await pointAt(page, mine, 'three')
  await mine.locator('.bab-root button').click()
  await mine.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(() => textIn(theirs)).toBe('two|one more')
  await page.close()
})

test('after a card was moved by its handle, the next letter leaves it alone', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p><hr><p>three</p>'))
  const rule = (await memo.locator('.ProseMirror hr').boundingBox())!
  await page.mouse.move(rule.x + 40, rule.y)
  await memo.locator('.bab-root').waitFor()
  const grip = (await memo.locator('.bab-grip').boundingBox())!
  const first = (await memo.getByText('one').boundingBox())!
  await page.mouse.move(grip.x + grip.width / 2, grip.y + grip.height / 2)
  await page.mouse.down()
  await page.mouse.move(first.x + first.width / 2, first.y + first.height - 2, { steps: 5 })
  await page.mouse.up()
  const drawn = () =>
    memo.evaluate(() => window.editor!.state.doc.children.map(block => block.textContent || '-').join('|'))
  await expect.poll(drawn).toBe('one|-|two|three')
  await page.keyboard.type('x')
  await expect.poll(drawn).toBe('one|-|xtwo|three')
  await page.close()
})

test('the handle answers a press that saves a caption', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => {
    const image = { type: 'image', attrs: { src: '/files/picture/600x200/The canal.svg', desc: 'noon' } }
    const line = { type: 'paragraph', content: [{ type: 'text', text: 'one' }] }
    window.editor!.commands.setContent([image, line])
  })
  await memo.getByRole('textbox', { name: 'Caption' }).click()
  await page.keyboard.type('!')
  await pointAt(page, memo, 'one')
  await memo.locator('.bab-root button').click()
  await memo.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(() => textIn(memo)).not.toContain('one')
  await page.close()
})

test('a line has a handle unless it is selected together with others', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p><p>three</p><p>four</p>'))
  await memo.getByText('two').dblclick()
  for (const text of ['three', 'two']) await pointAt(page, memo, text)
  await page.keyboard.press('Shift+ArrowDown')
  await memo.getByText('three').hover()
  await memo.locator('.bab-root').waitFor({ state: 'detached' })
  await pointAt(page, memo, 'four')
  await page.close()
})

test('items of an indented list are sorted by their handles', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => {
    const items = ['one', 'two', 'three'].map(text => `<li><p>${text}</p></li>`).join('')
    window.editor!.commands.setContent(`<ul><li><p>plan</p><ul>${items}</ul></li><li><p>end</p></li></ul>`)
  })
  for (const [item, target, part, expected] of [
    ['three', 'one', 0.2, 'plan(three one two) end'],
    ['three', 'two', 0.8, 'plan(one two three) end'],
    ['two', 'plan', 0.8, 'plan(two one three) end'],
  ] as const) {
    await pointAt(page, memo, item)
    const grip = (await memo.locator('.bab-grip').boundingBox())!
    const { y, height } = (await memo.getByText(target, { exact: true }).boundingBox())!
    const x = grip.x + grip.width / 2
    await page.mouse.move(x, grip.y + grip.height / 2)
    await page.mouse.down()
    await page.mouse.move(x, y + height * part, { steps: 5 })
    await page.mouse.up()
    const drawn = () =>
      memo.evaluate(() => {
        const [plan, ...others] = window.editor!.state.doc.firstChild!.children
        const items = plan.lastChild!.children.map(({ textContent }) => textContent)
        return `${plan.firstChild!.textContent}(${items.join(' ')}) ${others.map(each => each.textContent).join(' ')}`
      })
    await expect.poll(drawn).toBe(expected)
  }
  await page.close()
})

test('words dropped in the margin begin the line beside it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p>'))
  const [one, two] = await Promise.all(['one', 'two'].map(text => memo.getByText(text).boundingBox()))
  const word = { x: two!.x + 10, y: two!.y + two!.height / 2 }
  await page.mouse.dblclick(word.x, word.y)
  await page.mouse.down()
  // After a longer first move, prosemirror-view selects text and drags none.
  await page.mouse.move(word.x + 5, word.y)
  await page.mouse.move(one!.x - 10, one!.y + one!.height / 2, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => textIn(memo)).toBe('twoone|')
  await page.close()
})

test('a file dropped in the margin comes above the line beside it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p>'))
  const { x, y } = (await memo.getByText('two').boundingBox())!
  const devTools = await page.context().newCDPSession(page)
  const data = { items: [], files: [resolve('README.md')], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devTools.send('Input.dispatchDragEvent', { type, x: x - 10, y: y + 5, data })
  const blocks = () => memo.evaluate(() => window.editor!.state.doc.children.map(({ type }) => type.name))
  await expect.poll(blocks).toEqual(['paragraph', 'fileCard', 'paragraph', 'paragraph'])
  await page.close()
})

test('after a drag that was given up, keys arrive in the memo', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  await memo.evaluate(() => window.editor!.commands.setContent('<p>one</p><p>two</p>'))
  await pointAt(page, memo, 'one')
  const grip = (await memo.locator('.bab-grip').boundingBox())!
  await page.mouse.move(grip.x + grip.width / 2, grip.y + grip.height / 2)
  await page.mouse.down()
  await page.mouse.move(grip.x + 200, grip.y + 20, { steps: 5 })
  await page.keyboard.press('Escape')
  await page.mouse.up()
  await page.keyboard.type('x')
  await expect.poll(() => textIn(memo)).toBe('xone|two')
  await page.close()
})

test('the handle of a table stands beside the line above, and becomes that of the line on which the pointer is', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  const table = '<table><tr><td>two</td><td>three</td></tr></table>'
  await memo.evaluate(html => window.editor!.commands.setContent(`<p>one</p>${html}`), table)
  const handle = (kind: string) => memo.locator(`.bab-root .lucide-${kind}`)
  await pointAt(page, memo, 'two')
  const grip = (await memo.locator('.bab-grip').boundingBox())!
  await page.mouse.move(grip.x, grip.y + grip.height / 2, { steps: 20 })
  await handle('table').waitFor()

  await pointAt(page, memo, 'two')
  await handle('table').waitFor()
  await pointAt(page, memo, 'one')
  await handle('type').waitFor()
  await memo.locator('.bab-root button').click()
  await memo.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(() => memo.evaluate(() => window.editor!.getText())).not.toContain('one')
  await expect.poll(() => memo.evaluate(() => window.editor!.getText())).toContain('three')
  await page.close()
})

test('in the place of a deleted table one writes on in a line of its own', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'mei')
  const [memo] = frames
  const table = '<table><tr><td>two</td></tr></table>'
  await memo.evaluate(html => window.editor!.commands.setContent(`<p>one</p>${html}<p>three</p>`), table)
  await pointAt(page, memo, 'two')
  await memo.locator('.bab-root button').click()
  await memo.getByRole('menuitem', { name: 'Delete' }).click()
  await page.keyboard.type('x')
  await expect.poll(() => textIn(memo)).toBe('one|x|three')
  await page.close()
})
