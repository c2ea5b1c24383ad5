import { afterEach, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { mails } from '../../devhost/content/mails.ts'
import { compose } from '../common/testing/compose.ts'
import './page.css'
import { EmailEditor } from './emailEditor.ts'
import { composeReplyHtml } from './reply.ts'

function openEditor() {
  const heights: number[] = []
  const tops: number[] = []
  const editor = new EmailEditor({
    'height-change': height => heights.push(height),
    'change-cursor-top': top => tops.push(top),
  })
  editor.element.style.width = '375px'
  document.body.append(editor.element)
  return { editor, heights, tops }
}

/** The element that holds the mail. Each mail has a new one. */
const root = () => document.querySelector<HTMLElement>('.mail-content')!

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const WIDE = '<table width="750" height="400" cellspacing="0"><tbody><tr><td>a</td></tr></tbody></table>'

test('draws a part that is wider than the screen scaled down to it, and tells the height', async () => {
  const { editor, heights } = openEditor()
  await editor.setHtmlContent(`${WIDE}<div style="height:50px;width:375px">b</div><div hidden>c</div>`)
  const box = root().querySelector<HTMLElement>('[data-scale]')!
  expect([box.offsetWidth, box.offsetHeight]).toEqual([375, 200])
  expect(box.querySelector('table')!.getBoundingClientRect().width).toBe(375)
  expect(root().querySelectorAll('[data-scale]')).toHaveLength(1)
  expect(heights).toEqual([255])
})

test('a part counts as wide as what is seen of it', async () => {
  const { editor } = openEditor()
  await editor.setHtmlContent(
    `<div style="transform:scale(.5);transform-origin:0 0"><div style="width:700px;height:9px"></div></div>`,
  )
  expect(root().querySelector('[data-scale]')).toBeNull()
})

test('what somebody selects stays selected when the mail is fitted again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { editor, heights } = openEditor()
  await editor.setHtmlContent(WIDE)
  getSelection()!.selectAllChildren(root().querySelector('td')!)
  root().parentElement!.style.width = '300px'
  dispatchEvent(new Event('resize'))
  vi.runAllTimers()
  expect(heights).toHaveLength(2)
  expect(String(getSelection())).toBe('a')
})

test('keeps bare text in its lines', async () => {
  const { editor, heights } = openEditor()
  await editor.setHtmlContent('one <b>two</b> three<br>four')
  expect(editor.getTextContent()).toBe('one two three\nfour')
  expect(heights[0]).toBeLessThan(60)
})

const ADDRESS = `https://a.test/?key=${'a1B2c3'.repeat(30)}`

test.each([
  ['bare text', `Go to ${ADDRESS}`],
  ['a link', `<div>Go to <a href="${ADDRESS}">${ADDRESS}</a></div>`],
  ['preformatted text', `<pre>${ADDRESS}</pre>`],
  ['a table', `<table width="100%"><tbody><tr><td></td><td>${ADDRESS}</td></tr></tbody></table>`],
])('a long address in %s is broken into lines, neither cut off nor drawn tiny', async (_name, mail) => {
  const { editor } = openEditor()
  await editor.setHtmlContent(mail)
  expect(root().innerHTML).toBe(mail)
  expect(root().scrollWidth).toBe(375)
})

test.each([
  [
    'beside text',
    '',
    100,
    `<td width="100%">${'Words that would like to have all of the room. '.repeat(4)}</td>`,
  ],
  ['in a wide newsletter', 'width="1200"', 1200, ''],
])('a picture in a table keeps the width that it states: %s', async (_name, table, width, beside) => {
  const { editor } = openEditor()
  const picture = `<td><img width="${width}" height="20"></td>`
  await editor.setHtmlContent(
    `<table ${table} cellpadding="0" cellspacing="0"><tbody><tr>${picture}${beside}</tr></tbody></table>`,
  )
  expect(root().querySelector('img')!.offsetWidth).toBe(width)
})

test('a picture as wide as its padded cell is not cut off', async () => {
  const { editor } = openEditor()
  const cells = '<td>a</td><td width="240"><img width="240" height="20"></td>'
  await editor.setHtmlContent(`<table width="720" cellpadding="36"><tbody><tr>${cells}</tr></tbody></table>`)
  const right = root().querySelector('img')!.getBoundingClientRect().right
  expect(right).toBeLessThan(root().getBoundingClientRect().right)
})

