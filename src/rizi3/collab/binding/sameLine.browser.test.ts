import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { insertChip } from '../../editing/chips.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

type Act = (editor: Editor) => unknown

const type =
  (letters: string): Act =>
  ({ view }) => {
    for (const letter of letters) view.dispatch(view.state.tr.insertText(letter))
  }
const mention: Act = ({ view, schema }) => {
  const { tr } = view.state
  const { head } = tr.selection
  insertChip(tr, schema.nodes.mention.create({ id: 'zeng', label: 'Zeng' }), { from: head - 1, to: head })
  view.dispatch(tr)
}
const pressEnter: Act = ({ commands }) => commands.keyboardShortcut('Enter')
const clickBehind = ({ state, commands }: Editor, word: string) => {
  const text = state.doc.textBetween(0, state.doc.content.size, ' ')
  commands.setTextSelection(text.indexOf(word) + word.length + 1)
}
const clickAtCaret = ({ view }: Editor) => {
  const line = view.dom.firstElementChild!
  const { left, top } = line.getBoundingClientRect()
  const caret = view.coordsAtPos(view.state.selection.head)
  return userEvent.click(line, { position: { x: caret.left - left, y: caret.top - top + 2 } })
}
const draw = ({ state: { doc } }: Editor) =>
  doc
    .textBetween(0, doc.content.size, '|', ({ attrs }) => `@${attrs.label ?? 'date'}`)
    .replaceAll('\u00a0', ' ')

test.each<[what: string, word: string, begin: Act, goOn: Act, expected: string]>([
  ['presses Enter to add the next line', 'one', pressEnter, type('Mei'), 'call one two three|Mei|end'],
  ['adds a remark', 'one', type(' M'), type('ei'), 'call one two three Mei|end'],
  ['mentions somebody', 'one', type(' @'), mention, 'call one two three @Zeng |end'],
  [
    'adds a date',
    'one',
    ({ commands }) => commands.insertDate({ timestamp: '0' }),
    type('!'),
    'call one two three@date !|end',
  ],
  [
    'pastes lines',
    'one',
    ({ view }) => view.pasteHTML('<p>, Mei</p><p>new</p>'),
    type('!'),
    'call one two three, Mei|new!|end',
  ],
  [
    'pastes lines before it',
    'call',
    ({ view }) => view.pasteHTML('<p>, Mei</p><p>new</p>'),
    type('!'),
    'call, Mei|new! one two three|end',
  ],
])(
  'a sentence stays in one piece when a colleague clicks behind a word of it and %s',
  (_what, word, begin, goOn, expected) => {
    for (const [writer, other] of [
      [0, 1],
      [1, 0],
    ]) {
      const { editors, copies, synchronise, showCarets, cross } = openSharedMemo(
        2,
        '<p data-id="a">call</p><p data-id="b">end</p>',
      )
      synchronise()
      const [anna, mei] = [editors[writer], editors[other]]
      clickBehind(anna, 'call')
      type(' one')(anna)
      synchronise()
      clickBehind(mei, word)
      showCarets()
      type(' t')(anna)
      synchronise()
      type('wo')(anna)
      begin(mei)
      cross(copies[0], copies[1])
      synchronise()
      type(' three')(anna)
      goOn(mei)
      for (let round = 0; round < 2; round++) synchronise()
      expect(editors.map(draw)).toEqual([expected, expected])
    }
  },
)

test('three people who click behind the same word each add a name in one piece', () => {
  const { editors, synchronise, showCarets } = openSharedMemo(3, '<p data-id="a">Present:</p>')
  synchronise()
  for (const editor of editors) clickBehind(editor, 'Present:')
  showCarets()
  const names = [' Anna', ' Mei', ' Zeng']
  for (let at = 0; at < 5; at++) {
    for (const [person, name] of names.entries()) type(name.charAt(at))(editors[person])
    synchronise()
    showCarets()
  }
  const [text] = new Set(editors.map(draw))
  expect(text.replace('Present:', '').split(' ').sort()).toEqual(['', 'Anna', 'Mei', 'Zeng'])
})

