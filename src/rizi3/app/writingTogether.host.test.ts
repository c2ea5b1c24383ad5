import { expect, test } from 'vitest'
import { newToken, people } from '../../../devhost/people.ts'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import { openMemoWindow, steerServer, textIn, writeInto } from '../../../devhost/testing/memoWindow.ts'
import { CONTAINER_GLOBAL, type Container } from '../shell/container.ts'

const browser = browserForTests()

test.each(['web', 'shadow', 'Android', 'iPhone'])(
  'two people write in one memo, and a reload finds it all (%s)',
  async view => {
    const { page, frames, memo } = await openMemoWindow(browser(), view, 'anna,mei')
    const [anna, mei] = frames
    await writeInto(anna, '# Plan\n**Anna** begins')
    await expect.poll(() => textIn(mei)).toBe('Plan|Anna begins')
    await writeInto(mei, '\n- from Mei')
    await expect.poll(() => textIn(anna)).toBe('Plan|Anna begins|from Mei')
    expect(
      await anna.locator('.ProseMirror h1, .ProseMirror strong, .ProseMirror li').allTextContents(),
    ).toEqual(['Plan', 'Anna', expect.stringContaining('from Mei')])
    expect(await anna.locator('.collaboration-carets__label').innerText()).toBe(people[0].name)
    await page.close()

    const again = await openMemoWindow(browser(), view, 'anna', memo)
    await expect.poll(() => textIn(again.frames[0])).toBe('Plan|Anna begins|from Mei')
    await again.page.close()
  },
)

test('a new token while somebody types leaves the caret, the keyboard and the history alone', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,mei')
  const [anna, mei] = frames
  await writeInto(anna, 'one two')
  await expect.poll(() => textIn(mei)).toBe('one two')
  await page.keyboard.press('ArrowLeft')
  const before = await anna.evaluateHandle(() => window.editor)
  await anna.evaluate(
    ([container, token]) => {
      const { bus } = (window as unknown as Record<string, Container>)[container]
      bus!.emit('auth.token.update', { token })
    },
    [CONTAINER_GLOBAL, newToken(people[2])],
  )
  await page.keyboard.type('!')
  await expect.poll(() => textIn(mei)).toBe('one tw!o')
  await page.keyboard.type('!')
  await expect.poll(() => textIn(mei)).toBe('one tw!!o')
  expect(await before.evaluate(editor => editor === window.editor)).toBe(true)
  await expect.poll(() => mei.locator('.collaboration-carets__label').innerText()).toBe(people[2].name)
  // How much one undo takes back depends on how fast the keys came.
  await expect
    .poll(async () => {
      await page.keyboard.press('ControlOrMeta+z')
      return textIn(anna)
    })
    .toBe('')
  await expect.poll(() => textIn(mei)).toBe('')
  await page.close()
})

test('what is written while the link is down reaches everybody when it is back', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna,mei')
  const [anna, mei] = frames
  await writeInto(anna, 'before')
  await expect.poll(() => textIn(mei)).toBe('before')
  await steerServer(page, memo, 'conditions', { linkDown: true })
  await writeInto(anna, ' Anna')
  await writeInto(mei, '\nMei')
  await steerServer(page, memo, 'conditions', { linkDown: false })
  await expect.poll(() => textIn(anna)).toBe('before Anna|Mei')
  await expect.poll(() => textIn(mei)).toBe('before Anna|Mei')
  await page.close()
})
