import { pathToFileURL } from 'node:url'
import { afterEach, expect, inject, test } from 'vitest'
import { notes } from '../../devhost/content/notes.ts'
import { type AppPage, openAppPage } from '../../devhost/testing/appPage.ts'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { LINE_START } from '../common/testing/caretKeys.ts'

const browser = browserForTests()
const hostUrl = inject('hostUrl')
let app: AppPage

afterEach(() => app.close())

/** Opens the page with a note in it; gives what the page tells the app, by the name of the callback, last one first. */
async function openNote(html: string, address = `${hostUrl}rich_note.html`) {
  app = await openAppPage(browser(), address)
  const told: Record<string, unknown[]> = {}
  const { page } = app
  await page.exposeFunction('tellTest', (name: string, value: unknown) => {
    told[name] = [value, ...(told[name] ?? [])]
  })
  await page.evaluate(html => {
    const { tellTest, RE, handleRichTextInit } = window as unknown as Record<string, CallableFunction> & {
      RE: { setHtml(html: string): void }
    }
    const callbacks = { get: (_: object, name: string) => (value: unknown) => tellTest(name, value) }
    Object.assign(window, { Orvik: new Proxy({}, callbacks) })
    window.navigation.addEventListener('navigate', event => {
      const { url } = event.destination
      // As the app does. Left to itself, the browser hands on no more taps after some of them.
      if (url.startsWith('re-state:')) event.preventDefault()
      tellTest('navigate', url)
    })
    RE.setHtml(html)
    handleRichTextInit({ language: 'en-US' })
  }, html)
  return { page, told }
}

test('a tap tells the formats, the kind of block and whether a card was tapped', async () => {
  const { page, told } = await openNote(
    '<div class="is-note"><div class="tag"><div style="text-align:center"><b>bold</b></div></div></div><div>plain</div>',
  )
  await page.getByText('bold').tap()
  await expect.poll(() => told.navigate?.[0]).toBe('re-state://bold,justifyCenter,div,pieces')
  await page.getByText('plain').tap()
  await expect.poll(() => told.navigate[0]).toMatch(/^re-state:\/\/(justifyLeft,)?div$/)
  await page.keyboard.press('ArrowLeft')
  await expect.poll(() => told.navigate.length).toBe(3)
  expect(told.onClickClientY).toHaveLength(3)
})

test('a tap on a preview names its place among all of them', async () => {
  const { page, told } = await openNote(
    `${notes['A day in messages']}${notes['Videos, mails and cards']}<img class="is-picture preview-goal" src="/files/picture/10x10/a.svg">`,
  )
  await page.locator('.is-video').tap()
  await expect.poll(() => told.onHandleRichText?.length).toBe(1)
  const info = JSON.parse(told.onHandleRichText[0] as string)
  expect(info).toMatchObject({ type: 3, index: 1 })
  expect(info.previewInfo).toHaveLength(3)
  expect(info.previewInfo[0]).toEqual({
    id: 'p-Harbour',
    url: '/files/picture/1200x800/Harbour.svg',
    type: 2,
    localId: 'l7',
    msgId: 'm7',
    receiverId: 2001,
    senderId: 1002,
    taskType: 1,
    expireTime: null,
  })
  expect(info.previewInfo[2]).toMatchObject({ type: 2, id: null })
})

