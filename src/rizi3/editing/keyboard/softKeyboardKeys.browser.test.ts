import type { Editor, JSONContent } from '@tiptap/core'
import { CellSelection } from '@tiptap/pm/tables'
import { afterEach, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { samples } from '../../../../devhost/content/samples.ts'
import { compose } from '../../../common/testing/compose.ts'
import { openMemo } from '../../testing/testMemo.ts'

// ProseMirror looks for Android when it loads.
vi.hoisted(() =>
  Object.defineProperty(navigator, 'userAgent', {
    value: 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Chrome/130.0.0.0 Mobile Safari/537.36',
  }),
)

afterEach(() => document.body.replaceChildren())

const blocks = new Map(
  samples.flatMap(({ content }) => content).map(block => [block.type, block as JSONContent]),
)
const line = (text?: string) => ({ type: 'paragraph', content: text ? [{ type: 'text', text }] : [] })

const COMMANDS = { Backspace: 'deleteBackward', Delete: 'deleteForward', Enter: 'insertNewline' }

/** Sends a key as Android's keyboards do: most without its name, and the browser edits. */
async function pressOnPhone(key: keyof typeof COMMANDS, windowsVirtualKeyCode = 229, timestamp?: number) {
  const name = windowsVirtualKeyCode === 229 ? 'Unidentified' : key
  const press = { key: name, windowsVirtualKeyCode, timestamp }
  const commands = [COMMANDS[key]]
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press, commands })
  await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
}

function look({ state }: Editor) {
  const content = JSON.stringify(state.doc, (name, value) => (/^(id|nodeId)$/.test(name) ? '' : value))
  return { content, selection: state.selection.toJSON() }
}

/** What a press leaves. Databases go a little later. */
async function after(press: () => Promise<unknown>, content: JSONContent[], select: (memo: Editor) => void) {
  const memo = openMemo()
  memo.commands.setContent(content)
  memo.view.focus()
  select(memo)
  const before = look(memo)
  await press()
  await expect.poll(() => look(memo)).not.toEqual(before)
  const found = look(memo)
  memo.destroy()
  return found
}

const beforeWords = (memo: Editor) => {
  memo.state.doc.descendants(({ text }, position) => {
    if (text === 'two words') memo.commands.setTextSelection(position)
  })
}

test.each([...blocks.keys()])(
  'the keys of phones work at the start of a line below a block "%s"',
  async type => {
    const content = [line(), blocks.get(type)!, line('two words'), line()]
    for (const key of ['Backspace', 'Delete', 'Enter'] as const) {
      const usual = await after(() => userEvent.keyboard(`{${key}}`), content, beforeWords)
      expect(usual.content).toContain('wo words')
      expect(await after(() => pressOnPhone(key), content, beforeWords)).toEqual(usual)
    }
  },
)

const selectCells = (memo: Editor) => {
  const cells: number[] = []
  memo.state.doc.descendants(({ type }, position) => {
    if (type.spec.tableRole === 'cell') cells.push(position)
  })
  memo.view.dispatch(memo.state.tr.setSelection(CellSelection.create(memo.state.doc, cells[0], cells[1])))
}

test('the keys of phones work on selected cells, after a mention, and where the key has a name', async () => {
  const mention = [{ type: 'paragraph', content: [{ type: 'mention', attrs: { id: 'mei', label: 'Mei' } }] }]
  const cases: [JSONContent[], (memo: Editor) => void][] = [
    [[blocks.get('table')!], selectCells],
    [mention, memo => memo.commands.setTextSelection(2)],
  ]
  for (const [content, select] of cases)
    expect(await after(() => pressOnPhone('Backspace'), content, select)).toEqual(
      await after(() => userEvent.keyboard('{Backspace}'), content, select),
    )
  const content = [line('two words'), line('below')]
  const selectLines = (memo: Editor) => memo.commands.setTextSelection({ from: 4, to: 14 })
  for (const select of [beforeWords, selectLines])
    expect(await after(() => userEvent.keyboard('{Enter}'), content, select)).toEqual(
      await after(() => pressOnPhone('Enter'), content, select),
    )
})

test('a held Backspace, which comes as many presses, stops below a table', async () => {
  const memo = openMemo('<p>a</p><table><tr><td>b</td></tr></table><p>cd</p>')
  memo.commands.focus('end')
  const begin = Date.now() / 1000
  for (let press = 0; press < 6; press++) await pressOnPhone('Backspace', 229, begin + press * 0.05)
  await userEvent.keyboard('x')
  expect(memo.state.doc.textContent).toBe('abx')
})

