import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { runAction } from '../../editing/actions.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { undoManagerOf } from './undoManager.ts'

afterEach(() => document.body.replaceChildren())

const ZENG = { type: 'mention', attrs: { id: 'zeng', label: 'Zeng' } }
const item = (text: string) => ({
  type: 'listItem',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }, ZENG] }],
})

function open(content: string) {
  const memo = openSharedMemo(2, content)
  const [anna, mei] = memo.editors
  ensureBlockIds(anna)
  memo.synchronise()
  undoManagerOf(memo.copies[0]).stopCapturing()
  return { ...memo, anna, mei }
}

const MENTION = '<span data-type="mention" data-mention-id="zeng" data-mention-label="Zeng"></span>'
const textOf = ({ state: { doc } }: Editor) =>
  doc.textBetween(0, doc.content.size, '|', leaf => `@${leaf.attrs.label}`)

test('a deleted line comes back with the person mentioned in it, whom the memo mentions elsewhere, too', () => {
  const { editors, anna, synchronise } = open(`<p>tea ${MENTION}</p><p>call ${MENTION}</p>`)
  const { firstChild, content } = anna.state.doc
  anna.commands.deleteRange({ from: firstChild!.nodeSize, to: content.size })
  synchronise()
  anna.commands.undo()
  synchronise()
  expect(editors.map(textOf)).toEqual(Array(2).fill('tea @Zeng|call @Zeng'))
})

test('the caret stays behind a mention that ends its line while a colleague writes elsewhere', () => {
  const { anna, mei, synchronise } = open(`<p>tea</p><p>call ${MENTION}</p>`)
  anna.commands.focus('end')
  mei.commands.insertContentAt(1, 'more ')
  synchronise()
  anna.commands.insertContent(' now')
  expect(textOf(anna)).toBe('more tea|call @Zeng now')
})

test('a mention stays when a colleague mentions the same person elsewhere', () => {
  const { editors, anna, mei, synchronise } = open('<p>tea</p><p>call</p>')
  anna.commands.insertContentAt(4, ZENG)
  synchronise()
  anna.commands.setTextSelection(2)
  runAction(anna, 'heading1')
  synchronise()
  mei.commands.insertContentAt(mei.state.doc.content.size - 1, ZENG)
  for (let round = 0; round < 2; round++) synchronise()
  expect(editors.map(textOf)).toEqual(Array(2).fill('tea@Zeng|call@Zeng'))
})

test('a mention stays when a colleague moves a list in which somebody mentions the same person at that moment', () => {
  const { editors, anna, mei, synchronise, cross, copies } = open(
    `<p>tea ${MENTION}</p><ul><li><p>one</p></li></ul><p>end</p>`,
  )
  const from = anna.state.doc.firstChild!.nodeSize
  const list = anna.state.doc.child(1)
  mei.commands.insertContentAt(from + list.nodeSize - 1, item('call '))
  const { tr } = anna.state
  anna.view.dispatch(tr.delete(from, from + list.nodeSize).insert(0, list))
  cross(copies[1], copies[0])
  for (let round = 0; round < 2; round++) synchronise()
  expect(editors.map(textOf)).toEqual(Array(2).fill('one|call @Zeng|tea @Zeng|end'))
})

test.each<[string, string, (anna: Editor) => unknown, string]>([
  ['mentions somebody', 'call me', anna => anna.commands.insertContentAt(10, ZENG), 'call@Zeng mexyz'],
  [
    'breaks the line',
    'call me',
    anna => anna.chain().setTextSelection(10).setHardBreak().run(),
    'call@undefined mexyz',
  ],
  [
    'takes a mention out',
    `call ${MENTION} now`,
    anna => anna.commands.deleteRange({ from: 11, to: 12 }),
    'call  nowxyz',
  ],
])(
  'who writes at the end of a line goes on there when a colleague %s before it',
  (_name, line, change, expected) => {
    for (const [writer, other] of [
      [0, 1],
      [1, 0],
    ]) {
      const { editors, copies, synchronise, cross, showCarets } = open(`<p>tea</p><p>${line}</p>`)
      const [mei, anna] = [editors[writer], editors[other]]
      const type = (letter: string) => mei.view.dispatch(mei.state.tr.insertText(letter))
      mei.commands.setTextSelection(mei.state.doc.content.size - 1)
      type('x')
      synchronise()
      showCarets()
      type('y')
      change(anna)
      cross(copies[0], copies[1])
      type('z')
      for (let round = 0; round < 2; round++) synchronise()
      expect(editors.map(textOf)).toEqual(Array(2).fill(`tea|${expected}`))
    }
  },
)

test('what was just written behind a mention stands there once when a colleague breaks the line before it', () => {
  const { editors, anna, mei, synchronise } = open(`<p>call ${MENTION} now</p>`)
  mei.commands.setTextSelection(mei.state.doc.content.size - 1)
  mei.view.dispatch(mei.state.tr.insertText(' please'))
  synchronise()
  anna.commands.setTextSelection(6)
  anna.commands.splitBlock()
  for (let round = 0; round < 2; round++) synchronise()
  expect(editors.map(textOf)).toEqual(Array(2).fill('call |@Zeng now please'))
})