test('files, mails and audio tell what they are, and one audio plays at a time', async () => {
  const { page, told } = await openNote(notes['A day in messages'] + notes['Videos, mails and cards'])
  const info = () => JSON.parse((told.onHandleRichText?.[0] ?? '{}') as string)
  await page.getByText('Timetable.PDF').tap()
  await expect.poll(info).toMatchObject({ type: 5, fileName: 'Timetable.PDF', msgId: 'm7' })
  await page.getByText('Minutes of the meeting').tap()
  await expect.poll(info).toEqual({ type: 9, emailid: 'e1', emailtype: 1 })
  const buttons = page.locator('.audio-btn')
  await buttons.nth(0).tap()
  await expect.poll(info).toMatchObject({ type: 4, url: '/files/missing/jo.m4a', flag: true })
  await buttons.nth(1).tap()
  await expect.poll(info).toMatchObject({ url: '/files/missing/mi.m4a', flag: true })
  expect(await page.locator('.ico-pause').count()).toBe(1)
  await buttons.nth(1).tap()
  await expect.poll(info).toMatchObject({ flag: false })
  expect(await page.locator('.ico-pause').count()).toBe(0)
})

test('a link in a piece is left to both, one around a piece to the piece', async () => {
  const { page, told } = await openNote(
    `<div class="is-file no-editable" src="/f"><div class="file-block"><div class="file-name">www.a.test-b.pdf</div></div></div>
    <a href="https://a.test"><img class="is-picture preview-goal" src="/files/picture/90x90/a.svg"></a>`,
  )
  await page.getByText('www.a.test-b.pdf').tap()
  await expect.poll(() => told.onHandleRichText).toHaveLength(1)
  await page.locator('.is-picture').tap()
  await expect.poll(() => told.onHandleRichText).toHaveLength(2)
  expect(told.onOpenBrowser).toEqual(['http://www.a.test-b.pdf'])
})

test('the app can prepare alone what it adds to a note later', async () => {
  const { page } = await openNote('')
  const added = await page.evaluate(() => {
    const { RE, ...app } = window as unknown as Record<string, CallableFunction> & {
      RE: { insertHTML(html: string): void }
    }
    RE.insertHTML(
      '<div class="is-file no-editable"><i class="file-img"></i><b class="file-block"><b class="file-name">a.pdf</b></b></div>',
    )
    app.handleContentedEdit()
    app.handleSetScale(5)
    app.handleImgBackgroundColor(5)
    app.handleConvertFileIcon()
    return document.querySelector('.is-file[contenteditable=false] > .file-img')!.className
  })
  expect(added).toBe('file-img h5-image-pdf')
})

test('the app opens a tapped link, and the note stays', async () => {
  const { page, told } = await openNote('<p>Go to https://a.test/b now</p>')
  await page.getByText('https://a.test/b').tap()
  await expect.poll(() => told.onOpenBrowser).toEqual(['https://a.test/b'])
  expect(page.url()).toBe(`${hostUrl}rich_note.html`)
})

test('whoever writes at the end of a link goes on while the mouse is on it', async () => {
  const { page } = await openNote('<p>https://a.test/b</p>')
  await page.evaluate('RE.focus()')
  await page.getByText('https://a.test/b').hover()
  await page.keyboard.type(' now')
  expect(await page.evaluate('RE.getText()')).toBe('https://a.test/b\u00a0now')
})

test('tells what is selected, and selects it again after the app took the focus', async () => {
  const { page, told } = await openNote('<p>one <b>two</b></p>')
  await page.evaluate(() => {
    const { getSelection, document } = window
    getSelection()!.selectAllChildren(document.querySelector('b')!)
  })
  await expect.poll(() => told.onSelectedHTML?.[0]).toBe('two')
  await page.evaluate(() => getSelection()!.removeAllRanges())
  await expect.poll(() => told.onSelectedHTML).toContain('')
  const selected = await page.evaluate(() => {
    ;(window as unknown as { restoreSelection(): void }).restoreSelection()
    return String(getSelection())
  })
  expect(selected).toBe('two')
})

test('what is typed in place of a search mark keeps nothing of its colour', async () => {
  const { page } = await openNote('<p>a boat</p>')
  await page.evaluate(`handleSearch('boat'); RE.focus()`)
  await page.locator('.match').selectText()
  await page.keyboard.press('Backspace')
  await page.keyboard.type('ship')
  expect(await page.evaluate('RE.getHtml()')).toBe('<p>a ship</p>')
})

