import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { notes } from '../../devhost/content/notes.ts'
import { composeOverLines } from '../common/composeOverLines.ts'
import { compose } from '../common/testing/compose.ts'
import { showPlaceholderWhenEmptied } from './emptiedNote.ts'
import { errorImg } from './failedPicture.ts'
import { spareHalfSelected } from './halfSelected.ts'
import { handleRichTextInit } from './initialise.ts'
import { handleSetScale } from './mediaSize.ts'
import { inNote, listenInNote } from './noteRoot.ts'
import { convertPasteHtml, paste } from './paste.ts'
import { deletePieceByPiece } from './pieceDeletion.ts'
import { RichEditor } from './richEditor.ts'
import { handleSearch } from './search.ts'
import { handleTextLink } from './textLinks.ts'

let editor: RichEditor

beforeEach(() => {
  document.body.innerHTML = '<div id="zss_editor_content" style="width:356px" contenteditable="true"></div>'
  editor = new RichEditor(document.body.firstElementChild as HTMLElement)
  Object.assign(window, { errorImg: () => {} })
})

afterEach(() => {
  vi.useRealTimers()
})

/** The note's marked texts, or the addresses of its links. */
const marked = () => inNote('.match').map(mark => mark.textContent)
const linked = () => inNote('a').map(link => [link.textContent, link.getAttribute('href')])

test.each([
  ['See www.a.test/b. Then go.', [['www.a.test/b', 'http://www.a.test/b']]],
  [
    'HTTPS://A.test, (http://b.test/?q=1&r=2)!',
    [
      ['HTTPS://A.test', 'HTTPS://A.test'],
      ['http://b.test/?q=1&r=2', 'http://b.test/?q=1&r=2'],
    ],
  ],
  ['<b>x</b> at http://a.test <i>', [['http://a.test', 'http://a.test']]],
])('links the addresses in %s', (text, links) => {
  editor.editor.textContent = text
  handleTextLink()
  handleTextLink()
  expect(linked()).toEqual(links)
  expect(editor.editor.textContent).toBe(text)
})

test('marks every word of a search, in any case, as the characters that they are', () => {
  editor.setHtml('<p>The boat, a <a href="//a.test">BOAT</a>; a.b axb &lt;b&gt;the&lt;/b&gt;</p>')
  handleSearch('boat the')
  expect(marked()).toEqual(['The', 'boat', 'BOAT', 'the'])
  handleSearch(' a.b ')
  expect(marked()).toEqual(['a.b'])
  handleSearch('')
  expect(marked()).toEqual([])
})

test('what is written during a search stays, and the caret with it', () => {
  editor.setHtml('<p>one two</p>')
  editor.focus()
  getSelection()!.setPosition(editor.editor.querySelector('p')!.firstChild, 5)
  handleSearch('two')
  document.execCommand('insertText', false, 'XX')
  handleSearch('')
  document.execCommand('insertText', false, 'Y')
  expect(editor.getHtml()).toBe('<p>one tXXYwo</p>')
})

test('words stand at the end of a note also after a search', async () => {
  editor.setHtml('one')
  editor.focus()
  handleSearch('o')
  await cdp().send('Input.insertText', { text: ' two' })
  expect(editor.getHtml()).toBe('one two')
})

test.each(Object.entries(notes))(
  'gives a note back as it was given, whatever is shown: %s',
  (_name, note) => {
    const withoutAddresses = note.replaceAll('https://', '').replaceAll('www.', '')
    editor.setHtml(withoutAddresses)
    handleRichTextInit({ language: 'de-DE', systemNowTime: 2000 })
    handleSearch('a e')
    for (const picture of inNote('img') as HTMLImageElement[]) errorImg(picture)
    expect(editor.getHtml()).toBe(withoutAddresses)
  },
)

test('an edited note holds the edit and each piece as it was given', () => {
  editor.setHtml(notes['Pictures that failed or expired'])
  const given = inNote('.is-picture').map(picture => picture.outerHTML)
  handleRichTextInit({ systemNowTime: 2000 })
  expect(inNote('.is-picture')[0].getAttribute('src')).toContain('chat_phote_picture_error.png')
  editor.insertHTML('<p>new</p>')
  for (const picture of [...given, 'new']) expect(editor.getHtml()).toContain(picture)
})