test('the style sheet of an answered mail changes nothing in the reply, and is sent as it came', () => {
  const { editor } = openEditor()
  const content = `<style>div, p:is(.a, [title="),"]), i::before { display: none }
    @media all { b { display: none } }</style><div>one</div><p class="a">two</p><p>three</p><b>four</b>`
  const reply = composeReplyHtml({ replyContent: 'Hello', replyHeader: '<b>Mei</b>', content })
  editor.changeEditorMode('edit')
  editor.setHtmlContent(reply)
  expect(editor.getTextContent().trim().split(/\s+/)).toEqual(['Hello', 'Mei', 'three'])
  root().firstElementChild!.textContent = 'Hi'
  expect(editor.getHtmlContent()).toBe(reply.replace('Hello', 'Hi'))
})

test.each(['#', '', '#end'])('a link to "%s" opens no second mail page', async address => {
  const { editor } = openEditor()
  await editor.setHtmlContent(`<a href="${address}">a</a><p id="end">b</p>`)
  const isFollowed = root().firstChild!.dispatchEvent(new Event('click', { bubbles: true, cancelable: true }))
  expect(isFollowed).toBe(false)
})

test.each(Object.entries(mails))('gives a mail back as it came: %s', async (_name, mail) => {
  const { editor } = openEditor()
  await editor.setHtmlContent(mail)
  expect(editor.getHtmlContent()).toBe(mail)
  editor.changeEditorMode('edit')
  expect(editor.getHtmlContent()).toBe(mail)
})

test('fitting is gone while a mail is edited, and takes the edits in after it', async () => {
  const { editor } = openEditor()
  await editor.setHtmlContent(WIDE)
  editor.changeEditorMode('edit')
  expect(root().innerHTML).toBe(WIDE)
  editor.insertRichTextInBegin('new')
  editor.changeEditorMode('read')
  await expect.poll(() => root().querySelectorAll('[data-scale]').length).toBe(1)
  expect(editor.getHtmlContent()).toMatch(/new.*<table width="750"/)
  expect(editor.getHtmlContent()).not.toContain('data-scale')
})

test.each([mails['One that means harm'], 'a', '<div>a</div></div><!-- b --><p>c<o:p></o:p></p>'])(
  'a reply holds the answered mail as it came, whatever is written above it',
  async content => {
    const { editor } = openEditor()
    editor.replyEmail({ content, replyHeader: '<p>Aiko wrote:</p>', replyContent: 'a & b' })
    expect(editor.getHtmlContent()).toBe(
      composeReplyHtml({ content, replyHeader: '<p>Aiko wrote:</p>', replyContent: 'a & b' }),
    )
    editor.setCursorToStart()
    await userEvent.keyboard('Hello! ')
    const reply = editor.getHtmlContent()
    expect(reply).toContain('Hello! a &amp; b')
    expect(reply).toContain(`<div class="quoted-mail">${content}</div>`)
  },
)

test('a mail is there at once, and every picture that comes fits it again, until another mail is shown', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { editor, heights } = openEditor()
  const drawing = encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="50" height="300"/>')
  await editor.setHtmlContent(`<div>a<img src="data:image/svg+xml,${drawing}"><img src="/hanging.png"></div>`)
  expect(heights).toHaveLength(1)
  const height = () => {
    vi.runAllTimers()
    return heights.at(-1)
  }
  await expect.poll(height).toBeGreaterThan(300)

  const picture = root().querySelector('img')!
  await editor.setHtmlContent('<div style="height:10px"></div>')
  const { length } = heights
  picture.dispatchEvent(new Event('load'))
  expect(height()).toBe(15)
  expect(heights).toHaveLength(length)
})

test('only the last of mails that follow at once tells its height, also when it is empty', async () => {
  const { editor, heights } = openEditor()
  editor.setHtmlContent('<p>a</p>')
  await editor.setHtmlContent('')
  expect(heights).toEqual([5])
})

