import type { Locator } from 'playwright'
import Delta, { type AttributeMap } from 'quill-delta'
import { beforeEach, expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { type MemoPhone, openMemoPhone } from '../../devhost/testing/memoPhone.ts'
import type { SaveRequest } from './sync/messages.ts'

const browser = browserForTests()
let phone: MemoPhone
let editor: Locator

beforeEach(async () => {
  phone = await openMemoPhone(browser(), inject('hostUrl'))
  editor = phone.page.locator('#VorraEditorNewNote > .ql-editor')
  return () => phone.page.context().close()
})

const BODY = `<p>Minutes</p><img class="is-picture" src="/files/picture/20x20/a.svg" onload="ran = 1">
<script>ran = 1</script><meta http-equiv="refresh" content="0;url=/">`

/** Nothing is sent, or sent again, until the test lets time pass. */
async function stopClock() {
  await phone.page.clock.install()
  await phone.page.clock.pauseAt(Date.now() + 60_000)
}

/** Lets the app and the server take the change that waits; gives what was saved. */
async function save(newRev: number, answer = {}): Promise<SaveRequest & Record<string, unknown>> {
  await phone.page.clock.runFor(300)
  expect(await phone.heard(3080)).toHaveLength(newRev)
  await phone.answer(3080, { code: 0, data: { id: 'memo', title: 'from the app', upgradeMemo: 'no' } })
  const request = (await phone.heard(1100)).at(-1)!
  expect(request).toMatchObject({ url: '/npc/v1/note/auth/save', method: 'POST' })
  await phone.answer(1100, {
    code: 0,
    data: { statusCode: 0, data: { id: 'memo', padId: 'pad', ...answer } },
  })
  const body = request.data as SaveRequest & Record<string, unknown>
  await phone.command(3083, { data: { newRev, padId: 'pad', uniqueId: body.userChange.uniqueId } })
  return body
}

test('an older memo becomes a pad when it is edited, and runs nothing', async () => {
  await stopClock()
  await phone.command(3010, { data: { body: BODY, NoteCType: 'edit', localId: 'local' } })
  await phone.command(3001, { model: 'edit' })
  const whole = new Delta().insert({ 'memo-blot': { innerHTML: BODY } }).insert('\n')
  expect(await phone.memo()).toEqual(whole)
  await expect(editor.locator('.memo-blot-blot p').innerText()).resolves.toBe('Minutes')
  expect(await phone.page.evaluate(() => 'ran' in window)).toBe(false)
  await phone.command(3045)
  expect(await phone.memo()).toEqual(whole)

  expect(await save(1)).toMatchObject({
    title: 'from the app',
    upgradeMemo: true,
    userChange: { baseRev: 0, padId: '' },
  })
  const answers = await phone.page.evaluate(() => window.heard.filter(each => each.cmdId === 3081))
  expect(answers).toMatchObject([{ id: 'memo', type: 1, res: { code: 0, data: { padId: 'pad' } } }])
  await phone.command(3003)
  await phone.page.keyboard.type('!')
  expect(await save(2)).toMatchObject({ upgradeMemo: false, userChange: { baseRev: 1, padId: 'pad' } })
})

test.each(['preview', 'bodyHtml'])('an older memo shown as %s stays as it is', async NoteCType => {
  await phone.command(3010, { data: { body: BODY, NoteCType } })
  await phone.command(3001, { model: 'edit' })
  const text = phone.page.getByText('Minutes')
  expect(await text.isVisible()).toBe(true)
  expect(await text.evaluate(element => (element as HTMLElement).isContentEditable)).toBe(false)
  expect(await phone.page.evaluate(() => 'ran' in window)).toBe(false)
  await phone.command(3013, { type: 'search', keyword: 'minutes' })
  expect(await phone.page.locator('.search-highlight').innerText()).toBe('Minutes')
  await phone.command(3013, {})
  expect(await phone.page.locator('.search-highlight').count()).toBe(0)
  expect((await phone.command(3012))!.height).toBeGreaterThan(40)
  for (const type of ['', 'pdf']) expect((await phone.command(3074, { type }))!.html).toContain('Minutes</p>')

  await phone.command(3010, { data: { NoteCType: 'clearContent' } })
  expect(await editor.isVisible()).toBe(true)
  expect(await editor.innerText()).toBe('\n')
  expect(await editor.getAttribute('contenteditable')).toBe('true')
})

test('a comparison of versions changes neither by the user nor by others', async () => {
  const padVo = {
    version: '2',
    atext: { text: 'new\n', attribs: '|1+4' },
    apool: { numToAttrib: {}, nextNum: 0 },
    oldAtext: { text: 'old\n', attribs: '|1+4' },
    oldApool: { numToAttrib: {}, nextNum: 0 },
  }
  await phone.command(3010, { data: { id: 'memo', padVo } })
  await phone.command(3001, { model: 'edit' })
  expect(await editor.getAttribute('contenteditable')).toBe('false')
  expect(await editor.locator('s').innerText()).toBe('old')
  expect(await editor.locator('[style*=background]').innerText()).toBe('new')
  const compared = await editor.innerText()
  await phone.command(3082, { data: { newRev: 1, changeset: 'Z:4<3-3$', apool: padVo.apool } })
  expect(await editor.innerText()).toBe(compared)
})

test('text that the app adds is saved like an edit, but undo leaves it there', async () => {
  await stopClock()
  await phone.write('one')
  const padVo = { padId: 'pad', headRev: 1, baseRev: 1, atext: { text: 'one\n', attribs: '|1+4' } }
  await phone.command(3010, { data: { id: 'memo', version: 2, padVo, appendHtmlStr: '<p>two</p>' } })
  const added = new Delta()
    .insert('one\n')
    .insert({ 'memo-blot': { innerHTML: '<p>two</p>' } })
    .insert('\n')
  await phone.command(3045)
  expect(await phone.memo()).toEqual(added)
  await save(1)
})

test('a change is saved in no other memo that the app speaks of already', async () => {
  await stopClock()
  await phone.write('ab')
  await phone.page.keyboard.type('c')
  await phone.command(3004)
  await phone.answer(3080, { code: 0, data: { id: 'next' } })
  expect(await phone.heard(1100)).toEqual([])
  await phone.page.clock.runFor(1000)
  await phone.answer(3080, { code: 0, data: { id: 'memo' } })
  expect(await phone.heard(1100)).toMatchObject([{ data: { id: 'memo', userChange: { padId: 'pad' } } }])
})

test('a memo without its last newline can be written on', async () => {
  const atext = { text: '', attribs: '' }
  await phone.command(3010, {
    data: { id: 'memo', version: 2, padVo: { padId: 'pad', headRev: 1, baseRev: 1, atext } },
  })
  await phone.command(3003)
  await phone.page.keyboard.type('ab')
  expect(await phone.memo()).toEqual(new Delta().insert('ab\n'))
})

test.each([
  ['a text without attributes', { text: 'one\n', attribs: null }, 'onex'],
  ['no text', { text: null, attribs: null }, 'x'],
  ['a text that cannot be read', { text: 1, attribs: 1 }, ''],
])('a memo that comes with %s takes the place of the one before', async (_what, atext, written) => {
  await phone.write('before')
  const padVo = { padId: 'other', headRev: 1, atext }
  await phone.command(3010, { data: { id: 'next', version: 2, padVo } })
  await phone.command(3003)
  await phone.page.keyboard.type('x')
  expect(await phone.memo()).toEqual(new Delta().insert(`${written}\n`))
})

test('looking at a memo saves nothing', async () => {
  await stopClock()
  await phone.write('')
  const piece = { url: '/files/picture/20x20/a.svg', fileId: 'a' }
  await phone.insert(
    { ...piece, fileType: 2 },
    { ...piece, fileType: 2, url: '/missing.svg' },
    { ...piece, fileType: 4 },
  )
  await phone.command(3054)
  await phone.command(3011)
  const { padVo } = (await phone.heard(3011)).at(-1)!
  await phone.page.context().close()

  phone = await openMemoPhone(browser(), inject('hostUrl'))
  await phone.page.clock.install()
  const { submittedCs, composedChangeset, ...rest } = padVo as Record<string, string>
  await phone.command(3010, { data: { id: 'memo', version: 2, padVo: { ...rest, fromCache: false } } })
  await phone.command(3010, { data: { id: 'memo', version: 2, padVo } })
  // What had not been saved before is sent three times, for nobody answers.
  await phone.page.clock.runFor(10_000)
  expect(await phone.heard(3080)).toHaveLength(3)
  const reports = (await phone.heard(3011)).length
  await phone.page.locator('.audio-btn').tap()
  await phone.page.locator('.ql-divider-container').tap()
  await phone.command(3013, { type: 'search', keyword: 'a' })
  await phone.page.clock.runFor(10_000)
  expect([(await phone.heard(3080)).length, (await phone.heard(3011)).length]).toEqual([3, reports])
})

test('the storage of other pages stays', async () => {
  await phone.page.evaluate(() => {
    localStorage.setItem('app_lang', 'ja')
    localStorage.setItem('jsonToSend', 'old')
  })
  await phone.page.reload()
  await expect.poll(() => phone.heard(3000)).toHaveLength(1)
  expect(await phone.page.evaluate(() => ({ ...localStorage }))).toEqual({ app_lang: 'ja' })
})

test('changes of others wait while a word is being composed', async () => {
  await phone.write('ab')
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  await keyboard.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  const change = { newRev: 4, padId: 'pad', changeset: 'Z:3>2+2$o-', apool: { numToAttrib: {}, nextNum: 0 } }
  await phone.command(3082, { data: change })
  expect(await editor.innerText()).toBe('abに')
  await keyboard.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  await keyboard.send('Input.insertText', { text: '日本' })
  await expect.poll(() => editor.innerText()).toBe('o-ab日本')
  expect(await phone.memo()).toEqual(new Delta().insert('o-ab日本\n'))
})

test('what the server says cuts no word into several steps to undo', async () => {
  await phone.write('')
  // The editor ends a step after a second by itself.
  await stopClock()
  await phone.page.keyboard.type('wo')
  await phone.command(3083, { data: { newRev: 3, padId: 'pad' } })
  await phone.page.keyboard.type('rd')
  await phone.command(3045)
  expect(await phone.memo()).toEqual(new Delta().insert('\n'))
})

async function compose(text: string) {
  const keyboard = await phone.page.context().newCDPSession(phone.page)
  const end = text.length
  await keyboard.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end })
}