test("an address that the app sets after the page's own stays", () => {
  editor.setHtml('<img class="is-picture" src="/old.png">')
  const picture = inNote('img')[0] as HTMLImageElement
  vi.useFakeTimers()
  errorImg(picture)
  picture.setAttribute('src', '/new.png')
  vi.runAllTimers()
  expect(editor.getHtml()).toBe('<img class="is-picture" src="/new.png">')
})

test('pictures fill their column and keep their proportions', () => {
  const picture = (more: string) => `<img class="is-picture" src="data:," ${more}>`
  editor.setHtml(
    [
      picture('data-width="1200" data-height="800"'),
      picture('data-width="100" data-height="50"'),
      picture('data-width="9" data-height="9" data-expiretime="5"'),
      picture('style="height:20px"'),
      picture('class="is-new-picture is-picture"').replace('class="is-picture" ', ''),
      '<div class="is-video" src="a.mp4"></div>',
    ].join(''),
  )
  handleSetScale(6)
  expect(
    inNote('img, div').map(({ style }) => `${style.width} ${style.height} ${style.objectFit}`.trim()),
  ).toEqual(['350px 233px', '350px 175px', '350px 175px none', '350px 20px', '', '350px 175px'])
  expect(inNote('img')[2].dataset.width).toBeUndefined()
})

test('a failing picture is tried three times, its thumbnail three times, and then replaced', () => {
  vi.useFakeTimers()
  editor.setHtml('<img class="is-picture" src="/a.png" data-thumbnail="/small.png">')
  const picture = inNote('img')[0] as HTMLImageElement
  const addresses: (string | null)[] = []
  for (let failure = 1; failure <= 6; failure++) {
    addresses.push(picture.getAttribute('src'))
    errorImg(picture)
    vi.advanceTimersByTime(1500)
  }
  expect(addresses).toEqual(['/a.png', '/a.png', '/a.png', '/small.png', '/small.png', '/small.png'])
  expect(picture.style.background).toContain('ico_img_error_bg.png')
  picture.dispatchEvent(new Event('load'))
  expect(picture.style.cssText).toBe('background: rgb(255, 255, 255); width: 350px;')
})

test.each([
  ['paragraphs of a list', '<div style="a"><span>a</span></div><ul><li>b</li></ul>', '<p>a</p><p>b</p>'],
  ['nested blocks without empty ones', '<div> <div>a</div><div><br></div></div>', '<p>a</p><p><br></p>'],
  ['no styles or scripts', '<style>p{}</style><script>x</script>a<br class="b">b', 'a<br>b'],
  ['text that names a style', '<p>a style="b" c</p>', '<p>a style="b" c</p>'],
  [
    'cells apart, and each row in its line',
    '<table><tr><td>12</td><td>34</td></tr><tr><td>5</td><td>6</td></tr></table>',
    '<p>12 34</p><p>5 6</p>',
  ],
  ['headings and code in lines', '<h1>a</h1><h2>b</h2><pre>c\nd</pre>', '<p>a</p><p>b</p><p>c<br>d</p>'],
  ['no tags put together from pieces', '<<x>img src=a onerror=b>', '&lt;img src=a onerror=b&gt;'],
])('pastes %s', (_name, html, pasted) => expect(convertPasteHtml(html)).toBe(pasted))

test('a paste that holds no text takes nothing away', () => {
  editor.setHtml('<p>one</p>')
  getSelection()!.selectAllChildren(inNote('p')[0])
  const data = new DataTransfer()
  paste(data, editor)
  data.setData('text/html', '<img src="a.png">')
  paste(data, editor)
  expect(editor.getHtml()).toBe('<p>one</p>')
})

test('an emptied note counts as empty, until somebody comes back and undoes that', () => {
  showPlaceholderWhenEmptied()
  editor.setHtml('<p>one</p><p>two</p>')
  editor.focus()
  document.execCommand('selectAll')
  document.execCommand('delete')
  editor.blurFocus()
  expect(editor.getHtml()).toBe('')
  editor.focus()
  document.execCommand('undo')
  expect(editor.getHtml()).toBe('<p>one</p><p>two</p>')
})

test('null in place of a text writes nothing', () => {
  editor.setHtml(null)
  editor.appendHtml(null)
  editor.setPlaceholder(null)
  handleSearch(null)
  expect([editor.getHtml(), editor.editor.getAttribute('placeholder')]).toEqual(['', ''])
})

test('what is added to a new note goes to its end, wherever the caret was in the one before', () => {
  editor.setHtml('<p>one</p>')
  editor.focus()
  editor.blurFocus()
  editor.setHtml('<p>two</p><p>three</p>')
  editor.insertHTML('<p>four</p><p>five</p>')
  expect(editor.getText().match(/\w+/g)).toEqual(['two', 'threefour', 'five'])
})