test('Backspace deletes a picture above the caret, and what the app has inserted it with', async () => {
  const { page } = await openNote('<img class="is-picture" src="/files/picture/10x10/a.svg"><p>end</p>')
  await page.evaluate('RE.focus()')
  await page.evaluate(() => getSelection()!.setPosition(document.querySelector('.rich-wapper p'), 0))
  // The first one leads up to the picture.
  for (const key of ['Backspace', 'Backspace']) await page.keyboard.press(key)
  expect(await page.evaluate('RE.getText()')).toBe('end')
  expect(await page.locator('.is-picture').count()).toBe(0)

  await page.evaluate(`RE.insertImage('/files/picture/10x10/a.svg', 'a', 'a.svg', 2)`)
  for (const key of ['Backspace', 'Backspace']) await page.keyboard.press(key)
  expect(await page.locator('.is-picture').count()).toBe(0)
})

test('Backspace deletes a file that was inserted below a typed line', async () => {
  const { page } = await openNote('')
  await page.evaluate('RE.focus()')
  await page.keyboard.type('one')
  await page.keyboard.press('Enter')
  await page.evaluate(`RE.insertHTML('<div class="is-file no-editable">a.pdf</div>')`)
  await page.keyboard.press('Backspace')
  expect(await page.evaluate('RE.getHtml()')).toBe('one<div><br></div>')
})

test('the next word stands behind the lines that come from the clipboard of a keyboard', async () => {
  const { page } = await openNote('<p>one</p>')
  await page.evaluate('RE.focus()')
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.insertText', { text: ',\ntwo' })
  await page.keyboard.type('!')
  expect(await page.evaluate('RE.getHtml()')).toBe('<p>one,</p><p>two!</p>')
})

test.each([
  ['a tap beside', 'that begins a note', '', 1, 30],
  ['a tap beside', 'below a text', '<p>one</p>', 1, 30],
  ['a double tap beside', 'below a text', '<p>one</p>', 2, 30],
  ['a tap right above', 'below a text', '<p>one</p>', 1, -4],
])('what is typed after %s a file %s stands below the files', async (_tap, _place, above, taps, y) => {
  const file = '<div class="is-file no-editable">a.pdf</div>'
  const { page } = await openNote(`${above}${file}\n${file}<p>three</p>`)
  await page.evaluate('RE.focus()')
  const box = (await page.locator('.is-file').first().boundingBox())!
  for (let tap = 0; tap < taps; tap++) await page.touchscreen.tap(box.x - 5, box.y + y)
  await page.keyboard.type('two, ')
  expect(await page.evaluate('RE.getText()')).toMatch(/a.pdf\s+two, three$/)
})

test('words that are joined to a coloured line on dark paper can be read on light paper', async () => {
  const { page } = await openNote('<p style="color: red; background: yellow">one</p><p>two</p>')
  const colours = () =>
    page.getByText('two').evaluate(words => {
      const { color, backgroundColor } = getComputedStyle(words)
      return [color, backgroundColor]
    })
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.evaluate('RE.focus()')
  for (const key of [LINE_START, 'Backspace']) await page.keyboard.press(key)
  await page.emulateMedia({ colorScheme: 'light' })
  expect(await colours()).toEqual(['rgb(0, 0, 0)', 'rgb(255, 255, 255)'])
})

test('what is typed after a tap on a name stands below it', async () => {
  const { page } = await openNote('<p class="name no-editable">Aiko</p><p>one</p>')
  await page.locator('.name').tap()
  await page.keyboard.type('two, ')
  expect(await page.evaluate('RE.getText()')).toMatch(/^Aiko\s+two, one$/)
})