test.each<[name: string, cmdId: number, line?: AttributeMap]>([
  ['a heading', 3020, { header: 1 }],
  ['a list', 3050, { list: 'bullet' }],
  ['a search', 3013],
])('%s in the middle of a word keeps it, and writing and saving go on', async (_name, cmdId, line) => {
  await phone.write('ab ')
  await compose('wor')
  await phone.command(cmdId, { type: 'search', keyword: 'ab' })
  await phone.page.keyboard.type('d')
  await phone.command(3082, { data: { newRev: 4, padId: 'pad', changeset: 'Z:4>1+1$>' } })
  expect(await phone.memo()).toEqual(new Delta().insert('>ab word').insert('\n', line))
})

test('bold ends behind the word that is being composed', async () => {
  await phone.write('ab ')
  await phone.command(3030)
  await compose('word')
  await phone.command(3030)
  await phone.page.keyboard.type('!')
  expect(await phone.memo()).toEqual(new Delta().insert('ab ').insert('word', { bold: true }).insert('!\n'))
})

test.each([
  ['the page is hidden', 1401],
  ['another memo opens', 3010],
])('the word that is being composed is reported at once when %s', async (_name, cmdId) => {
  await phone.write('ab ')
  await compose('word')
  await phone.command(cmdId, { data: { version: 2 } })
  expect((await phone.heard(3011)).at(-1)).toMatchObject({ summary: 'ab word', padVo: { id: 'memo' } })
})