const PIECE =
  '<div class="is-text-reply no-editable"><p class="name">a</p><div class="describe">b</div></div>'

test.each([
  ['in a line', 1, `<p>1</p>${PIECE}${PIECE}<p>x2</p>`],
  ['at the end', 2, `<p>12</p>${PIECE}${PIECE}x`],
])('pieces that are inserted %s stay whole, and the writing goes on after them', (_name, offset, html) => {
  editor.setHtml('<p>12</p>')
  editor.focus()
  getSelection()!.setPosition(inNote('p')[0].firstChild, offset)
  editor.insertHTML(PIECE)
  editor.insertHTML(PIECE)
  document.execCommand('insertText', false, 'x')
  expect(editor.getHtml()).toBe(html)
})

test('somebody can write below a piece that ends the note, and changes nothing until then', () => {
  editor.setHtml(`<p>1</p>${PIECE}`)
  handleRichTextInit()
  const text = editor.getText()
  editor.focus()
  expect([editor.getHtml(), editor.getText()]).toEqual([`<p>1</p>${PIECE}`, text])
  document.execCommand('insertText', false, 'x')
  expect(editor.getHtml()).toBe(`<p>1</p>${PIECE}x`)
})

test.each([
  ['a line', `<p>1</p>${PIECE}`],
  ['a list', `<ul><li>1</li></ul>${PIECE}`],
  ['a line of its own, before a wrapped one', `<div>1</div><div>${PIECE}</div>`],
])('one writes on behind a piece that is inserted behind %s and before another one', (_where, html) => {
  editor.setHtml(html)
  const line = document.createTreeWalker(editor.editor, NodeFilter.SHOW_TEXT).nextNode()
  getSelection()!.setPosition(line, 1)
  editor.insertHTML(PIECE)
  document.execCommand('insertText', false, 'x')
  expect(editor.getText().replace(/\s+/g, ' ')).toBe('1 a b x a b')
})

test('undoing the insertion of a piece leaves nothing of it', () => {
  editor.setHtml('<p>1</p><p><br></p>')
  editor.focus()
  editor.insertHTML(PIECE)
  document.execCommand('undo')
  expect(editor.getHtml()).toBe('<p>1</p><p><br></p>')
})

test('redo brings an inserted piece back, and the words behind it', () => {
  editor.setHtml(`<p>1</p>${PIECE}`)
  editor.focus()
  editor.insertHTML(PIECE)
  document.execCommand('insertText', false, 'x')
  for (const command of ['undo', 'undo', 'redo', 'redo']) document.execCommand(command)
  expect(editor.getHtml()).toBe(`<p>1</p>${PIECE}${PIECE}x`)
})

test('a letter after the redo of a file stands behind the file', async () => {
  editor.setHtml('<p>one</p><p>two</p>')
  editor.focus()
  getSelection()!.setPosition(inNote('p')[0].firstChild, 3)
  editor.insertHTML(PIECE)
  for (const command of ['undo', 'redo']) document.execCommand(command)
  await userEvent.keyboard('x')
  expect(editor.getHtml()).toBe(`<p>one</p>${PIECE}<p>xtwo</p>`)
})

test('undo brings nothing of the note before into the next one, which keeps the caret', () => {
  editor.setHtml('<p>one</p><p>two</p><p>three</p>')
  editor.focus()
  document.execCommand('selectAll')
  document.execCommand('insertText', false, 'x')
  editor.setHtml('<p>four</p>')
  document.execCommand('undo')
  document.execCommand('insertText', false, 'y')
  expect(editor.getHtml()).toBe('<p>foury</p>')
})

test('redo brings no file of the note before into the next one', () => {
  editor.setHtml('<p>12</p>')
  editor.focus()
  getSelection()!.setPosition(inNote('p')[0].firstChild, 1)
  editor.insertHTML(PIECE)
  editor.setHtml('<p>next</p>')
  for (const command of ['undo', 'redo']) document.execCommand(command)
  expect(editor.getHtml()).toBe('<p>next</p>')
})

test('what is inserted after a tap on a fixed piece comes behind it', () => {
  const piece = '<div class="no-editable">0:42</div>'
  editor.setHtml(`<p>one</p>${piece}<p>two</p>`)
  editor.focus()
  getSelection()!.setPosition(editor.editor.querySelector('.no-editable')!.firstChild, 2)
  editor.insertHTML('<b>new</b>')
  expect(editor.getHtml()).toMatch(`<p>one</p>${piece}<`)
  expect(editor.getText()).toMatch(/0:42\s+newtwo/)
})