test('a caret that makes no sense, as a guest may send one, keeps nobody from writing', () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p data-id="a">call</p>')
  synchronise()
  const heads = [{}, 3, { type: {} }, { item: { client: 'x', clock: -1 } }, { tname: 'other' }]
  for (const [client, head] of heads.entries())
    awarenessOf(copies[0])
      .getStates()
      .set(client + 9, { cursor: { head } })
  clickBehind(editors[0], 'call')
  type(' one')(editors[0])
  pressEnter(editors[0])
  synchronise()
  expect(draw(editors[1])).toBe('call one|')
  expect(editors[0].isEditable).toBe(true)
})

test.each([
  ['stays in its line when the writer of the sentence presses Enter', false, 'call one Mei|two|end'],
  ['goes to the next line when that writer clicks before it first', true, 'call one|two Mei|end'],
])('a remark behind a sentence %s', async (_what, clicks, expected) => {
  const { editors, synchronise } = openSharedMemo(2, '<p data-id="a">call</p><p data-id="b">end</p>')
  synchronise()
  const [anna, mei] = editors
  anna.view.focus()
  clickBehind(anna, 'call')
  type(' one')(anna)
  synchronise()
  clickBehind(mei, 'one')
  type(' Mei')(mei)
  synchronise()
  if (clicks) await clickAtCaret(anna)
  await userEvent.keyboard('{Enter}two')
  synchronise()
  expect(editors.map(draw)).toEqual([expected, expected])
})

test('Enter parts a line where undo has put the caret', async () => {
  const [memo] = openSharedMemo(1, '<p>call Mei</p>').editors
  memo.view.focus()
  clickBehind(memo, 'call')
  type(' one')(memo)
  clickBehind(memo, 'Mei')
  memo.commands.undo()
  await userEvent.keyboard('{Enter}')
  expect(draw(memo)).toBe('call| Mei')
})

const drag =
  (word: string, target: string): Act =>
  ({ state: { doc, tr }, view }) => {
    const [from, place] = [word, target].map(text => doc.textContent.indexOf(text) + 1)
    tr.delete(from, from + word.length)
    view.dispatch(tr.insertText(word, tr.mapping.map(place)))
  }
const indentCode: Act = ({ state, commands }) => {
  commands.setTextSelection({ from: 1, to: state.doc.firstChild!.nodeSize - 1 })
  commands.keyboardShortcut('Tab')
}

test.each<[what: string, content: string, word: string, change: Act, expected: string]>([
  [
    'drags a word over it',
    '<p data-id="a">one two three four five six</p>',
    'three',
    drag('five ', 'two'),
    'one five two three, or, four six',
  ],
  [
    'drags a Chinese word over it',
    '<p data-id="a">我们明天在办公室开会然后吃饭</p>',
    '办公室',
    drag('明天', '吃饭'),
    '我们在办公室, or,开会然后明天吃饭',
  ],
  [
    'indents the code around it',
    '<pre data-id="a"><code>const price = row.price\nconst total = 2\nsave(total)</code></pre>',
    'total = 2',
    indentCode,
    '  const price = row.price\n  const total = 2, or,\n  save(total)',
  ],
])('what somebody types stays in one piece when a colleague %s', (_what, content, word, change, expected) => {
  const { editors, synchronise, showCarets } = openSharedMemo(2, content)
  synchronise()
  const [anna, mei] = editors
  const before = draw(mei)
  clickBehind(mei, word)
  showCarets()
  type(', o')(mei)
  change(anna)
  for (let round = 0; round < 2; round++) synchronise()
  type('r,')(mei)
  synchronise()
  expect(editors.map(draw)).toEqual([expected, expected])
  anna.commands.undo()
  synchronise()
  const undone = before.replace(word, `${word}, or,`)
  expect(editors.map(draw)).toEqual([undone, undone])
})

test('two people who write a sentence anew at the same moment both keep theirs whole', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p data-id="a">We meet on Monday at ten</p>')
  synchronise()
  const sentences = ['Is Monday free?', 'See you at nine.']
  for (const [person, { state, view }] of editors.entries())
    view.dispatch(state.tr.insertText(sentences[person], 1, state.doc.content.size - 1))
  synchronise()
  for (const editor of editors) for (const sentence of sentences) expect(draw(editor)).toContain(sentence)
})
