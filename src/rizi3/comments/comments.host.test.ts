import type { Frame, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn, writeInto } from '../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

const GIF = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/** Selects some words of the memo, or puts the caret before them. */
function select(frame: Frame, words: string, isCaret = false): Promise<void> {
  return frame.evaluate(
    ([words, isCaret]) => {
      const { commands, state, view } = window.editor!
      // At once: the editor's own command waits for a frame, and the next key would go elsewhere.
      view.focus()
      state.doc.descendants((node, position) => {
        const at = node.text?.indexOf(String(words)) ?? -1
        if (at < 0) return
        const from = position + at
        commands.setTextSelection({ from, to: isCaret ? from : from + String(words).length })
      })
    },
    [words, isCaret] as const,
  )
}

const commented = (frame: Frame) => frame.locator('.memo-comment').allTextContents()

test('a thread stays on its words for both when one splits the line, and a reply reaches the other', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,mei')
  await page.setViewportSize({ width: 2600, height: 1000 })
  const [anna, mei] = frames
  await writeInto(anna, 'one two three')
  await select(anna, 'two')
  await page.getByRole('button', { name: 'Comment on the selection' }).click()
  await anna.locator('.comment-editor-content').click()
  await page.keyboard.type('Why two?')
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect.poll(() => commented(mei)).toEqual(['two'])

  await select(anna, 'two', true)
  await page.keyboard.press('Enter')
  expect(await textIn(anna)).toBe('one |two three')
  for (const frame of frames) await expect.poll(() => commented(frame)).toEqual(['two'])
  await page.keyboard.press('ControlOrMeta+z')
  for (const frame of frames) await expect.poll(() => commented(frame)).toEqual(['two'])

  await mei.getByText('Why two?').click()
  await mei.locator('.comment-editor-content').click()
  await page.keyboard.type('Because.')
  await mei.getByRole('button', { name: 'Send' }).click()
  await anna.getByText('Because.').waitFor()
  await mei.getByRole('button', { name: 'Resolve' }).first().click()
  await expect.poll(() => commented(anna)).toEqual([])
  await page.close()
})

test('a half-written comment stays at its words when another begins', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'shadow', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [anna] = frames
  await writeInto(anna, 'one two three')
  for (const words of ['one', 'three']) {
    await select(anna, words)
    await page.getByRole('button', { name: 'Comment on the selection' }).click()
    const slot = anna.locator('.memo-comment-slot', { hasText: words })
    await slot.locator('.comment-editor-content').click()
    await page.keyboard.type(`About ${words}: $x$`)
  }
  await page.keyboard.press('ControlOrMeta+Enter')
  await anna.locator('.memo-comment-thread', { hasText: 'About three' }).waitFor()
  const half = anna.locator('.memo-comment-slot', { hasText: 'About one' })
  expect(await half.locator('blockquote').textContent()).toBe('one')
  await half.getByRole('button', { name: 'Send' }).click()
  await anna.locator('.memo-comment-thread', { hasText: 'About one' }).locator('.katex').waitFor()
  expect(await commented(anna)).toEqual(['one', 'three'])
  await page.close()
})

test('a half-written comment leaves the focus to the text, beside which there is no room for it', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'shadow', 'anna')
  const [anna] = frames
  const isInText = () => anna.evaluate(() => window.editor!.view.hasFocus())
  await writeInto(anna, 'one two three')
  for (const words of ['one', 'three']) {
    await select(anna, words)
    await page.getByRole('button', { name: 'Comment on the selection' }).click()
    const slot = anna.locator('.memo-comment-slot', { hasText: words })
    await slot.locator('.comment-editor-content:focus').waitFor()
    await page.keyboard.type(`About ${words}`)
    if (words === 'one') await slot.getByRole('button', { name: 'Cancel' }).press('Escape')
    else await slot.getByRole('button', { name: 'Send' }).press('Enter')
    await expect.poll(isInText).toBe(true)
  }
  await anna.locator('.memo-comment', { hasText: 'three' }).click()
  await anna.locator('.memo-comment-slot', { hasText: 'About one' }).waitFor()
  await page.keyboard.type('!')
  expect(await textIn(anna)).toContain('!')
  await page.close()
})

/** Begins a comment on some words, as one does with the host's button. */
async function beginComment(page: Page, memo: Frame, words: string, comment: string) {
  await select(memo, words)
  await page.getByRole('button', { name: 'Comment on the selection' }).click()
  await memo.locator('.memo-comment-slot.is-active .comment-editor-content:focus').waitFor()
  await page.keyboard.type(comment)
}