test('undo takes back what was inserted after a tap on the first of two fixed pieces', () => {
  editor.setHtml(PIECE + PIECE)
  editor.focus()
  getSelection()!.setPosition(editor.editor.querySelector('.describe')!.firstChild, 1)
  editor.insertHTML('<b>new</b>')
  expect(editor.getText().match(/\w+/g)).toEqual(['a', 'b', 'new', 'a', 'b'])
  document.execCommand('undo')
  expect(editor.getText().match(/\w+/g)).toEqual(['a', 'b', 'a', 'b'])
})

test('after "Select all" in a note that begins with a file, one composes and inserts at its end, and can undo both', async () => {
  editor.setHtml(`${PIECE}<p>one</p>`)
  editor.focus()
  await userEvent.keyboard('{Control>}a{/Control}')
  await compose('two')
  expect(editor.getHtml()).toBe(`${PIECE}<p>onetwo</p>`)
  await userEvent.keyboard('{Control>}a{/Control}')
  editor.insertHTML(PIECE)
  expect(editor.getText().match(/\w+/g)).toEqual(['a', 'b', 'onetwo', 'a', 'b'])
  for (const command of ['undo', 'undo']) document.execCommand(command)
  expect(editor.getHtml()).toBe(`${PIECE}<p>one</p>`)
})

test('one writes below both files when the app gives the focus back after a tap on the first', () => {
  editor.setHtml(`${PIECE}${PIECE}<p>one</p>`)
  getSelection()!.setPosition(editor.editor.querySelector('.describe')!.firstChild, 1)
  editor.focus()
  document.execCommand('insertText', false, 'x')
  expect(editor.getHtml()).toBe(`${PIECE}${PIECE}<p>xone</p>`)
})

test('a word replaces what is selected from a text into a fixed piece, and no more', async () => {
  spareHalfSelected()
  editor.setHtml('<p>one two</p><div class="no-editable">0:42</div><p>three</p>')
  editor.focus()
  const piece = editor.editor.querySelector('.no-editable')!
  getSelection()!.setBaseAndExtent(piece.previousSibling!.firstChild!, 4, piece.firstChild!, 2)
  await cdp().send('Input.insertText', { text: 'new' })
  expect(editor.getHtml()).toBe('<p>one new</p><div class="no-editable">0:42</div><p>three</p>')
  listenInNote('beforeinput', composeOverLines)
  getSelection()!.setBaseAndExtent(piece.previousSibling!.firstChild!, 7, piece.firstChild!, 2)
  await compose('er')
  expect(editor.getHtml()).toBe('<p>one newer</p><div class="no-editable">0:42</div><p>three</p>')
})

test('a typed letter replaces what is selected from a text up into a fixed piece, and no more', async () => {
  spareHalfSelected()
  editor.setHtml(`<p>one</p>${PIECE}<p>two</p>`)
  editor.focus()
  const text = editor.editor.lastChild!.firstChild!
  getSelection()!.setBaseAndExtent(text, 3, editor.editor.querySelector('.describe')!, 1)
  await userEvent.keyboard('X')
  expect(editor.getHtml()).toBe(`<p>one</p>${PIECE}<p>X</p>`)
})

test('a word of an input method replaces the selected files, and spares the line above', async () => {
  listenInNote('beforeinput', composeOverLines)
  for (const areLinesTouched of [true, false]) {
    editor.setHtml(`<p>one</p>${PIECE}${PIECE}<p>three</p>`)
    editor.focus()
    const { firstChild, lastChild } = editor.editor
    if (areLinesTouched)
      getSelection()!.setBaseAndExtent(firstChild!.firstChild!, 3, lastChild!.firstChild!, 0)
    else getSelection()!.setBaseAndExtent(editor.editor, 1, editor.editor, 3)
    await compose(' two ')
    expect(editor.getText().replaceAll('\u00a0', ' ')).toBe('one two three')
  }
})