test.each([
  ['its attributes', 'width="1200" height="800"', 250],
  ['its style', 'style="width: 1200px; height: 800px"', 250],
  ['both, in other units', 'width="1200" height="800" style="width: 12.5in; height: 8.3333in"', 250],
  ['the mail as a thin line', 'width="750" height="2"', 1],
])('a picture too wide for the screen keeps the proportions of %s', async (_name, size, height) => {
  const { editor, heights } = openEditor()
  const square = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAAAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw=='
  const mail = `<div style="line-height: 30px">a<br><img src="${square}" ${size}></div>`
  for (const mode of ['read', 'edit'] as const) {
    editor.changeEditorMode(mode)
    await editor.setHtmlContent(mail)
    const picture = root().querySelector('img')!
    await picture.decode()
    expect([picture.offsetWidth, picture.offsetHeight]).toEqual([375, height])
    expect(root().innerHTML).toBe(mail)
  }
  // The text beside it stays as large as it is, also while the picture is on its way.
  expect(heights[0]).toBeGreaterThan(30 + height)
})

test('what is pasted takes the place of what is selected, unless nothing is left of it', () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<p>one</p>')
  const paste = (html: string) => {
    const clipboardData = new DataTransfer()
    if (html) clipboardData.setData('text/html', html)
    root().focus()
    getSelection()!.selectAllChildren(root().firstElementChild!)
    root().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }
  paste('')
  paste('<script>a</script>')
  expect(editor.getTextContent()).toBe('one')
  paste('<i>two</i><img src="data:," width="1200" height="800">')
  expect(editor.getTextContent()).toBe('two')
  expect(root().querySelector('img')!.offsetHeight).toBe(250)
})

test('what somebody writes over a line that a triple click selects leaves the next line as it is', async () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<p>one</p><p>two</p>')
  await userEvent.tripleClick(root().firstElementChild!)
  await userEvent.keyboard('new')
  expect(editor.getHtmlContent()).toBe('<p>new</p><p>two</p>')
})

test('lines of a reply that somebody has moved are as wide as any screen', async () => {
  const { editor } = openEditor()
  editor.replyEmail({ replyContent: 'one' })
  editor.setCursorToStart()
  await userEvent.keyboard('two{Enter}{Control>}a{/Control}')
  await userEvent.cut()
  await userEvent.paste()
  expect(editor.getTextContent()).toBe('two\none')
  expect(editor.getHtmlContent()).not.toContain('375px')
})

test('a word that is cut and pasted again at the start of a line stays in that line', async () => {
  const { editor } = openEditor()
  editor.replyEmail({ replyContent: 'one\ntwo, three' })
  editor.setCursorToStart()
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowRight>3/}{/Shift}')
  await userEvent.cut()
  await userEvent.paste()
  expect(editor.getTextContent()).toBe('one\ntwo, three')
})

test('a pasted text looks like the text around it, and undo takes it back alone', async () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<div><b><br></b></div>')
  editor.setCursorToStart()
  await userEvent.keyboard('Dear Mei')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', ': 1 < 2\nand')
  root().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard(' more')
  expect([...root().querySelectorAll('b')].map(bold => bold.textContent)).toEqual([
    'Dear Mei: 1 < 2',
    'and more',
  ])
  const texts = [editor.getTextContent()]
  for (let step = 0; step < 2; step++) {
    await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
    texts.push(editor.getTextContent())
  }
  expect(texts).toEqual(['Dear Mei: 1 < 2\nand more', 'Dear Mei: 1 < 2\nand', 'Dear Mei'])
})

/** The caret stands behind a table that ends the mail. */
function openBehindTable() {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent(WIDE)
  root().focus()
  getSelection()!.setPosition(root(), 1)
  return editor
}

test('somebody can write behind a table that ends the mail, and changes nothing until then', async () => {
  const editor = openBehindTable()
  expect([editor.getHtmlContent(), editor.getTextContent()]).toEqual([WIDE, 'a'])
  for (const text of ['one', ' two', '!']) await cdp().send('Input.insertText', { text })
  expect(editor.getHtmlContent()).toBe(`${WIDE}one two!`)
})