test('what somebody is writing stays when a colleague deletes its words or resolves its thread', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,mei')
  await page.setViewportSize({ width: 2600, height: 1000 })
  const [anna, mei] = frames
  await writeInto(anna, 'one two three')
  await beginComment(page, anna, 'two', 'Why two?')
  const send = anna.getByRole('button', { name: 'Send' })

  await select(mei, 'two')
  await page.keyboard.press('Delete')
  await anna.getByText('The commented text was deleted').waitFor()
  expect(await send.isDisabled()).toBe(true)
  expect(await anna.locator('.memo-comment-slot').evaluate(slot => slot.style.opacity)).toBe('')
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(() => commented(anna)).toEqual(['two'])
  await send.click()
  await expect.poll(() => commented(mei)).toEqual(['two'])

  await anna.getByText('Why two?').click()
  await anna.locator('.comment-editor-content').click()
  await page.keyboard.type('Because')
  await mei.getByRole('button', { name: 'Resolve' }).click()
  await anna.getByText('This comment was resolved or deleted').waitFor()
  expect(await anna.locator('.comment-editor-content').textContent()).toBe('Because')
  expect(await send.isDisabled()).toBe(true)
  await anna.getByRole('button', { name: 'Cancel' }).click()
  await anna.locator('.memo-comment-slot').waitFor({ state: 'detached' })
  await page.close()
})

test('a comment outlasts undo in a line in which a colleague writes, cut and paste, and a reload', async () => {
  const { page, memo, frames } = await openMemoWindow(browser(), 'web', 'anna,mei')
  await page.setViewportSize({ width: 2600, height: 1000 })
  const [anna, mei] = frames
  await writeInto(anna, 'one two three')
  await beginComment(page, anna, 'two', 'Why two?')
  await page.keyboard.press('ControlOrMeta+Enter')
  const expectCommented = async (text: string, seats = frames) => {
    for (const frame of seats) {
      await expect.poll(() => textIn(frame)).toBe(text)
      await expect.poll(() => commented(frame)).toEqual(['two'])
    }
  }
  await expectCommented('one two three')

  await select(anna, 'three', true)
  await page.keyboard.press('ControlOrMeta+Alt+1')
  await mei.locator('h1').waitFor()
  await select(mei, 'three', true)
  await page.keyboard.type('and ')
  await expectCommented('one two and three')
  await select(anna, 'three', true)
  await page.keyboard.press('ControlOrMeta+z')
  await mei.locator('h1').waitFor({ state: 'detached' })
  await expectCommented('one two and three')

  await select(anna, 'one two ')
  await page.keyboard.press('ControlOrMeta+x')
  await expect.poll(() => textIn(mei)).toBe('and three')
  await select(mei, 'and', true)
  await page.keyboard.type('four ')
  await expect.poll(() => textIn(anna)).toBe('four and three')
  await select(anna, 'three', true)
  await page.keyboard.press('ControlOrMeta+v')
  await expectCommented('four and one two three')
  await page.close()

  const again = await openMemoWindow(browser(), 'web', 'anna,mei', memo)
  await expectCommented('four and one two three', again.frames)
  await again.page.close()
})

test('a comment on a picture stays with the one that is pasted over it, and goes back with undo', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,mei')
  await page.setViewportSize({ width: 2600, height: 1000 })
  const [anna, mei] = frames
  const selectPicture = () =>
    anna.evaluate(() => {
      window.editor!.view.focus()
      window.editor!.commands.setNodeSelection(0)
    })
  await anna.evaluate(src => {
    window.editor!.commands.setContent([{ type: 'image', attrs: { src } }, { type: 'paragraph' }])
  }, `data:image/gif;base64,${GIF}`)
  await anna.locator('img[src*="/stored/"]').waitFor()
  await selectPicture()
  await page.getByRole('button', { name: 'Comment on the selection' }).click()
  await anna.locator('.comment-editor-content:focus').waitFor()
  await page.keyboard.type('Too dark')
  await page.keyboard.press('ControlOrMeta+Enter')
  await mei.getByText('Too dark').waitFor()

  await selectPicture()
  const before = await anna.locator('.ProseMirror img').getAttribute('src')
  await anna.evaluate(content => {
    const clipboardData = new DataTransfer()
    const bytes = Uint8Array.from(atob(content), letter => letter.charCodeAt(0))
    clipboardData.items.add(new File([bytes], 'brighter.gif', { type: 'image/gif' }))
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    window.editor!.view.dom.dispatchEvent(event)
  }, GIF)
  const isCommented = (frame: Frame) => frame.locator('.ProseMirror .memo-comment').count()
  await expect.poll(() => mei.locator('.ProseMirror img').getAttribute('src')).not.toBe(before)
  for (const frame of frames) await expect.poll(() => isCommented(frame)).toBe(1)
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(() => mei.locator('.ProseMirror img').getAttribute('src')).toBe(before)
  for (const frame of frames) await expect.poll(() => isCommented(frame)).toBe(1)
  await page.close()
})

