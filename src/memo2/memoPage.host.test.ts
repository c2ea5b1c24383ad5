import type { Locator } from 'playwright'
import Delta, { type AttributeMap } from 'quill-delta'
import { beforeAll, expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { type MemoPhone, openMemoPhone } from '../../devhost/testing/memoPhone.ts'

const browser = browserForTests()
let phone: MemoPhone
let editor: Locator

beforeAll(async () => {
  phone = await openMemoPhone(browser(), inject('hostUrl'))
  editor = phone.page.locator('#VorraEditorNewNote > .ql-editor')
})

/** Opens a memo with these lines for editing, the caret at its end. */
async function write(...lines: string[]) {
  const text = `${lines.join('\n')}\n`
  const padVo = {
    padId: 'pad',
    headRev: 3,
    baseRev: 3,
    version: 2,
    atext: { text, attribs: `|${lines.length}+${text.length.toString(36)}` },
    apool: { numToAttrib: {}, nextNum: 0 },
  }
  await phone.command(3001, { model: 'edit' })
  await phone.command(3010, { data: { id: 'memo', version: 2, NoteCType: 'edit', padVo } })
  await phone.command(3003)
}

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
    await write('one')
    await phone.page.keyboard.press('Shift+Home')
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
