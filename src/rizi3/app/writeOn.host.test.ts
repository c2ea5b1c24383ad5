import type { JSONContent } from '@tiptap/core'
import type { Frame } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn } from '../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

/** The buttons under the cursor of which the text would lose the focus. Databases have keys of their own. */
const buttonsThatTakeFocus = (memo: Frame) =>
  memo.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.ProseMirror button, .memo-comment-rail button')]
      .filter(button => !button.closest('.node-gridTable'))
      .filter(button =>
        button.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true })),
      )
      .map(button => button.ariaLabel || button.textContent),
  )

test('whoever writes in the text writes on there after a click on a card, a comment or the menu of a link', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna', `sample-${crypto.randomUUID()}`)
  await page.setViewportSize({ width: 2600, height: 1000 })
  const [memo] = frames
  await memo.getByRole('button', { name: 'Start' }).waitFor()
  await memo.evaluate(() => {
    const editor = window.editor!
    editor.commands.insertContentAt(0, '<p>this <a href="https://a.example">site</a></p>')
    editor.commands.setTextSelection({ from: 1, to: 5 })
    editor.view.focus()
  })
  await page.getByRole('button', { name: 'Comment on the selection' }).click()
  await memo.locator('.comment-editor-content:focus').waitFor()
  await page.keyboard.type('Which one?')
  await page.keyboard.press('ControlOrMeta+Enter')
  const comment = memo.locator('.memo-comment-card', { hasText: 'Which one?' })
  await comment.waitFor()
  expect(await buttonsThatTakeFocus(memo)).toEqual([])

  await memo.getByRole('link', { name: 'site' }).click()
  await memo.getByRole('button', { name: 'Remove' }).click()
  await page.keyboard.type(' 1')
  await comment.hover()
  await comment.getByRole('button', { name: 'Resolve' }).click()
  await comment.waitFor({ state: 'detached' })
  await page.keyboard.type(' 2')
  const language = memo.getByRole('combobox', { name: 'Language of the code' })
  await language.click()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => language.inputValue()).not.toBe('javascript')
  await page.keyboard.type(' 3')
  expect(await textIn(memo)).toMatch(/^this site 1 2 3[|]/)
  await page.close()
})

test.each<[what: string, card: JSONContent, use: (memo: Frame) => Promise<void>]>([
  [
    'a diagram was edited',
    { type: 'codeDiagram', attrs: { src: 'flowchart LR', languageType: 'mermaid' } },
    async memo => {
      await memo.getByRole('button', { name: 'More' }).tap()
      await memo.page().getByRole('button', { name: 'edit', exact: true }).tap()
      const sheet = memo.page().locator('.comment-sheet')
      await sheet.locator('iframe').contentFrame().locator('textarea').tap()
      await sheet.getByRole('button', { name: 'Done' }).tap()
      await sheet.waitFor({ state: 'detached' })
    },
  ],
  [
    'the views of a database were shown',
    { type: 'gridTable', attrs: { tableId: 'sample' } },
    async memo => {
      await memo.getByRole('button', { name: 'Grid view' }).tap()
      await memo.page().getByRole('button', { name: 'Close', exact: true }).tap()
    },
  ],
])('a tap where the caret stood before %s puts it there again', async (_what, card, use) => {
  const { page, frames } = await openMemoWindow(browser(), 'iPhone', 'anna')
  const [memo] = frames
  await memo.evaluate(card => {
    const line = { type: 'paragraph', content: [{ type: 'text', text: 'below' }] }
    window.editor!.commands.setContent([card, line])
  }, card)
  const tapWord = () => memo.getByText('below').tap({ position: { x: 20, y: 8 } })
  await tapWord()
  const caret = () => memo.evaluate(() => window.editor!.state.selection.toJSON())
  const before = await caret()
  await use(memo)
  await tapWord()
  // Chromium may take text before it sends selectionchange. Real keyboards are slower.
  await expect.poll(caret).toEqual(before)
  // As a phone's keyboard writes: without a key.
  await page.keyboard.insertText('!')
  await expect.poll(() => textIn(memo)).toMatch(/\w+!\w+$/)
  expect(await memo.evaluate(() => window.editor!.state.doc.firstChild!.type.name)).toBe(card.type)
  await page.close()
})