test('the focus returns to the text after a comment, and Escape keeps what was written', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'shadow', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [anna] = frames
  await writeInto(anna, 'one two three')
  await beginComment(page, anna, 'two', 'Why two?')
  await page.keyboard.press('Escape')
  await page.keyboard.type('A')
  expect(await textIn(anna)).toBe('one twoA three')
  await anna.locator('.comment-editor-content', { hasText: 'Why two?' }).click()
  await page.keyboard.press('ControlOrMeta+Enter')
  await anna.locator('.memo-comment-thread', { hasText: 'Why two?' }).waitFor()
  await page.keyboard.type('B')
  expect(await textIn(anna)).toBe('one twoAB three')
  await beginComment(page, anna, 'three', 'No')
  await anna.getByRole('button', { name: 'Cancel' }).click()
  await page.keyboard.type('C')
  expect(await textIn(anna)).toBe('one twoAB threeC')
  await page.close()
})

test('a half-written reply goes on with the next "Reply", to words and to the memo', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [anna] = frames
  await writeInto(anna, 'one two three')
  await beginComment(page, anna, 'two', 'Why two?')
  await page.keyboard.press('ControlOrMeta+Enter')
  await anna.locator('.memo-comment-invitation').click()
  await anna.locator('.comment-editor-content:focus').waitFor()
  await page.keyboard.type('Well done')
  await page.keyboard.press('ControlOrMeta+Enter')
  for (const text of ['Why two?', 'Well done']) {
    const comment = anna.locator('.memo-comment-card', { hasText: text })
    for (const words of ['Because', ' I say so']) {
      await select(anna, 'three', true)
      await comment.hover()
      await comment.getByRole('button', { name: 'Reply' }).click()
      await anna.locator('.comment-editor-content:focus').waitFor()
      await page.keyboard.type(words)
    }
    const reply = anna.locator('.comment-editor-content', { hasText: 'Because I say so' })
    await reply.waitFor()
    await page.keyboard.press('ControlOrMeta+Enter')
    await reply.waitFor({ state: 'detached' })
  }
  expect(await textIn(anna)).toBe('one two three')
  await page.close()
})

test('a half-written comment goes on at its words, outlasts another memo and a reload by mistake, and belongs to its writer', async () => {
  const { page, memo: name, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [memo] = frames
  await writeInto(memo, 'one two three')
  await beginComment(page, memo, 'two', 'Why')
  await page.keyboard.press('Escape')
  await beginComment(page, memo, 'two', ' two')
  await beginComment(page, memo, 'two', '?')
  const input = memo.locator('.comment-editor-content')
  expect(await input.allTextContents()).toEqual(['Why two?'])

  const configure = async (configuration: object) => {
    await page.getByLabel('Command').fill('editor.config')
    await page.getByLabel('Content as JSON').fill(JSON.stringify(configuration))
    await page.locator('form').getByRole('button', { name: 'Send' }).click()
  }
  await configure({ docLocalId: `${name}-2` })
  await input.waitFor({ state: 'detached' })
  await configure({ docLocalId: name })
  const isShown = () => memo.locator('.memo-comment-slot').evaluate(slot => slot.style.opacity !== '0')
  await expect.poll(isShown).toBe(true)
  expect(await input.allTextContents()).toEqual(['Why two?'])

  const question = page.waitForEvent('dialog')
  void page.reload().catch(() => {})
  await (await question).dismiss()
  expect(await input.allTextContents()).toEqual(['Why two?'])

  const connection = page.waitForEvent('websocket', socket => socket.url().includes('userId=mei'))
  await configure({ userId: 'mei', token: 'dev-mei-1' })
  await connection
  await input.waitFor({ state: 'detached' })
  await page.close()
})

test('a card that stands far from its text is in sight when it opens', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.setViewportSize({ width: 1900, height: 700 })
  const [anna] = frames
  await writeInto(anna, `one two three four five${'\n'.repeat(30)}`)
  for (const words of ['one', 'two', 'three', 'four', 'five']) {
    await beginComment(page, anna, words, `${'Line\n'.repeat(6)}About ${words}`)
    await page.keyboard.press('ControlOrMeta+Enter')
    await anna.locator('.memo-comment-thread', { hasText: `About ${words}` }).waitFor()
  }
  await anna.getByText('About five').click()
  const input = anna.locator('.memo-comment-slot.is-active .comment-editor-content')
  const isInSight = () =>
    input.evaluate(element => {
      const { top, bottom } = element.getBoundingClientRect()
      return top > 0 && bottom < innerHeight
    })
  await expect.poll(isInSight).toBe(true)
  await page.close()
})