test('Backspace deletes one of several files, whether the browser tells of the key or of the deletion', async () => {
  deletePieceByPiece()
  for (const start of ['', 'one<br>', '<p>one</p>']) {
    editor.setHtml(`${start}${PIECE}${PIECE}${PIECE}<p>two</p>`)
    editor.focus()
    getSelection()!.setPosition(editor.editor.lastChild!.firstChild, 0)
    editor.editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'Backspace' }))
    expect(editor.getHtml()).toBe(`${start}${PIECE}${PIECE}<p>two</p>`)
    await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: ['DeleteBackward'] })
    expect(editor.getHtml()).toBe(`${start}${PIECE}<p>two</p>`)
    editor.editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'Backspace' }))
    expect(editor.getHtml()).toBe(`${start}<p>two</p>`)
    for (let deleted = 3; deleted > 0; deleted--) document.execCommand('undo')
    expect(editor.getHtml()).toBe(`${start}${PIECE}${PIECE}${PIECE}<p>two</p>`)
  }
})

test('a letter after the undo of a deleted file spares the file', async () => {
  deletePieceByPiece()
  editor.setHtml(`<p>one</p>${PIECE}<p>two</p>`)
  editor.focus()
  getSelection()!.setPosition(editor.editor.lastChild!.firstChild, 0)
  await userEvent.keyboard('{Backspace}')
  document.execCommand('undo')
  await userEvent.keyboard('X')
  expect(editor.getHtml()).toBe(`<p>one</p>${PIECE}<p>Xtwo</p>`)
})

test('Backspace deletes no file while a button in the note has the focus', async () => {
  deletePieceByPiece()
  editor.setHtml(`${PIECE}<div contenteditable="false"><button></button></div><p>two</p>`)
  const html = editor.getHtml()
  for (const isEditable of [true, false]) {
    editor.setInputEnabled(isEditable)
    getSelection()!.setPosition(editor.editor.lastChild!.firstChild, 0)
    editor.editor.querySelector('button')!.focus()
    await userEvent.keyboard('{Backspace}')
    expect(editor.getHtml()).toBe(html)
  }
})

test('an input method writes each letter once in the empty line that ends a note', async () => {
  for (const placeCaret of [() => {}, () => editor.setCursorsParentLast()]) {
    editor.setHtml('<p>one</p><p><br></p>')
    editor.blurFocus()
    editor.focus()
    placeCaret()
    await compose('two')
    expect(editor.getHtml()).toBe('<p>one</p><p>two</p>')
  }
})

test('a word of an input method stands once, and behind the file that ends a note, where a picture was deleted', async () => {
  editor.setHtml(`<p>one</p>${PIECE}`)
  editor.focus()
  document.execCommand('insertHTML', false, '<img src="data:,">')
  await userEvent.keyboard('{Backspace}')
  await compose('two')
  expect(editor.getHtml()).toBe(`<p>one</p>${PIECE}two`)
})

test('the words of a fixed piece stay selected when somebody writes over them', async () => {
  spareHalfSelected()
  editor.setHtml('<div class="no-editable">0:42</div><p>one</p>')
  editor.focus()
  getSelection()!.selectAllChildren(editor.editor.firstChild!)
  await cdp().send('Input.insertText', { text: 'new' })
  expect([editor.getText().trim(), String(getSelection())]).toEqual(['0:42\n\none', '0:42'])
})

test('a note that is only read takes no paste', () => {
  editor.setHtml('<p>one</p>')
  editor.setInputEnabled(false)
  const data = new DataTransfer()
  data.setData('text/plain', 'two')
  paste(data, editor)
  expect(editor.getHtml()).toBe('<p>one</p>')
})

test('what the app adds to a note that is only read comes below its last line', () => {
  editor.setHtml('<p>one</p>')
  editor.setInputEnabled(false)
  editor.insertHTML('<p>two</p>')
  expect(editor.getHtml()).toBe('<p>one</p><p>two</p>')
})

test('inserts a picture with escaped values and the type of its file', () => {
  editor.insertImage('/a.png?b="c"', '7', 'Photo.PNG', 2)
  const picture = editor.editor.querySelector<HTMLElement>('.is-picture > img.preview-goal')!
  expect({ src: picture.getAttribute('src'), ...picture.dataset }).toEqual({
    src: '/a.png?b="c"',
    id: '7',
    name: 'Photo.PNG',
    filetype: 'png',
    type: '2',
  })
})

test('text with percent signs stays what it is, unless the app hands it over encoded', () => {
  editor.appendHtmlByNoDecode('100% a%20b,')
  editor.appendHtml('100%,')
  editor.appendHtml('%3Cb%3Ec%20d%3C/b%3E')
  expect(editor.getText().trim()).toBe('100% a%20b,100%,c d')
  expect(editor.editor.querySelector('b')!.textContent).toBe('c d')
})
