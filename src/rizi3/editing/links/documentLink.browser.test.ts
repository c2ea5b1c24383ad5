import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { LINE_START, typed } from '../../../common/testing/caretKeys.ts'
import { forgetHostProps, updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { pasteInto } from '../../tools/paste/testing/pasteInto.ts'
import { startUndoStep } from '../yjs/asOneUndoStep.ts'

const open = vi.fn()

beforeEach(() => {
  open.mockReset()
  vi.spyOn(window, 'open').mockImplementation(open)
  useEditorStore.setState(createInitialEditorState())
})

afterEach(() => {
  document.body.replaceChildren()
  forgetHostProps()
  vi.restoreAllMocks()
})

const MEMO_ADDRESS = 'https://a.example/docs/0123456789abcdef01234567'

test.each([
  ['an address', '<p>see |</p>', 'example.com/x ', ['https://example.com/x']],
  ['an address in brackets', '<p>|</p>', '(https://a.example) ', ['https://a.example']],
  ['a mail address', '<p>|</p>', 'a@example.com ', ['mailto:a@example.com']],
  ['an address in Chinese text', '<p>详见|</p>', 'https://a.example/x，谢谢 ', ['https://a.example/x']],
  [
    'an address before a full stop',
    '<p>|</p>',
    'https://a.example/日本。{Enter}',
    ['https://a.example/日本'],
  ],
  ['no code in Chinese text', '<p><code>见|</code></p>', 'https://a.example ', []],
  ['no code', '<p><code>x|</code></p>', 'https://a.example ', []],
  ['no file name', '<p>|</p>', 'notes.txt ', []],
])('typing links %s', async (_what, content, keys, links) => {
  const memo = takeCaret(openMemo(content))
  await userEvent.keyboard(keys)
  const found = [...memo.view.dom.querySelectorAll('a')].map(link => link.getAttribute('href'))
  expect(found).toEqual(links)
})

const LINK = '<a href="https://a.example">site</a>'

test.each([
  ['behind a link is plain', `<p>see ${LINK}|</p>`, ', x', 'paragraph("see ", link("site"), ", x")'],
  [
    'before a link is plain',
    // The caret starts in the second line: right after the focus, ProseMirror undoes a key that leads to the first.
    `<p>first</p><p>${LINK} x|</p>`,
    `${typed(LINE_START).repeat(2)}see `,
    'paragraph("see ", link("site"), " x")',
  ],
  [
    'in the place of its last letters is linked',
    `<p>see ${LINK}|</p>`,
    '{Backspace}ps',
    'paragraph("see ", link("sitps"))',
  ],
  [
    'in the place of its first letter is linked',
    `<p>see |${LINK}</p>`,
    '{Delete}S',
    'paragraph("see ", link("Site"))',
  ],
  ['amid a link is linked', `<p>${LINK}|</p>`, '{ArrowLeft}x', 'paragraph(link("sitxe"))'],
  [
    'in the place of its words is linked',
    '<p><a href="https://a.example">|site|</a></p>',
    'new',
    'paragraph(link("new"))',
  ],
  [
    'in the place of its words and those behind it is linked',
    '<p>see <a href="https://a.example">|site</a> now|</p>',
    'new',
    'paragraph("see ", link("new"))',
  ],
  [
    'once a link is deleted is plain',
    '<p>see <a href="https://a.example">|site|</a> now</p>',
    '{Backspace}new',
    'paragraph("see new now")',
  ],
])('what is typed %s', async (_where, content, keys, text) => {
  const memo = takeCaret(openMemo(content))
  await userEvent.keyboard(keys)
  expect(String(memo.state.selection.$head.parent)).toBe(text)
})

test('what is written behind a pasted address is plain, also when it is pasted', async () => {
  const memo = takeCaret(openMemo('<p>see |</p>'))
  const [first, second] = ['https://a.example/page', 'https://b.example/page']
  for (const text of [first, second]) pasteInto(memo, { 'text/plain': text })
  await userEvent.keyboard('. x')
  expect(String(memo.state.doc.firstChild)).toBe(
    `paragraph("see ", link("${first}"), link("${second}"), ". x")`,
  )
})

const OLD = 'https://a.example/page'
const NEW = 'https://b.example/page'

test.each([
  ['behind a letter that it ends in', '<p>se|</p>', `"se", link("${NEW}")`],
  ['over another address', `<p>see |${OLD}| now</p>`, `"see ", link("${NEW}"), " now"`],
  ['over a linked address', `<p><a href="${OLD}">|${OLD}|</a></p>`, `link("${NEW}")`],
  ['over words', '<p>see |this| now</p>', '"see ", link("this"), " now"'],
  ['in code', '<p><code>se|e</code></p>', `code("se${NEW}e")`],
])('an address that is pasted %s leads where it says', async (_where, content, expected) => {
  const memo = takeCaret(openMemo(content))
  const before = memo.state.doc
  pasteInto(memo, { 'text/plain': NEW })
  expect(String(memo.state.doc.firstChild)).toBe(`paragraph(${expected})`)
  const addresses = [...memo.view.dom.querySelectorAll('a')].map(link => link.getAttribute('href'))
  expect(addresses).toEqual(expected.includes('link') ? [NEW] : [])
  memo.commands.undo()
  expect(memo.state.doc.eq(before)).toBe(true)
})

test('an address that somebody took the link from stays plain, for others and after undo', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p></p>')
  const [anna, mei] = editors
  anna.view.focus()
  await userEvent.keyboard('https://a.example ')
  synchronise()
  expect(mei.view.dom.querySelectorAll('a')).toHaveLength(1)
  anna.chain().setTextSelection(3).unsetLink().run()
  synchronise()
  expect(mei.view.dom.querySelectorAll('a')).toHaveLength(0)
  startUndoStep(anna.state)
  anna.commands.insertContentAt(anna.state.doc.content.size - 1, 'word')
  anna.commands.undo()
  synchronise()
  for (const memo of editors) expect(memo.view.dom.querySelectorAll('a')).toHaveLength(0)
})