test('Delete at the end of a column leaves the next one alone', async () => {
  const column = (text: string, width: number) => ({
    type: 'column',
    attrs: { width },
    content: [line(text)],
  })
  const content = [{ type: 'columns', content: [column('first', 60), column('second', 40)] }]
  const select = (memo: Editor) => memo.commands.setTextSelection(8)
  const pressed = (press: () => Promise<unknown>) =>
    after(() => press().then(() => userEvent.keyboard('x')), content, select)
  const usual = await pressed(() => userEvent.keyboard('{Delete}'))
  expect(usual.content).toContain('firstx')
  expect(await pressed(() => pressOnPhone('Delete'))).toEqual(usual)
})

const formula = { type: 'paragraph', content: [{ type: 'katex', attrs: { text: 'x' } }] }
const selectNode = (place: number) => (memo: Editor) => memo.commands.setNodeSelection(place)
const amidLines = (type: string) => [line('above'), blocks.get(type)!, line('two words')]
const list = (...items: JSONContent[][]) => [
  { type: 'bulletList', content: items.map(content => ({ type: 'listItem', content })) },
]
const selectText = (from: number, to: number) => (memo: Editor) =>
  memo.commands.setTextSelection({ from, to })
const withFormula = { type: 'paragraph', content: [...line('two words').content, ...formula.content] }
const columns = (...parts: JSONContent[][]) => ({
  type: 'columns',
  content: parts.map(content => ({ type: 'column', attrs: { width: 50 }, content })),
})
const divider = { type: 'horizontalRule' }
const marked = (text: string, ...types: string[]) => ({
  type: 'text',
  text,
  marks: types.map(type => ({ type, attrs: type === 'link' ? { href: 'https://example.com' } : {} })),
})
const text = (words: string) => ({ type: 'text', text: words })
const withLink = [{ type: 'paragraph', content: [text('see '), marked('two', 'link'), text(' words')] }]
const code = { type: 'codeBlock', content: [text('first\nsecond\nthird')] }
const boldLine = { type: 'paragraph', content: [marked('two words', 'bold')] }

test.each<[string, JSONContent[], (memo: Editor) => void]>([
  ['a picture', amidLines('image'), selectNode(7)],
  ['a picture that is all of a memo', [blocks.get('image')!], selectNode(0)],
  ['a card above another one', [blocks.get('customBlot')!, blocks.get('customBlot')!], selectNode(0)],
  ['code', amidLines('codeBlock'), selectNode(7)],
  ['columns', amidLines('columns'), selectNode(7)],
  ['a table', amidLines('table'), selectNode(7)],
  ['cells', amidLines('table'), selectCells],
  ['a formula', [formula, line('two words')], selectNode(1)],
  ['text above a divider', list([line('above')], [line('two words'), divider]), selectText(5, 16)],
  ['text before a formula', [line('above'), withFormula], selectText(3, 11)],
  ['text and a formula', [withFormula], selectText(5, 11)],
  ['a formula that ends a heading', [{ ...withFormula, type: 'heading' }, line('below')], selectNode(10)],
  ['a link', withLink, selectText(5, 8)],
  ['text beyond the end of a link', withLink, selectText(6, 10)],
  [
    'a link that begins a line, and more',
    [{ type: 'paragraph', content: withLink[0].content.slice(1) }],
    selectText(1, 6),
  ],
  ['text right behind a link', withLink, selectText(8, 12)],
  [
    'bold text that begins a line, and more',
    [{ type: 'paragraph', content: [marked('two', 'bold'), text(' words')] }],
    selectText(1, 6),
  ],
  [
    'a place in a link with a mark of its own',
    withLink,
    memo => memo.chain().setTextSelection(6).toggleStrike().run(),
  ],
  ['text into code with several lines', [line('two words'), code, line()], selectText(5, 14)],
  ['code and bold text', [line(), code, boldLine], selectText(5, 26)],
  ['bold text over two lines', [boldLine, line('below')], selectText(1, 14)],
  ['all text of two items', list([line('above')], [line('two words'), divider]), selectText(3, 21)],
  ['nothing from column to column', [columns([line('above')], [line('below')])], selectText(8, 14)],
  ['all text of a column', [columns([line('above'), line('two words')], [line('below')])], selectText(3, 19)],
])(
  'phones and input methods write where other keyboards do when %s is selected',
  async (_what, content, select) => {
    const insert = () => cdp().send('Input.insertText', { text: 'nih' })
    const usual = await after(() => userEvent.keyboard('nih'), content, select)
    expect(await after(() => compose('nih'), content, select)).toEqual(usual)
    expect(await after(insert, content, select)).toEqual(usual)
  },
)

test('Enter divides a line where the caret is, also before the browser has told that it moved', () => {
  const memo = openMemo('<p>leftright</p>')
  memo.commands.focus('start')
  memo.view.focus()
  getSelection()!.collapse(memo.view.dom.querySelector('p')!.firstChild, 4)
  for (const name of ['keydown', 'keypress'])
    memo.view.dom.dispatchEvent(
      new KeyboardEvent(name, { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true }),
    )
  expect(memo.getText({ blockSeparator: '|' })).toBe('left|right')
})
