import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn, writeInto } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test.each([
  ['in the middle of the paragraph', 3, 'heZllo 你好'],
  ['right before the composed text', 7, 'hello Z你好'],
])('an IME composition survives what a colleague writes %s', async (_where, position, text) => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,mei,zeng')
  const [anna, mei, zeng] = frames
  await writeInto(anna, 'hello ')
  for (const frame of frames) await expect.poll(() => textIn(frame)).toBe('hello ')
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await compose('n')
  await expect.poll(() => textIn(zeng)).toBe('hello n')
  await mei.evaluate(at => window.editor!.commands.insertContentAt(at, 'Z'), position)
  // The server tells Anna first.
  await expect.poll(() => textIn(zeng)).toContain('Z')
  await compose('ni')
  await keyboard.send('Input.insertText', { text: '你好' })
  for (const frame of frames) await expect.poll(() => textIn(frame)).toBe(text)
  await page.close()
})

test.each([
  ['in a task', '[] one two', 3, 'one |two'],
  ['behind a formula', 'one $x$', 0, 'one |'],
])('the caret stays in its place when a composition is cancelled %s', async (_where, line, left, place) => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [memo] = frames
  await writeInto(memo, line)
  for (let letter = 0; letter < left; letter++) await page.keyboard.press('ArrowLeft')
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: 'q', selectionStart: 1, selectionEnd: 1 })
  await expect.poll(() => textIn(memo)).toBe(place.replace('|', 'q'))
  await keyboard.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
  await page.keyboard.type('!')
  await expect.poll(() => textIn(memo)).toBe(place.replace('|', '!'))
  await page.close()
})