test('a link has no colour of its own, keeps other styles, and knows a memo', () => {
  const memo = openMemo(`<p><a href="${MEMO_ADDRESS}">memo</a> <a href="https://a.example">other</a></p>`)
  memo.chain().selectAll().setColor('#ff0000').run()
  const colors = memo.state.doc.firstChild!.children.map(text =>
    memo.schema.marks.textStyle.isInSet(text.marks),
  )
  expect(colors.map(Boolean)).toEqual([false, true, false])
  const types = memo.state.doc.firstChild!.children.map(
    text => memo.schema.marks.link.isInSet(text.marks)?.attrs.linkType,
  )
  expect(types).toEqual(['MEMO', undefined, 'NORMAL'])
})

test.each([
  ['a phone', 'Android', true, ''],
  ['a memo that is only read', 'PC', false, ''],
  ['a desk, with Ctrl held', 'PC', true, 'Control'],
])('a click opens a link on %s', async (_where, device, isEditable, key) => {
  updateHostProps({ device })
  const memo = openMemo('<p>see <a href="https://a.example">this</a></p>')
  memo.setEditable(isEditable)
  if (key) await userEvent.keyboard(`{${key}>}`)
  await userEvent.click(memo.view.dom.querySelector('a')!)
  if (key) await userEvent.keyboard(`{/${key}}`)
  expect(open.mock.calls).toEqual([['https://a.example/', '_blank', 'noopener,noreferrer']])
  expect(useEditorStore.getState().linkManager.linkClickMenuShow).toBeFalsy()
})

test('at a desk, a click selects the link and shows its menu', async () => {
  updateHostProps({ device: 'PC' })
  const memo = openMemo('<p>see <a href="https://a.example">th<strong>is</strong></a></p>')
  await userEvent.click(memo.view.dom.querySelector('a')!)
  expect(withCaret(memo)).toContain('see |<a')
  expect(useEditorStore.getState().linkManager.linkClickMenuShow).toBe(true)
  expect(open).not.toHaveBeenCalled()
})

test('an address that could run something is no link', () => {
  const memo = openMemo('<p><a href="javascript:alert(1)">a</a></p>')
  expect(memo.commands.setLink({ href: 'data:text/html,x' })).toBe(false)
  expect(memo.view.dom.querySelector('a')).toBeNull()
})
