import { readFileSync } from 'node:fs'
import type { Locator } from 'playwright'
import Delta from 'quill-delta'
import { beforeAll, expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { type MemoPhone, openMemoPhone } from '../../devhost/testing/memoPhone.ts'
import { LINE_END, LINE_START, TEXT_END, TEXT_START, WORD_RIGHT } from '../common/testing/caretKeys.ts'

const browser = browserForTests()
let phone: MemoPhone
let editor: Locator

beforeAll(async () => {
  phone = await openMemoPhone(browser(), inject('hostUrl'))
  editor = phone.page.locator('#VorraEditorNewNote > .ql-editor')
})

const file = (fileType: number, fileId: string, more = {}) => ({
  fileType,
  fileId,
  fileName: fileId,
  url: `/files/picture/200x100/${fileId}.svg`,
  width: 200,
  height: 100,
  taskType: 4,
  ...more,
})
const last = async (cmdId: number) => (await phone.heard(cmdId)).at(-1)

test('a tap on a picture or video opens the app’s preview with all of them', async () => {
  await phone.write('')
  await phone.insert(
    file(2, 'a'),
    file(3, 'b', { thumbnailUrl: '/files/picture/200x100/thumb.svg' }),
    file(2, 'c'),
  )
  await editor.locator('.is-video').tap()
  expect(await last(3070)).toMatchObject({
    index: 1,
    type: 2,
    mediaList: [
      { id: 'a', url: '/files/picture/200x100/a.svg', width: 200, type: 2, expireTime: 0, taskType: 4 },
      { id: 'b', url: '/files/picture/200x100/b.svg', type: 3 },
      { id: 'c' },
    ],
  })
  expect(await editor.locator('.is-video img').getAttribute('src')).toContain('thumb')
  expect(await editor.evaluate(root => root === document.activeElement)).toBe(false)
})

test('whoever taps beside a picture writes behind it, and may select up to there', async () => {
  await phone.write('')
  await phone.insert(file(2, 'hill'))
  const { x, y, width } = (await editor.locator('img').boundingBox())!
  const beside = [x + width + 100, y + 50] as const
  // The keys come faster than the browser tells of a moved caret.
  const isBehind = () => expect.poll(() => phone.page.evaluate(() => getSelection()!.focusOffset)).toBe(1)
  await phone.page.touchscreen.tap(...beside)
  await isBehind()
  await phone.page.keyboard.type('\nlake')
  expect((await phone.memo()).ops.at(-1)).toEqual({ insert: '\nlake\n' })

  const { mouse } = phone.page
  await mouse.move(x + width, (await editor.getByText('lake').boundingBox())!.y + 5)
  await mouse.down()
  await mouse.move(...beside)
  await mouse.up()
  await isBehind()
  await phone.page.keyboard.type('!')
  expect((await phone.memo()).ops.at(-1)).toEqual({ insert: '!\n' })
  expect(await editor.locator('img').count()).toBe(1)
})

test('deleting by words takes a clip as a whole', async () => {
  await phone.write('one')
  await phone.insert(file(4, 'clip'))
  await phone.page.keyboard.type('two')
  const deleteWord = WORD_RIGHT.replace('ArrowRight', 'Delete')
  for (const key of [TEXT_START, LINE_END, deleteWord, deleteWord]) await phone.page.keyboard.press(key)
  expect(await phone.memo()).toEqual(new Delta().insert('onetwo\n'))
})

test('a tap on a file opens it; its name is no markup', async () => {
  await phone.write('')
  await phone.insert(file(5, 'plan', { fileName: '<img src=x>.pdf', size: 1024, type: 'pdf' }))
  expect(await editor.locator('.file-name').textContent()).toBe('<img src=x>.pdf')
  await editor.locator('.is-file').tap()
  expect(await last(3071)).toMatchObject({
    fileName: '<img src=x>.pdf',
    id: 'plan',
    url: '/files/picture/200x100/plan.svg',
    taskType: 4,
    size: 1024,
  })
})

test('one clip plays at a time, and its button shows what the app says', async () => {
  await phone.write('')
  await phone.insert(file(4, 'one'), file(4, 'two'))
  const button = (at: number) => editor.locator('.audio-btn').nth(at)
  const states = () => Promise.all([0, 1].map(at => button(at).getAttribute('class')))
  await button(0).tap()
  expect(await last(3072)).toMatchObject({ id: 'one', playFlag: 1 })
  expect((await states())[0]).toContain('ico-loading')
  await phone.answer(3072, { code: 0, data: { playFlag: 1 } })
  expect((await states())[0]).toContain('ico-pause')
  await button(1).tap()
  expect(await states()).toEqual([
    expect.stringContaining('ico-play'),
    expect.stringContaining('ico-loading'),
  ])
  await phone.answer(3072, { code: 5 })
  await button(0).tap()
  expect((await states())[0]).toContain('ico-pause')
  await button(0).tap()
  expect(await last(3072)).toMatchObject({ id: 'one', playFlag: 0 })
  await button(0).tap()
  await phone.command(3072)
  expect((await states())[0]).toContain('ico-play')
})

test('a tapped to-do changes once and is told once; without editing it is only told', async () => {
  await phone.write('milk', 'bread')
  await phone.command(3047)
  await phone.command(3052)
  const box = editor.locator('li .ql-ui').nth(1)
  const before = (await phone.heard(3075)).length
  await box.tap()
  const [first, second] = [{ list: 'unchecked' }, { list: 'checked' }]
  const ticked = new Delta().insert('milk').insert('\n', first).insert('bread').insert('\n', second)
  expect(await phone.memo()).toEqual(ticked)
  const told = {
    listItemIndex: 1,
    previousStatus: 'unchecked',
    newStatus: 'checked',
    content: 'bread',
    completeFlag: true,
  }
  expect((await phone.heard(3075)).slice(before)).toEqual([told])

  await phone.command(3001, { model: 'read' })
  await box.tap()
  expect(await phone.memo()).toEqual(ticked)
  expect(await last(3075)).toMatchObject({
    previousStatus: 'checked',
    newStatus: 'unchecked',
    completeFlag: false,
  })
})

test('a to-do in the card of another memo is none of this one', async () => {
  const pool = (name: string, value: string) => ({ numToAttrib: { 0: [name, value] }, nextNum: 1 })
  const other = { atext: { text: 'milk\n', attribs: '+4*0|1+1' }, apool: pool('list', 'unchecked') }
  const apool = pool('embedded-editor', JSON.stringify({ padVo: other }))
  const padVo = { atext: { text: '*\n', attribs: '*0+1|1+1' }, apool }
  await phone.command(3010, { data: { version: 2, padVo } })
  const before = await phone.heard(3075)
  await editor.locator('li .ql-ui').tap()
  expect(await phone.heard(3075)).toEqual(before)
})

test('pieces and mail cards of older memos open, too', async () => {
  const body = `<div class="url-preview-email" id="mail-1" data-id="7">Offer</div>
    <img class="is-picture" data-id="old" src="/files/picture/40x40/old.svg">`
  await phone.command(3010, { data: { body, NoteCType: 'preview' } })
  await editor.getByText('Offer').tap()
  expect(await last(3073)).toMatchObject({ id: 'mail-1', 'data-id': '7', content: 'Offer' })
  await editor.locator('.is-picture').tap()
  expect(await last(3070)).toMatchObject({ index: 0, mediaList: [{ id: 'old' }] })
})

test('the words of an older memo can be selected', async () => {
  await phone.command(3010, { data: { body: '<p>Minutes</p><p>March</p>', NoteCType: 'edit' } })
  const { x, y } = (await editor.getByText('Minutes').boundingBox())!
  const { mouse } = phone.page
  await mouse.move(x, y + 5)
  await mouse.down()
  await expect.poll(() => phone.page.evaluate(() => getSelection()!.rangeCount)).toBe(1)
  await mouse.move(x + 100, y + 5, { steps: 5 })
  await mouse.up()
  expect(await phone.page.evaluate(() => String(getSelection()).trim())).toBe('Minutes')
})

test('some words of an older memo can be copied, and all of them', async () => {
  await phone.command(3001, { model: 'edit' })
  await phone.command(3010, { data: { body: '<b>one two three</b>', NoteCType: 'edit' } })
  const { page } = phone
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const copied = async () => {
    await page.keyboard.press('ControlOrMeta+c')
    return (await page.evaluate(() => navigator.clipboard.readText())).trim()
  }
  await editor.getByText('two').dblclick()
  expect(await copied()).toBe('two')
  await phone.command(3003)
  await page.keyboard.press('ControlOrMeta+a')
  expect(await copied()).toBe('one two three')
})

test('an older memo is deleted only when all of it is selected', async () => {
  await phone.command(3001, { model: 'edit' })
  await phone.command(3010, { data: { body: '<p>Minutes</p><p>March</p>', NoteCType: 'edit' } })
  const { keyboard } = phone.page
  const [oldMemo] = (await phone.memo()).ops
  await phone.command(3003)
  for (const key of ['a', 'Backspace', 'Backspace']) await keyboard.press(key)
  for (const key of ['Enter', 'Delete', 'Backspace']) {
    await editor.getByText('March').selectText()
    await keyboard.press(key)
  }
  expect((await phone.memo()).ops).toEqual([oldMemo, { insert: '\n\n' }])
  await phone.command(3003)
  for (const key of ['ControlOrMeta+a', 'Backspace']) await keyboard.press(key)
  expect((await phone.memo()).length()).toBe(1)
})

test('the app gets a changed to-do back', async () => {
  await phone.command(3075, { listItemIndex: 3 })
  expect(await last(3075)).toEqual({ listItemIndex: 3 })
})

test('one tap on a link opens it once through the app, unless it would run something', async () => {
  const before = (await phone.heard(1300)).length
  const opened = async () => (await phone.heard(1300)).slice(before)
  const expected = [
    { schemeUrl: 'https://a.test/me@b.test', host: 'web' },
    { schemeUrl: 'mailto:me@c.test', host: 'mail' },
    { schemeUrl: 'tel:1', host: 'contact' },
  ]
  await phone.write('https://a.test/me@b.test me@c.test')
  await editor.locator('a').first().tap()
  await expect.poll(opened).toEqual(expected.slice(0, 1))
  await editor.locator('a').last().tap()
  await expect.poll(opened).toEqual(expected.slice(0, 2))

  // Well apart: a finger beside a link still hits it.
  const gap = '<br>'.repeat(9)
  const card = '<div class="url-preview-email"><a href="tel:1">Call</a></div>'
  const body = `<a id="bad" href="javascript:alert(1)">1</a>${gap}${card}`
  await phone.command(3010, { data: { body, NoteCType: 'preview' } })
  const mails = (await phone.heard(3073)).length
  await phone.page.locator('#bad').tap()
  await phone.page.locator('a[href^="tel"]').tap()
  await expect.poll(opened).toEqual(expected)
  expect(await phone.heard(3073)).toHaveLength(mails)
})

test('rows and columns are selected at the edges of a table and changed by the app', async () => {
  await phone.write('before')
  await phone.command(3053)
  for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Shift+Tab', 'a']) await phone.page.keyboard.press(key)
  const texts = () =>
    editor
      .locator('tr:not(.table-columns)')
      .evaluateAll(rows =>
        rows.map(row => [...row.querySelectorAll('td:not(.ql-ui)')].map(cell => cell.textContent)),
      )
  expect(await texts()).toEqual([
    ['a', ''],
    ['', ''],
  ])
  await phone.command(3093, { index: 0, type: 1 })
  await phone.command(3092, { index: 0, type: '0' })
  expect(await texts()).toEqual([
    ['', '', ''],
    ['', 'a', ''],
    ['', '', ''],
  ])

  await editor.locator('tr:not(.table-columns) > td.ql-ui').last().tap()
  expect(await last(3090)).toEqual({
    index: 2,
    screenX: expect.any(Number),
    screenY: expect.any(Number),
    width: expect.any(Number),
    height: expect.any(Number),
  })
  await phone.command(3092, { index: 2, type: 0 })
  await editor.locator('th').first().tap()
  expect(await last(3091)).toMatchObject({ index: 0 })
  await phone.command(3093, { index: 0, type: 0 })
  expect(await texts()).toEqual([
    ['', ''],
    ['a', ''],
  ])

  // Deleting takes words out of cells, but no cells out of the table.
  await editor.getByText('a', { exact: true }).tap()
  for (const key of [LINE_START, 'Backspace', `Shift+${LINE_END}`, 'Delete', 'Delete'])
    await phone.page.keyboard.press(key)
  expect(await texts()).toEqual([
    ['', ''],
    ['', ''],
  ])
  await phone.command(3045)
  expect(await texts()).toEqual([
    ['', ''],
    ['a', ''],
  ])

  await phone.command(3001, { model: 'read' })
  const left = (selector: string) =>
    editor
      .locator(selector)
      .last()
      .evaluate(cell => cell.getBoundingClientRect().left)
  expect(await left('td:not(.ql-ui)')).toBeCloseTo(await left('th'), 0)
  await phone.command(3001, { model: 'edit' })
})

test('whatever is written, pasted or inserted in a cell stays in that cell', async () => {
  await phone.write('')
  await phone.command(3053)
  await phone.page.keyboard.type('1. a')
  await phone.command(3054)
  await phone.paste('text/html', '<p>b</p><h1>c</h1><p>d</p>')
  const cells = await editor.locator('td:not(.ql-ui)').allTextContents()
  expect(cells.map(text => text.replaceAll('\ufeff', ''))).toEqual(['1. abcd', '', '', ''])
  expect(await editor.locator('table').count()).toBe(1)
})

test('writing begins in the first cell when the memo begins with a table', async () => {
  await phone.write('')
  await phone.command(3053)
  for (const key of [TEXT_START, 'Delete']) await phone.page.keyboard.press(key)
  // Nobody is as quick as to outrun the browser's `selectionchange`.
  await phone.page.evaluate(() => new Promise(requestAnimationFrame))
  await phone.page.keyboard.type('a')
  expect(await editor.locator('> :first-child td:not(.ql-ui)').first().textContent()).toBe('a')
})

test('whoever moves on from the start of the first cell goes on writing there', async () => {
  await phone.write('above')
  await phone.command(3053)
  await phone.page.keyboard.type('a')
  for (let press = 0; press < 4; press++) {
    await phone.page.keyboard.press('ArrowLeft')
    await expect.poll(() => phone.page.evaluate(() => getSelection()!.anchorNode!.nodeName)).toBe('#text')
  }
  await phone.page.keyboard.type('xy')
  expect(await editor.locator('td:not(.ql-ui)').first().textContent()).toBe('xya')
})

test('arrows lead from the lines around a table into its cells', async () => {
  await phone.write('above')
  await phone.command(3053)
  const { keyboard } = phone.page
  for (const key of [TEXT_START, LINE_END, 'ArrowRight']) await keyboard.press(key)
  await expect.poll(() => phone.page.evaluate(() => getSelection()!.anchorNode!.nodeName)).toBe('P')
  for (const key of ['a', TEXT_END, 'ArrowLeft', 'b']) await keyboard.press(key)
  expect(await editor.locator('td:not(.ql-ui)').allTextContents()).toEqual(['a', '', '', 'b'])
})

test('writing stays in the first cell after a selection towards the columns', async () => {
  await phone.write('a')
  await phone.command(3053)
  await phone.page.keyboard.press('x')
  // On the way stand the marks by which rows are selected.
  for (let press = 0; press < 4; press++) await phone.page.keyboard.press('Shift+ArrowLeft')
  await expect.poll(() => phone.page.evaluate(() => String(getSelection()))).toBe('x')
  await phone.page.keyboard.press('b')
  expect(await editor.locator('td:not(.ql-ui)').first().textContent()).toBe('b')
})

test.each([3050, 3055])('command %i over a whole table leaves it its columns', async cmdId => {
  await phone.write('a')
  for (const each of [3053, 3047, cmdId]) await phone.command(each)
  expect(await editor.locator('th').count()).toBe(2)
})

async function selectMemoThatBeginsWithTable() {
  await phone.write('')
  await phone.command(3053)
  for (const key of [TEXT_START, 'Delete', 'a']) await phone.page.keyboard.press(key)
  await phone.command(3047)
}

test.each([
  ['typed', () => phone.page.keyboard.type('x\ny')],
  ['pasted', () => phone.paste('text/plain', 'x\ny')],
])('what is %s over a memo that begins with a table is plain text', async (_name, write) => {
  await selectMemoThatBeginsWithTable()
  await write()
  expect(await phone.memo()).toEqual(new Delta().insert('x\ny\n'))
})

test.each([
  ['it was selected again', 3047],
  ['it was formatted', 3030],
])('typing replaces a selected table after %s', async (_name, cmdId) => {
  await selectMemoThatBeginsWithTable()
  await phone.command(cmdId)
  await phone.page.keyboard.type('x')
  expect(await phone.memo()).toEqual(new Delta().insert('x\n'))
})

test('a picture is resized by a long press and a drag, as one change', async () => {
  await phone.write('')
  await phone.insert(file(2, 'hill'))
  const picture = editor.locator('img.is-picture')
  const frame = phone.page.locator('.vorra-image-resize-box-mobile')
  const middle = async () => {
    const { x, y, width, height } = (await picture.boundingBox())!
    return { x: x + width / 2, y: y + height / 2 }
  }
  const place = await middle()
  await phone.press([place, { ...place, y: place.y + 30 }])
  await phone.press([place], () => frame.waitFor())
  expect(await frame.getAttribute('class')).toContain('show')
  expect(
    (await phone.heard(3070)).filter(each => (each.mediaList as { id: string }[])[0].id === 'hill'),
  ).toEqual([])

  const corner = (await frame.locator('.vorra-resize-handle-se').boundingBox())!
  const from = { x: corner.x + 7, y: corner.y + 7 }
  const reports = (await phone.heard(3017)).length
  await phone.press([from, { x: from.x + 20, y: from.y }, { x: from.x + 40, y: from.y + 5 }])
  expect((await phone.heard(3017)).length).toBe(reports + 1)
  const { insert } = (await phone.memo()).ops.find(op => typeof op.insert === 'object')!
  expect(insert).toMatchObject({
    customImage: { width: 240, height: 120, 'data-width': 240, 'data-height': 120 },
  })
  expect((await picture.boundingBox())!.width).toBe(240)
  await phone.command(3045)
  expect((await picture.boundingBox())!.width).toBe(200)
  await phone.write('another memo')
  expect(await frame.getAttribute('class')).not.toContain('show')
})

test('a copied or cut line with a picture comes back as one line', async () => {
  await phone.write('one')
  await phone.insert(file(2, 'a'))
  await phone.page.keyboard.type('two')
  const before = await phone.memo()
  await phone.command(3047)
  const html = await phone.cut()
  expect((await phone.memo()).length()).toBe(1)
  await phone.paste('text/html', html)
  expect(await phone.memo()).toMatchObject({ ops: before.ops })
})

/** What the document for engineers of the app says that the values of a parameter do. */
function documented(cmdId: number, parameter: RegExp) {
  const document = readFileSync('docs/small-pages.md', 'utf8')
  const row = document.split('\n').find(line => line.startsWith('|') && line.includes(` ${cmdId}`))!
  const [, first, effect, otherEffect] = row.match(parameter)!
  return { [first]: effect, another: otherEffect }
}

test.each([
  [3092, 'tr:not(.table-columns)'],
  [3093, 'th'],
])('command %i adds and deletes as its document says', async (cmdId, line) => {
  const says = documented(cmdId, /`type`: (\d) (\w+), another (\w+)/)
  await phone.write('')
  await phone.command(3053)
  const count = () => editor.locator(line).count()
  const before = await count()
  await phone.command(cmdId, { index: 0, type: 0 })
  expect(says['0']).toBe((await count()) < before ? 'deletes' : 'adds')
  await phone.command(cmdId, { index: 0, type: 1 })
  expect(says.another).toBe((await count()) === before ? 'adds' : 'deletes')
})