test('a piece that has lost its contenteditable, as in WebKit, is inserted whole', async () => {
  const { page } = await openNote('<p>12</p>')
  const file = '<div class="is-file no-editable"><div>a.pdf</div><div>1 MB</div></div>'
  await page.evaluate('RE.focus()')
  await page.keyboard.press('ArrowLeft')
  await page.evaluate(html => document.execCommand('insertHTML', false, html), file)
  expect(await page.evaluate('RE.getHtml()')).toBe(`<p>1</p>${file}<p>2</p>`)
  await page.keyboard.press('ControlOrMeta+z')
  expect(await page.evaluate('RE.getHtml()')).toBe('<p>12</p>')
})

test.each([
  ['plain text as typed', { 'text/plain': 'a <b>100%</b>\nb  c' }, 'a <b>100%</b>\n\n\nb\u00a0 c'],
  ['the paragraphs of HTML', { 'text/html': '<h1 onclick="x">a</h1><ul><li>b</li></ul>' }, 'a\n\nb'],
])('pastes %s', async (_name, data, text) => {
  const { page } = await openNote('')
  const pasted = await page.evaluate(data => {
    const root = document.querySelector<HTMLElement>('.rich-wapper')!
    root.focus()
    const clipboardData = new DataTransfer()
    for (const [type, value] of Object.entries(data)) clipboardData.setData(type, value!)
    root.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    // biome-ignore lint/performance/useDomNodeTextContent: the lines are wanted
    return root.innerText
  }, data)
  expect(pasted.trim()).toBe(text)
})

test('a box, a picture and a file that are cut and pasted again come back whole', async () => {
  const note =
    '<p><input type="checkbox" checked="">one <img class="is-picture" src="/files/picture/10x10/a.svg"></p>' +
    '<div class="is-file no-editable"><i class="file-img"></i><b class="file-block"><b class="file-name">a.pdf</b></b></div><p>two</p>'
  const { page } = await openNote(note)
  await page.evaluate('RE.focus()')
  for (const key of ['a', 'x', 'v']) await page.keyboard.press(`ControlOrMeta+${key}`)
  expect(await page.evaluate('RE.getHtml()')).toBe(note)
  expect(await page.locator('.h5-image-pdf').count()).toBe(1)
})

test('a line above a file can be cut', async () => {
  const file = '<div class="is-file no-editable">a.pdf</div>'
  const { page } = await openNote(`<p>one</p>${file}`)
  await page.getByText('one').click({ clickCount: 3 })
  await page.keyboard.press('ControlOrMeta+x')
  expect(await page.evaluate('RE.getHtml()')).toBe(`<p><br></p>${file}`)
})

test('a note says which boxes are ticked', async () => {
  const { page } = await openNote(
    '<p><input type="checkbox">one</p><p><input type="checkbox" checked="">two</p>',
  )
  for (const box of await page.locator('input').all()) await box.tap()
  expect(await page.evaluate('RE.getHtml()')).toBe(
    '<p><input type="checkbox" checked="">one</p><p><input type="checkbox">two</p>',
  )
})

test('a ticked box keeps its tick when its line joins the one above', async () => {
  const { page } = await openNote('<p>one</p><p><input type="checkbox">two</p>')
  await page.locator('input').tap()
  await page.evaluate(() => getSelection()!.setPosition(document.querySelector('p:last-child'), 0))
  await page.keyboard.press('Backspace')
  expect(await page.evaluate('RE.getHtml()')).toBe('<p>one<input type="checkbox" checked="">two</p>')
})

test('the built page shows a note from a file address, with its own pictures', async () => {
  const { page } = await openNote(notes['A day in messages'], pathToFileURL('dist/rich_note.html').href)
  const button = page.locator('.audio-btn').first()
  await button.tap()
  const background = await button.evaluate(each => getComputedStyle(each).backgroundImage)
  const loads = await page.evaluate(
    address => {
      const picture = new Image()
      picture.src = address
      return picture.decode().then(() => true)
    },
    background.slice(5, -2),
  )
  expect(loads).toBe(true)
})