test('a card moves with its text while a word above it is composed', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [anna] = frames
  await writeInto(anna, 'first\nsecond')
  await beginComment(page, anna, 'second', 'About it')
  await page.keyboard.press('ControlOrMeta+Enter')
  const topOf = async (place: string) => Math.round((await anna.locator(place).boundingBox())!.y)
  await anna.locator('.memo-comment').waitFor()
  const start = await topOf('.memo-comment')
  await select(anna, 'first', true)
  const text = 'ni hao '.repeat(30)
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text, selectionStart: 0, selectionEnd: text.length })
  await expect.poll(() => topOf('.memo-comment')).toBeGreaterThan(start)
  await expect.poll(async () => (await topOf('.memo-comment-slot')) - (await topOf('.memo-comment'))).toBe(0)
  await page.close()
})

test('a file of a half-written comment is uploaded while its input is closed', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  await page.setViewportSize({ width: 1900, height: 1000 })
  const [anna] = frames
  await writeInto(anna, 'one two three')
  await select(anna, 'two')
  await page.getByRole('button', { name: 'Comment on the selection' }).click()
  await page.getByRole('button', { name: 'Slow uploads' }).click()
  await anna.getByRole('button', { name: 'Attach a file' }).click()
  await page.getByRole('button', { name: 'A document' }).click()
  await anna.locator('[data-status=uploading]').waitFor()
  await anna.getByRole('button', { name: 'Collapse' }).click()
  const results = page.locator('.traffic li', { hasText: 'HostFileUploadResult' })
  await results.first().waitFor()
  await anna.getByRole('button', { name: 'Comments' }).click()
  await anna.locator('[data-status=success]', { hasText: 'Letter.pdf' }).waitFor()
  await anna.getByRole('button', { name: 'Send' }).click()
  await anna.locator('.memo-comment-card', { hasText: 'Letter.pdf' }).waitFor()
  await page.close()
})

test('in the native app a comment is written in a page of its own and counted beside its words', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'iPhone', 'anna')
  const [memo] = frames
  await writeInto(memo, 'one two three')
  await select(memo, 'two')
  await page.getByRole('button', { name: 'Comment on the selection' }).tap()
  const sheet = page.frameLocator('.comment-sheet iframe')
  await sheet.locator('.comment-editor-content').tap()
  await page.keyboard.type('Why two?')
  await sheet.getByRole('button', { name: 'Send' }).tap()
  await page.locator('.comment-sheet').waitFor({ state: 'detached' })
  // The next letter doesn't replace the words, which are still selected when the memo gets the focus.
  await memo.locator('.ProseMirror p').first().tap()
  await page.keyboard.type('!')
  await expect.poll(() => textIn(memo)).toBe('one two three!')
  await memo.locator('.memo-comment-bubble', { hasText: '1' }).tap()
  await sheet.getByText('Why two?').waitFor()
  expect(await commented(memo)).toEqual(['two'])

  // The server leaves this device out of its notices.
  await sheet.getByRole('button', { name: 'More' }).tap()
  await sheet.getByRole('menuitem', { name: 'Resolve' }).tap()
  await expect.poll(() => commented(memo)).toEqual([])
  await page.locator('.comment-sheet').waitFor({ state: 'detached' })
  await page.close()
})

test('in the native app, too, what somebody is writing outlasts its words and its thread', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'iPhone', 'anna')
  const [anna] = frames
  const desk = await openMemoWindow(browser(), 'web', 'mei', memo)
  await desk.page.setViewportSize({ width: 1600, height: 1000 })
  const [mei] = desk.frames
  await writeInto(anna, 'one two three')
  await expect.poll(() => textIn(mei)).toBe('one two three')
  await select(anna, 'two')
  await page.getByRole('button', { name: 'Comment on the selection' }).tap()
  const sheet = page.frameLocator('.comment-sheet iframe').last()
  const input = sheet.locator('.comment-editor-content')
  await input.tap()
  await page.keyboard.type('Why two?')

  await select(mei, 'two')
  await desk.page.keyboard.press('Delete')
  await page.getByText(/^The commented text was deleted/).waitFor()
  await desk.page.keyboard.press('ControlOrMeta+z')
  await expect.poll(() => commented(anna)).toEqual(['two'])
  await sheet.getByRole('button', { name: 'Send' }).tap()
  await mei.getByText('Why two?').waitFor()

  await anna.locator('.memo-comment-bubble').tap()
  await sheet.getByRole('button', { name: 'More' }).tap()
  await sheet.getByRole('menuitem', { name: 'Reply' }).tap()
  await input.tap()
  await page.keyboard.type('Because')
  await mei.getByRole('button', { name: 'Resolve' }).click()
  await page.getByText(/^These comments were resolved/).waitFor()
  await sheet.getByRole('button', { name: 'Send' }).tap()
  await page.getByText(/^This comment was resolved or deleted/).waitFor()
  expect(await input.textContent()).toBe('Because')
  await desk.page.close()
  await page.close()
})
