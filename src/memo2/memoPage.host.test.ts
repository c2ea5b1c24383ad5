import type { Locator } from 'playwright'
import Delta, { type AttributeMap } from 'quill-delta'
import { beforeAll, expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { type MemoPhone, openMemoPhone } from '../../devhost/testing/memoPhone.ts'
import { LINE_END, LINE_START, TEXT_START } from '../common/testing/caretKeys.ts'

const browser = browserForTests()
let phone: MemoPhone
let editor: Locator

beforeAll(async () => {
  phone = await openMemoPhone(browser(), inject('hostUrl'))
  editor = phone.page.locator('#VorraEditorNewNote > .ql-editor')
})

test('the app decides whether and how the memo can be edited', async () => {
  await expect.poll(() => editor.getAttribute('contenteditable')).toBe('true')
  for (const model of [undefined, 'read']) {
    await phone.command(3001, { model })
    expect(await editor.getAttribute('contenteditable')).toBe('false')
  }
  await phone.command(3001, { model: 'edit' })
  await phone.command(3002, { placeholder: '' })
  expect(await editor.getAttribute('data-placeholder')).toBe('Tap here to start writing...')
  await phone.command(3002, { placeholder: 'Schreib!' })
  await phone.command(3003)
  await phone.page.keyboard.type('a')
  expect(await editor.getAttribute('data-placeholder')).toBeNull()
  await phone.page.keyboard.press('Backspace')
  expect(await editor.getAttribute('data-placeholder')).toBe('Schreib!')

  await phone.command(3005, { minHeight: 0 })
  await phone.command(3005, { minHeight: 1200 })
  expect((await phone.command(3012))!.height).toBe(1200)
  expect((await phone.heard(3012)).length).toBeGreaterThan(0)
  await phone.command(3004)
  expect(await editor.evaluate(root => root === document.activeElement)).toBe(false)
})

test.each<
  [
    name: string,
    cmdId: number,
    params: object,
    text: AttributeMap | undefined,
    line: AttributeMap | undefined,
    style: string[],
  ]
>([
  ['heading 1', 3020, {}, undefined, { header: 1 }, ['h1', 'justifyLeft']],
  ['heading 2', 3021, {}, undefined, { header: 2 }, ['h2', 'justifyLeft']],
  ['heading 3', 3022, {}, undefined, { header: 3 }, ['h3', 'justifyLeft']],
  ['bold', 3030, {}, { bold: true }, undefined, ['bold', 'justifyLeft']],
  ['italic', 3031, {}, { italic: true }, undefined, ['italic', 'justifyLeft']],
  ['underline', 3032, {}, { underline: true }, undefined, ['underline', 'justifyLeft']],
  ['strike', 3033, {}, { strike: true }, undefined, ['strike', 'justifyLeft']],
  ['centre', 3041, {}, undefined, { align: 'center' }, ['justifyCenter']],
  ['right', 3042, {}, undefined, { align: 'right' }, ['justifyRight']],
  ['bullets', 3050, {}, undefined, { list: 'bullet' }, ['bullet', 'justifyLeft']],
  ['numbers', 3051, {}, undefined, { list: 'ordered' }, ['ordered', 'justifyLeft']],
  ['to-dos', 3052, {}, undefined, { list: 'unchecked' }, ['unchecked', 'justifyLeft']],
  ['indent', 3043, {}, undefined, { indent: 1 }, ['justifyLeft', 'indent']],
  ['colour', 3018, { textColor: '#ff0000' }, { color: '#ff0000' }, undefined, ['color', 'justifyLeft']],
  [
    'ground',
    3019,
    { textBgColor: '#00ff00' },
    { background: '#00ff00' },
    undefined,
    ['background', 'justifyLeft'],
  ],
])(
  'the command for %s formats the selection, and takes it back',
  async (name, cmdId, params, text, line, style) => {
    await phone.write('one')
    await phone.page.keyboard.press(`Shift+${LINE_START}`)
    expect(await phone.command(cmdId, { ...params })).toEqual({
      code: 0,
      formatStyle: style,
      colorStyle: params,
    })
    expect(await phone.memo()).toEqual(new Delta().insert('one', text).insert('\n', line))

    const back = { centre: 3040, right: 3040, indent: 3044 }[name] ?? cmdId
    await phone.command(back)
    expect(await phone.memo()).toEqual(new Delta().insert('one\n'))
  },
)

test('lines of different lists become one list; a selected list takes all its lines', async () => {
  await phone.write('one', 'two')
  await phone.command(3050)
  await phone.page.keyboard.press('ArrowUp')
  await phone.command(3051)
  await phone.command(3047)
  const { formatStyle } = (await phone.command(3023))!
  expect(new Set(formatStyle as string[])).toEqual(new Set(['ordered', 'bullet', 'justifyLeft']))
  await phone.command(3050)
  const bullet = { list: 'bullet' }
  expect(await phone.memo()).toEqual(
    new Delta().insert('one').insert('\n', bullet).insert('two').insert('\n', bullet),
  )
})

test('undo and redo step through what the user did, never behind the loaded memo', async () => {
  await phone.write('one')
  await phone.command(3045)
  expect(await phone.memo()).toEqual(new Delta().insert('one\n'))
  await phone.page.keyboard.type('!')
  await expect
    .poll(() => phone.heard(3017).then(all => all.at(-1)))
    .toEqual({ code: 0, undo: true, redo: false })
  await phone.command(3045)
  expect(await phone.memo()).toEqual(new Delta().insert('one\n'))
  await expect
    .poll(() => phone.heard(3017).then(all => all.at(-1)))
    .toEqual({ code: 0, undo: false, redo: true })
  await phone.command(3046)
  expect(await phone.memo()).toEqual(new Delta().insert('one!\n'))
})

test('the app hears where the caret is and what it stands in', async () => {
  await phone.write('one', '')
  const below = Number((await phone.command(3014))!.top)
  await phone.page.keyboard.press('ArrowUp')
  const above = Number((await phone.command(3014))!.top)
  expect(above).toBeGreaterThan(10)
  expect(below - above).toBeGreaterThan(15)
  await expect.poll(() => phone.heard(3015).then(all => all.at(-1))).toEqual({ code: 0, top: above })

  await phone.page.keyboard.press(LINE_END)
  await phone.command(3018, { textColor: '#ff0000' })
  await phone.page.keyboard.type('red')
  await phone.page.keyboard.press('ArrowLeft')
  await expect
    .poll(() => phone.heard(3016).then(all => all.at(-1)))
    .toEqual({
      formatStyle: ['color', 'justifyLeft'],
      range: { index: 5, length: 0 },
      colorStyle: { textColor: '#ff0000', textBgColor: '' },
    })
})

test('a new line takes no colour over', async () => {
  await phone.write('')
  await phone.command(3018, { textColor: '#ff0000' })
  await phone.page.keyboard.type('red')
  await phone.page.keyboard.press('Enter')
  await phone.page.keyboard.type('plain')
  expect(await phone.memo()).toEqual(new Delta().insert('red', { color: '#ff0000' }).insert('\nplain\n'))
})

test('Delete at the end of a line keeps its list, also above a centred line', async () => {
  await phone.write('one', 'two')
  await phone.command(3041)
  await phone.page.keyboard.press('ArrowUp')
  await phone.command(3050)
  for (const key of [LINE_END, 'Delete', 'x']) await phone.page.keyboard.press(key)
  expect(await phone.memo()).toEqual(new Delta().insert('onextwo').insert('\n', { list: 'bullet' }))
})

test.each([
  ['start', 0, ['', 'unchecked', 'done', 'checked']],
  ['middle', 2, ['do', 'checked', 'ne', 'unchecked']],
  ['end', 4, ['done', 'checked', '', 'unchecked']],
])('Enter at the %s of a ticked task makes an unticked one', async (_where, letters, lines) => {
  await phone.write('done')
  await phone.command(3052)
  await editor.locator('li .ql-ui').click()
  await phone.command(3003)
  await phone.page.keyboard.press(LINE_START)
  for (let letter = 0; letter < letters; letter++) await phone.page.keyboard.press('ArrowRight')
  await phone.page.keyboard.press('Enter')
  const [above, aboveTick, below, belowTick] = lines
  const tasks = new Delta().insert(above).insert('\n', { list: aboveTick })
  expect(await phone.memo()).toEqual(tasks.insert(below).insert('\n', { list: belowTick }))
  await phone.command(3045)
  expect(await phone.memo()).toEqual(new Delta().insert('done').insert('\n', { list: 'checked' }))
})

test('letters stand in their order where a format was just chosen', async () => {
  const { keyboard } = phone.page
  await phone.write('ok')
  await keyboard.press(LINE_START)
  await phone.command(3030)
  await keyboard.type('oh')
  expect(await phone.memo()).toEqual(new Delta().insert('oh', { bold: true }).insert('ok\n'))

  await phone.write('')
  await phone.command(3030)
  await keyboard.press(LINE_START)
  await keyboard.type('oh')
  expect(await phone.memo()).toEqual(new Delta().insert('oh', { bold: true }).insert('\n'))
})

test('Control+Delete leaves the place alone where a format was just chosen', async () => {
  const { keyboard } = phone.page
  await phone.write('one two')
  await phone.command(3030)
  await keyboard.type('ab')
  await keyboard.press('ArrowLeft')
  await phone.command(3030)
  await keyboard.press('Control+Delete')
  await keyboard.type('xy')
  expect(await phone.memo()).toEqual(new Delta().insert('one two').insert('a', { bold: true }).insert('xy\n'))
})

test('found words are marked on the page and nowhere else', async () => {
  await phone.write('A.B and a.b', 'axb')
  const marked = () => editor.locator('.search-highlight').allInnerTexts()
  await phone.command(3013, { type: 'search', keyword: 'a.b' })
  expect(await marked()).toEqual(['A.B', 'a.b'])
  await phone.page.keyboard.type('!')
  expect(await marked()).toEqual(['A.B', 'a.b'])
  expect(await phone.memo()).toEqual(new Delta().insert('A.B and a.b\naxb!\n'))
  await phone.command(3013, { type: 'search', keyword: 'n' })
  await phone.command(3011)
  expect((await phone.heard(3011)).at(-1)!.summary).toBe('A.B and a.b axb!')
  expect((await phone.command(3074))!.html).not.toContain('search-highlight')
  await phone.command(3047)
  expect((await phone.command(3023))!.formatStyle).toEqual(['justifyLeft'])

  await phone.command(3013, { type: 'search', keyword: 'axb' })
  expect(await marked()).toEqual(['axb'])
  await phone.command(3013, {})
  expect(await marked()).toEqual([])
})

test('select all starts with text, also in front of a picture', async () => {
  await phone.write('')
  await phone.insert(picture)
  await phone.page.keyboard.press(TEXT_START)
  await phone.page.keyboard.press('Delete')
  await phone.command(3001, { model: 'read' })
  await phone.command(3047)
  expect((await phone.memo()).ops[0].insert).toMatchObject({ customImage: {} })
  await phone.command(3001, { model: 'edit' })
  await phone.command(3003)
  await phone.command(3047)
  expect((await phone.memo()).ops[0].insert).toBe('\u200b')
  await expect.poll(() => phone.page.evaluate(() => getSelection()!.toString())).toContain('\u200b')
})

const picture = {
  fileType: 2,
  fileId: 'hill',
  fileName: 'hill',
  url: '/files/picture/200x100/hill.svg',
  width: 200,
  height: 100,
}
const divider = { 'divider-blot': { class: 'ql-divider-container' } }

test('files join on lines of their own, in their order, and tear no word', async () => {
  await phone.write('ab')
  await phone.command(3050)
  await phone.page.keyboard.press('ArrowLeft')
  await phone.insert(picture, { ...picture, fileType: 5, type: 'pdf', size: 1536 }, { fileType: 9 })
  await phone.page.keyboard.type('|')
  const { ops } = await phone.memo()
  expect(ops.map(op => (typeof op.insert === 'string' ? op.insert : Object.keys(op.insert!)[0]))).toEqual([
    'a',
    '\n',
    'customImage',
    '\n',
    'customFile',
    '|b\n',
  ])
  expect(ops[1].attributes).toEqual({ list: 'bullet' })
  expect(ops[4].insert).toMatchObject({ customFile: { fileInfo: '1.50KB · pdf', 'data-name': 'hill' } })
  await expect.poll(() => phone.heard(3012).then(all => Number(all.at(-1)!.height))).toBeGreaterThan(200)
})

test('dividers come from the toolbar and from three hyphens', async () => {
  await phone.write('ab')
  await phone.page.keyboard.press('ArrowLeft')
  await phone.command(3054)
  await phone.page.keyboard.type('|')
  expect(await phone.memo()).toEqual(new Delta().insert('a\n').insert(divider).insert('|b\n'))

  await phone.write('')
  await phone.page.keyboard.type('---')
  expect(await phone.memo()).toEqual(new Delta().insert(divider).insert('\n'))
  await phone.page.keyboard.press('Backspace')
  expect(await phone.memo()).toEqual(new Delta().insert('\n'))
  await phone.page.keyboard.type(' ---')
  expect(await phone.memo()).toEqual(new Delta().insert(' ---\n'))
})

test('the words before a divider keep their kind of line', async () => {
  await phone.write('Title')
  await phone.command(3020)
  await phone.command(3054)
  expect((await phone.memo()).slice(0, 7)).toEqual(
    new Delta().insert('Title').insert('\n', { header: 1 }).insert(divider),
  )
})

test('three hyphens that undo brings back stay hyphens', async () => {
  await phone.write('---', 'end')
  for (const key of ['ArrowUp', LINE_END, 'x']) await phone.page.keyboard.press(key)
  await phone.command(3045)
  await phone.command(3046)
  expect(await phone.memo()).toEqual(new Delta().insert('---x\nend\n'))
})

test('HTML from elsewhere is pasted with all its words', async () => {
  await phone.write('')
  await phone.paste(
    'text/html',
    '<div>one</div><section><b>two</b></section><table><tr><th>three</th><th>four</th></tr></table><p>five</p>',
  )
  expect(await phone.memo()).toEqual(
    new Delta().insert('one\n').insert('two', { bold: true }).insert('\nthree\nfour\nfive\n'),
  )
})

test('pasting nothing leaves alone what is selected', async () => {
  await phone.write('one')
  await phone.page.keyboard.press('ControlOrMeta+a')
  await phone.paste('text/html', '<meta charset="utf-8">')
  expect(await phone.memo()).toEqual(new Delta().insert('one\n'))
})

test('pasted items take the place of an empty one', async () => {
  for (const below of [[], ['below']]) {
    await phone.write('one', '', ...below)
    for (const _line of below) await phone.page.keyboard.press('ArrowUp')
    await phone.page.keyboard.type('- ')
    await phone.paste('text/html', '<ul><li>two</li><li>three</li></ul>')
    await phone.page.keyboard.type('!')
    const list = { list: 'bullet' }
    const items = new Delta().insert('one\ntwo').insert('\n', list).insert('three!').insert('\n', list)
    expect(await phone.memo()).toEqual(below.length ? items.insert('below\n') : items)
  }
})

test('redo brings back all items of a list that was pasted over a table', async () => {
  await phone.write('')
  for (const each of [3053, 3047]) await phone.command(each)
  await phone.paste('text/html', '<ul><li>one</li><li>two</li></ul>')
  const pasted = await phone.memo()
  for (const each of [3045, 3046]) await phone.command(each)
  expect(await phone.memo()).toEqual(pasted)
})

test('copied text can break into lines elsewhere, and tasks keep their ticks', async () => {
  await phone.write('buy  red apples', ' go ')
  await phone.command(3047)
  await phone.command(3052)
  const { ops } = await phone.memo()
  const html = await phone.cut()
  const task = '<li data-list="unchecked"><input type="checkbox">'
  expect(html).toBe(`<ul>${task}buy&nbsp; red apples</li>${task}&nbsp;go&nbsp;</li></ul>`)
  await phone.paste('text/html', html)
  expect(await phone.memo()).toMatchObject({ ops })

  await phone.write(' a b ')
  await phone.command(3047)
  expect(await phone.cut()).toBe('&nbsp;a b&nbsp;')
})

test('the next word stands behind the lines that come from the clipboard of a keyboard', async () => {
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  await phone.write('one')
  await keyboard.send('Input.insertText', { text: ',\ntwo' })
  await phone.page.keyboard.type('!')
  expect(await phone.memo()).toEqual(new Delta().insert('one,\ntwo!\n'))

  await phone.command(3047)
  await keyboard.send('Input.insertText', { text: 'three\nfour' })
  expect(await phone.memo()).toEqual(new Delta().insert('three\nfour\n'))
})

test('lines from the clipboard of a keyboard have the format that was just chosen', async () => {
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  await phone.write('')
  await phone.command(3030)
  await keyboard.send('Input.insertText', { text: 'one\ntwo' })
  await phone.page.keyboard.type('!')
  expect(await phone.memo()).toEqual(
    new Delta().insert('one', { bold: true }).insert('\n').insert('two!', { bold: true }).insert('\n'),
  )
})

test('a word of an input method takes the place of what is selected, and stands whole beside pieces', async () => {
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  const compose = async () => {
    for (const text of ['に', 'にほ']) {
      await keyboard.send('Input.imeSetComposition', { text, selectionStart: 2, selectionEnd: 2 })
    }
    await keyboard.send('Input.insertText', { text: '日本' })
  }
  await phone.write('ab', 'cd')
  for (const key of ['ArrowLeft', 'Shift+ArrowLeft', 'Shift+ArrowLeft']) await phone.page.keyboard.press(key)
  await compose()
  expect(await phone.memo()).toEqual(new Delta().insert('ab日本d\n'))

  await phone.write('ab')
  await phone.page.keyboard.press('ArrowLeft')
  await phone.command(3054)
  await phone.page.keyboard.press('Shift+ArrowLeft')
  await compose()
  expect(await phone.memo()).toEqual(new Delta().insert('a\n日本b\n'))

  for (const isTapped of [false, true]) {
    await phone.write('')
    await phone.insert(picture)
    const line = editor.locator('p').last()
    if (isTapped) await line.evaluate(element => getSelection()!.collapse(element, 1))
    await compose()
    await phone.page.keyboard.type('!')
    expect((await phone.memo()).ops.at(-1)).toEqual({ insert: '日本!\n' })
  }
})

test('Enter begins a line behind a word that the keyboard still composes', async () => {
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  await phone.write('one')
  await keyboard.send('Input.imeSetComposition', { text: ' two', selectionStart: 4, selectionEnd: 4 })
  await phone.page.keyboard.press('Enter')
  await phone.page.keyboard.type('three')
  expect(await phone.memo()).toEqual(new Delta().insert('one two\nthree\n'))
})

test('Enter right behind the first word in a new format begins a line', async () => {
  const { page, write, command, memo } = await openMemoPhone(browser(), inject('hostUrl'))
  const keyboard = await page.context().newCDPSession(page)
  await write('one')
  await page.clock.install({ time: 0 })
  await page.clock.pauseAt(1000)
  await command(3030)
  await keyboard.send('Input.imeSetComposition', { text: ' two', selectionStart: 4, selectionEnd: 4 })
  await keyboard.send('Input.insertText', { text: ' two' })
  await page.keyboard.press('Enter')
  await page.clock.runFor(1000)
  await page.keyboard.type('three')
  expect(await memo()).toEqual(new Delta().insert('one').insert(' two', { bold: true }).insert('\nthree\n'))
})

test.each([
  ['where a format was just chosen', 0, 'one old'],
  ['over formatted words', 3, 'one '],
])(
  'the next word stands in the place and format of a composition that was cancelled %s',
  async (_name, selected, before) => {
    const keyboard = await phone.page.context().newCDPSession(phone.page)
    await phone.write('one old six')
    for (let letter = 0; letter < 4; letter++) await phone.page.keyboard.press('ArrowLeft')
    for (let letter = 0; letter < selected; letter++) await phone.page.keyboard.press('Shift+ArrowLeft')
    await phone.command(3030)
    for (const text of ['t', '']) {
      await keyboard.send('Input.imeSetComposition', {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      })
    }
    await phone.page.keyboard.type('two')
    expect(await phone.memo()).toEqual(
      new Delta().insert(before).insert('two', { bold: true }).insert(' six\n'),
    )
  },
)

test.each([
  ['ArrowLeft moves the caret on', 'ArrowLeft', 'o!ne two\n'],
  ['ArrowRight moves the caret on', 'ArrowRight', 'one tw!o\n'],
  ['Shift+ArrowLeft selects', 'Shift+ArrowLeft', 'o! two\n'],
])('%s from where a format was just chosen', async (_name, key, text) => {
  await phone.write('one two')
  for (let letter = 0; letter < 4; letter++) await phone.page.keyboard.press('ArrowLeft')
  await phone.command(3030)
  // The editor's own mark takes the first step to the left.
  for (let press = 0; press < 3; press++) {
    await phone.page.keyboard.press(key)
    // Nobody is as quick as to outrun the browser's `selectionchange`.
    await phone.page.evaluate(() => new Promise(requestAnimationFrame))
  }
  await phone.page.keyboard.type('!')
  expect(await phone.memo()).toEqual(new Delta().insert(text))
})

test('ArrowLeft leaves a line at whose start a format was just chosen', async () => {
  await phone.write('one', 'two')
  await phone.page.keyboard.press(LINE_START)
  await phone.command(3030)
  await phone.page.keyboard.press('ArrowLeft')
  await phone.page.keyboard.type('!')
  expect(await phone.memo()).toEqual(new Delta().insert('one!\ntwo\n'))
})

test.each([
  [
    'ArrowRight leaves a selection at its end',
    [TEXT_START, `Shift+${LINE_END}`, 'ArrowRight'],
    'one!\n\ntwo\n',
  ],
  ['Shift+ArrowLeft selects on', [LINE_START, ...Array(3).fill('Shift+ArrowLeft')], 'on!two\n'],
])('%s beside an empty line', async (_name, keys, text) => {
  await phone.write('one', '', 'two')
  for (const key of [...keys, '!']) await phone.page.keyboard.press(key)
  expect(await phone.memo()).toEqual(new Delta().insert(text))
})

test('words beside a divider stay in the memo, whatever is selected there', async () => {
  await phone.write('ab')
  await phone.page.keyboard.press('ArrowLeft')
  await phone.command(3054)
  await phone.command(3020)
  await editor.locator('.ql-divider-container').evaluate(element => {
    getSelection()!.setBaseAndExtent(element.lastChild!, 1, element.nextSibling!, 0)
  })
  await phone.page.keyboard.type('|')
  const heading = { header: 1 }
  expect(await phone.memo()).toEqual(
    new Delta().insert('a\n').insert(divider).insert('|b').insert('\n', heading),
  )
  // Some keyboards don't announce what they do.
  await editor.locator('.ql-divider-container').evaluate(element => {
    element.append(element.nextSibling!)
  })
  expect(await phone.memo()).toEqual(
    new Delta().insert('a\n').insert(divider).insert('|b').insert('\n', heading),
  )
})

test('a word replaces what is selected from the text into a divider, which stays', async () => {
  await phone.write('ab')
  await phone.page.keyboard.press(LINE_START)
  await phone.command(3054)
  await editor.locator('.ql-divider-container').evaluate(async element => {
    getSelection()!.setBaseAndExtent(element.nextSibling!, 1, element.querySelector('[role=separator]')!, 0)
    await new Promise(heard => document.addEventListener('selectionchange', heard, { once: true }))
  })
  await phone.page.keyboard.type('x')
  expect(await phone.memo()).toEqual(new Delta().insert('\n').insert(divider).insert('xb\n'))
})

test('a word stands behind a divider whose line has the caret', async () => {
  await phone.write('a')
  await phone.command(3054)
  await editor.locator('[role=separator]').evaluate(async line => {
    getSelection()!.setPosition(line, 0)
    await new Promise(heard => document.addEventListener('selectionchange', heard, { once: true }))
  })
  await phone.page.keyboard.type('x')
  expect(await phone.memo()).toEqual(new Delta().insert('a\n').insert(divider).insert('x\n'))
})

test('the quote of the caret line decides for all selected lines', async () => {
  await phone.write('one', 'two')
  await phone.command(3055)
  const quote = { blockquote: true }
  expect(await phone.memo()).toEqual(new Delta().insert('one\ntwo').insert('\n', quote))
  await phone.command(3047)
  await phone.command(3055)
  expect(await phone.memo()).toEqual(
    new Delta().insert('one').insert('\n', quote).insert('two').insert('\n', quote),
  )
  await phone.command(3055)
  expect(await phone.memo()).toEqual(new Delta().insert('one\ntwo\n'))
})

test('addresses become links when they are finished or pasted', async () => {
  const { keyboard } = phone.page
  await phone.write('')
  // What a keyboard suggests comes at once, and brings its blank along.
  await keyboard.insertText('see www.a.test/@me, ')
  await keyboard.type('http://wiki or me@')
  await keyboard.insertText('a.test ')
  const pasted = 'me@b.test'
  await phone.paste('text/plain', pasted)
  expect(await phone.memo()).toEqual(
    new Delta()
      .insert('see ')
      .insert('www.a.test/@me', { link: 'http://www.a.test/@me' })
      .insert(', ')
      .insert('http://wiki', { link: 'http://wiki' })
      .insert(' or ')
      .insert('me@a.test', { link: 'mailto:me@a.test' })
      .insert(' ')
      .insert(pasted, { link: `mailto:${pasted}` })
      .insert('\n'),
  )
})

test('an address that is written in two goes leads to its end', async () => {
  await phone.write('')
  await phone.page.keyboard.type('www.a.test/b')
  await phone.command(3004)
  await phone.command(3003)
  await phone.page.keyboard.type('/c, d')
  const link = 'http://www.a.test/b/c'
  expect(await phone.memo()).toEqual(new Delta().insert('www.a.test/b/c', { link }).insert(', d\n'))
})

test.each([
  ['in its middle', 9, 'http://www.example.com', ['a']],
  ['by Backspace alone', 5, 'http://www.exmpl.com', ['Backspace']],
  ['at its end', 1, 'http://www.exmple.org', ['Backspace', 'Backspace', 'Backspace', 'o', 'r', 'g']],
])('a link leads to its address also after that was corrected %s', async (_where, left, link, keys) => {
  await phone.write('')
  await phone.page.keyboard.type('www.exmple.com ')
  for (let moves = 0; moves < left; moves++) await phone.page.keyboard.press('ArrowLeft')
  for (const key of keys) await phone.page.keyboard.press(key)
  expect(await phone.memo()).toEqual(new Delta().insert(link.slice(7), { link }).insert(' \n'))
})

test('a link ends where its address is deleted but for the first letters', async () => {
  await phone.write('')
  await phone.page.keyboard.type('me@a.test ')
  for (const key of ['ArrowLeft', ...Array(7).fill('Backspace')]) await phone.page.keyboard.press(key)
  expect(await phone.memo()).toEqual(new Delta().insert('me \n'))
})

test('undo and redo take the link of a corrected address along', async () => {
  await phone.write('www.a.test')
  await phone.page.keyboard.press('Backspace')
  for (const [command, address] of [
    [3045, 'www.a.test'],
    [3046, 'www.a.tes'],
  ] as const) {
    await phone.command(command)
    expect(await phone.memo()).toEqual(
      new Delta().insert(address, { link: `http://${address}` }).insert('\n'),
    )
  }
})

test('a Chinese sentence right behind an address stays outside its link', async () => {
  await phone.write('')
  await phone.page.keyboard.type('www.a.test ')
  await phone.page.keyboard.press('Backspace')
  await phone.page.keyboard.insertText('这里很好')
  await phone.page.keyboard.type('3 ')
  const link = 'http://www.a.test'
  expect(await phone.memo()).toEqual(new Delta().insert('www.a.test', { link }).insert('这里很好3 \n'))
})

test.each([
  ['a part of it was made bold', 'Shift+ArrowRight'],
  ['Bold was chosen within it and nothing written', 'ArrowRight'],
])('a link leads where it did after %s', async (_name, key) => {
  const { keyboard } = phone.page
  await phone.write('')
  await keyboard.type('www.a.test now')
  for (const each of [LINE_START, ...Array(5).fill('ArrowRight'), key, key]) await keyboard.press(each)
  await phone.page.evaluate(() => new Promise(requestAnimationFrame))
  await phone.command(3030)
  await keyboard.press(LINE_END)
  await phone.page.evaluate(() => new Promise(requestAnimationFrame))
  const { ops } = await phone.memo()
  const linked = ops.filter(op => op.attributes?.link === 'http://www.a.test')
  expect(linked.map(op => op.insert).join('')).toBe('www.a.test')
})

test.each(['typed', 'composed'])(
  'a link follows when parts of its address are selected and %s anew',
  async how => {
    const { keyboard } = phone.page
    const inputMethod = await phone.page.context().newCDPSession(phone.page)
    await phone.write('mie@exmple.con now')
    for (const [start, length, word] of [
      [0, 3, 'mei'],
      [4, 6, 'example'],
      [12, 3, 'com'],
    ] as const) {
      await keyboard.press(LINE_START)
      for (let letter = 0; letter < start; letter++) await keyboard.press('ArrowRight')
      for (let letter = 0; letter < length; letter++) await keyboard.press('Shift+ArrowRight')
      if (how === 'typed') await keyboard.type(word)
      else {
        await inputMethod.send('Input.imeSetComposition', { text: word, selectionStart: 1, selectionEnd: 1 })
        await inputMethod.send('Input.insertText', { text: word })
      }
    }
    expect(await phone.memo()).toEqual(
      new Delta().insert('mei@example.com', { link: 'mailto:mei@example.com' }).insert(' now\n'),
    )
  },
)

test.each([
  [
    'an address',
    'www.new.org ',
    new Delta().insert('www.new.org', { link: 'http://www.new.org' }).insert(' \n'),
  ],
  ['a word', 'hello ', new Delta().insert('hello \n')],
])('%s that is typed over a link leads not to the old address', async (_name, text, expected) => {
  await phone.write('')
  await phone.page.keyboard.type('www.old.com ')
  await phone.page.keyboard.press('ArrowLeft')
  await phone.page.keyboard.press(`Shift+${LINE_START}`)
  await phone.page.keyboard.type(text.trim())
  await phone.page.keyboard.press('Delete')
  await phone.page.keyboard.type(' ')
  expect(await phone.memo()).toEqual(expected)
})

test('the export for a PDF file is a whole document with the title as text', async () => {
  await phone.write('one')
  const parse = async () =>
    phone.page.evaluate(
      html => {
        const page = new DOMParser().parseFromString(html, 'text/html')
        const title = page.getElementById('trelmTitle')?.textContent
        return {
          title,
          text: page.getElementById('VorraEditorNewNote')!.textContent,
          lang: page.documentElement.lang,
        }
      },
      (await phone.command(3074, { type: 'pdf' }))!.html as string,
    )
  expect(await parse()).toEqual({ title: undefined, text: 'one', lang: 'zh-CN' })
  await phone.command(3010, { data: { title: '<b>Plan</b>', version: 2, padVo: {} } })
  expect(await parse()).toMatchObject({ title: '<b>Plan</b>' })
})