test.each([
  ['another memo', { id: 'other' }, ''],
  ['a new memo', { localId: 'other' }, ''],
  ['the memo itself', { id: 'memo', localId: 'new' }, 'ab'],
  ['the same memo, saved since', { id: 'new', localId: 'local' }, 'ab'],
  ['a memo without names', {}, 'ab'],
])('a report that is handed back for %s shows and saves no text of another one', async (_n, names, text) => {
  await phone.write('ab')
  await phone.command(3011)
  const { padVo } = (await phone.heard(3011)).at(-1)!
  const report = { ...(padVo as object), localId: 'local' }
  await phone.command(3010, { data: { version: 2, padVo: report, ...names } })
  expect((await editor.innerText()).trim()).toBe(text)
  expect(await editor.getAttribute('contenteditable')).toBe(String(text !== ''))
})

test('an older memo is edited unless the app asks for something else; what the app leaves empty is none', async () => {
  await phone.command(3010, { data: { body: '<p>a</p>', NoteCType: 'create' } })
  expect(await phone.memo()).toEqual(
    new Delta().insert({ 'memo-blot': { innerHTML: '<p>a</p>' } }).insert('\n'),
  )
  await phone.command(3010, { data: { version: 2, id: null, padVo: null } })
  expect(await phone.memo()).toEqual(new Delta().insert('\n'))
})

test('a file tells the app all that its stored value holds; a piece without a value shifts nothing', async () => {
  const value = { 'data-name': 'plan', 'data-receiverid': 'mei', 'data-height': 30 }
  const atext = { text: '**\n', attribs: '*0+1*1+1|1+1' }
  const numToAttrib = { 0: ['customImage', 'null'], 1: ['customFile', JSON.stringify(value)] }
  await phone.command(3010, { data: { id: 'memo', version: 2, padVo: { atext, apool: { numToAttrib } } } })
  expect(await editor.locator('.unsupported-blot').count()).toBe(1)
  await editor.locator('.is-file').tap()
  expect(await phone.heard(3071)).toMatchObject([{ fileName: 'plan', receiverId: 'mei', height: 30 }])
})