test('an input method writes each letter once where a picture stood behind the table that ends the mail', async () => {
  const editor = openBehindTable()
  document.execCommand('insertHTML', false, '<img src="data:,">')
  await userEvent.keyboard('{Backspace}')
  await compose('one')
  expect(editor.getHtmlContent()).toBe(`${WIDE}one`)
})

test('a word of an input method replaces what is selected over several lines, and no more', async () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<p>one</p><p>two</p><p>three</p>')
  root().focus()
  const [first, , third] = root().children
  getSelection()!.setBaseAndExtent(first.firstChild!, 3, third.firstChild!, 0)
  await compose(' new ')
  expect(editor.getTextContent()).toBe('one new three')
  document.execCommand('undo')
  document.execCommand('undo')
  expect(editor.getHtmlContent()).toBe('<p>one</p><p>two</p><p>three</p>')
})

test('redo brings a pasted table back, and the words below it', async () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('')
  root().focus()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', WIDE)
  root().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  getSelection()!.setPosition(root(), 1)
  document.execCommand('insertText', false, 'one')
  for (const command of ['undo', 'undo', 'redo', 'redo']) document.execCommand(command)
  expect(root().textContent).toBe('aone')
})

test('undo brings nothing of the mail before into the next one', () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<p>one</p><p>two</p><p>three</p>')
  editor.setCursorToStart()
  document.execCommand('selectAll')
  document.execCommand('insertText', false, 'x')
  editor.setHtmlContent('<p>four</p>')
  document.execCommand('undo')
  expect(editor.getHtmlContent()).toBe('<p>four</p>')
})

test('tells the new height when somebody opens a folded part', async () => {
  const { editor, heights } = openEditor()
  await editor.setHtmlContent('<details><summary>a</summary><div style="height:300px">b</div></details>')
  root().querySelector('summary')!.click()
  await expect.poll(() => heights.at(-1)).toBeGreaterThan(300)
})

test('tells where the caret stands, also on an empty line, and leaves all as it was', () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  const html = '<div style="line-height:20px">a</div><div style="line-height:20px"><br></div>'
  editor.setHtmlContent(html)
  expect(editor.getCursorPositionToTop()).toBeUndefined()
  root().focus()
  getSelection()!.removeAllRanges()
  expect(editor.getCursorPositionToTop()).toBe(0)
  getSelection()!.setPosition(root().children[1], 0)
  expect(editor.getCursorPositionToTop()).toBeCloseTo(40, -1)
  expect(root().innerHTML).toBe(html)
  expect(getSelection()!.focusNode).toBe(root().children[1])
})

test('tells where the caret stands in the empty line that ends a text', () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<div style="line-height:20px;white-space:pre-line">a\nb\n</div>')
  const text = root().firstChild!.firstChild!
  root().focus()
  getSelection()!.setPosition(text, 4)
  expect(editor.getCursorPositionToTop()).toBeCloseTo(60, -1)
  expect(root().firstChild!.childNodes).toHaveLength(1)
  expect(getSelection()!.focusOffset).toBe(4)
})

test('reports the caret as it moves, once for each place, until that is turned off', async () => {
  const { editor, tops } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<div>a</div><div><br></div><div>b</div>')
  editor.setCursorToStart()
  getSelection()!.setPosition(root().children[1], 0)
  await vi.waitFor(() => expect(tops).toHaveLength(1))
  getSelection()!.setPosition(root().children[2], 0)
  await vi.waitFor(() => expect(tops.at(-1)).toBeGreaterThan(tops[0]))
  expect(tops).toHaveLength(2)
  editor.addChangeListener(false)
  await userEvent.keyboard('x')
  expect(tops).toHaveLength(2)
})

test('the next word stands behind the lines that come from the clipboard of a keyboard', async () => {
  const { editor } = openEditor()
  editor.changeEditorMode('edit')
  editor.setHtmlContent('<p>one</p>')
  root().focus()
  getSelection()!.setPosition(root().querySelector('p')!.firstChild, 3)
  await cdp().send('Input.insertText', { text: ',\ntwo' })
  await userEvent.keyboard('!')
  expect(editor.getHtmlContent()).toBe('<p>one,</p><p>two!</p>')
})
