import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const code = (text: string, language = 'javascript') => ({
  type: 'codeBlock',
  attrs: { language, id: text },
  content: [{ type: 'text', text }],
})

test.each([
  ['```py ', 'python'],
  ['``` ', 'plaintext'],
  ['```Py ', undefined],
])('typing %j makes a code block in %s', async (typed, language) => {
  const memo = openMemo('<p></p>')
  memo.view.focus()
  await userEvent.keyboard(typed)
  const block = memo.getJSON().content!.find(({ type }) => type === 'codeBlock')
  expect(block?.attrs?.language).toBe(language)
})

test.each(['``` ', '~~~ '])('%j makes code of a formula, and Backspace takes it back', async typed => {
  const memo = openMemo('<h1>a <span data-type="katex" text="x^2"></span></h1><p>next</p>')
  memo.commands.focus('start')
  await userEvent.keyboard(typed)
  const block = memo.state.doc.children.find(({ type }) => type.name === 'codeBlock')
  expect(block?.textContent).toBe('a x^2')
  await userEvent.keyboard('{Backspace}x')
  expect(memo.state.doc.children.map(({ textContent }) => textContent)).toEqual([`${typed}xa `, 'next'])
})

test('code is coloured by its language, also inside a list item, and an unknown language stays plain', async () => {
  const memo = openMemo()
  memo.commands.setContent([
    code('const a = 1'),
    { type: 'bulletList', content: [{ type: 'listItem', content: [{ type: 'paragraph' }, code('let b')] }] },
    code('const c', 'hologram'),
    { type: 'paragraph' },
  ])
  const keywords = () => [...memo.view.dom.querySelectorAll('.hljs-keyword')].map(each => each.textContent)
  await expect.poll(keywords).toEqual(['const', 'let'])
  memo.commands.insertContentAt(memo.state.doc.content.size - 1, 'x')
  memo.commands.insertContentAt(findBlock(memo.state.doc, 'const a = 1')!.position + 1, 'return ')
  expect(keywords()).toEqual(['return', 'const', 'let'])
})

test.each([
  [
    'Backspace above it leads into hidden code',
    1,
    true,
    '{Backspace}{Enter}{Backspace}x',
    ['', 'xone\ntwo', ''],
  ],
  ['the code around the caret is hidden', 6, false, 'x', ['', 'one\ntwo', 'x']],
])('nothing is lost when %s', async (_what, caret, collapsed, keys, expected) => {
  const memo = openMemo()
  const block = code('one\ntwo')
  memo.commands.setContent([
    { type: 'paragraph' },
    { ...block, attrs: { ...block.attrs, collapsed } },
    { type: 'paragraph' },
  ])
  memo.commands.focus(caret)
  if (!collapsed) await userEvent.click(memo.view.dom.querySelector('.code-block-button')!)
  await userEvent.keyboard(keys)
  expect(memo.state.doc.children.map(({ textContent }) => textContent)).toEqual(expected)
  expect(memo.view.dom.querySelector('pre')!.checkVisibility()).toBe(collapsed)
})

test.each([
  ['over all of the code', 'x'],
  ['once Backspace has taken its letters', '{ArrowRight}{Backspace>4/}x'],
])('a letter is kept that is typed %s', async (_when, keys) => {
  const memo = openMemo()
  memo.commands.setContent([{ type: 'paragraph' }, code('if a'), { type: 'paragraph' }])
  await expect.poll(() => memo.view.dom.querySelector('.hljs-keyword')).not.toBeNull()
  memo.commands.setTextSelection({ from: 3, to: 7 })
  memo.view.focus()
  await userEvent.keyboard(keys)
  expect(memo.getText().trim()).toBe('x')
})

test.each([true, false])(
  'code at the end of a quote hides with the caret in it. Editable: %s',
  async isEditable => {
    const memo = openMemo()
    const block = code('one')
    memo.commands.setContent([
      { type: 'paragraph' },
      { type: 'blockquote', content: [{ ...block, attrs: { ...block.attrs, collapsed: true } }] },
    ])
    // ProseMirror tells a node view nothing of a new node that equals its own.
    memo.commands.setContent(memo.getJSON())
    memo.setEditable(isEditable)
    const [button, text] = ['.code-block-button', 'pre'].map(each => memo.view.dom.querySelector(each)!)
    for (const each of [button, text, button]) await userEvent.click(each)
    expect(text.checkVisibility()).toBe(false)
  },
)

test('hidden code shows while a search leads to it', () => {
  const memo = openMemo()
  const block = code('one')
  memo.commands.setContent([{ type: 'paragraph' }, { ...block, attrs: { ...block.attrs, collapsed: true } }])
  memo.commands.setTextSelection(1)
  const isShown = () => memo.view.dom.querySelector('pre')!.checkVisibility()
  memo.commands.setSearchTerm('one')
  expect(isShown()).toBe(true)
  memo.commands.exitSearch()
  expect(isShown()).toBe(false)
})

test('code at the edges of a memo has lines around it, and a comment changes only its own lines', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>x</p>')
  const [anna, mei] = editors
  anna.commands.setContent([code('one\ntwo', 'sql')])
  const types = () => anna.getJSON().content!.map(({ type }) => type)
  expect(types()).toEqual(['paragraph', 'codeBlock', 'paragraph'])
  synchronise()
  anna.commands.setTextSelection(4)
  anna.view.focus()
  await userEvent.keyboard('{ControlOrMeta>}/{/ControlOrMeta}')
  mei.commands.insertContentAt(10, '!')
  synchronise()
  expect(anna.state.doc.child(1).textContent).toBe('-- one\ntwo!')
})

test('the arrow keys go from language to language', async () => {
  const memo = openMemo()
  memo.commands.setContent([{ type: 'paragraph' }, code('a', 'javascript'), { type: 'paragraph' }])
  memo.view.dom.querySelector('select')!.focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(memo.state.doc.child(1).attrs.language).toBe('kotlin')
})

test('a language that is being chosen stays with its code when a colleague puts other code before it', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>x</p>')
  const [anna, mei] = editors
  anna.commands.insertContentAt(3, [code('mine', 'javascript'), { type: 'paragraph' }])
  synchronise()
  anna.view.dom.querySelector('select')!.focus()
  mei.commands.insertContentAt(4, 'still ')
  mei.commands.insertContentAt(3, code('other', 'sql'))
  synchronise()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  const blocks = anna.getJSON().content!.filter(({ type }) => type === 'codeBlock')
  expect(blocks.map(({ attrs }) => attrs!.language)).toEqual(['sql', 'kotlin'])
})
