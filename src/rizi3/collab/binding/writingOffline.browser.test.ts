import type { Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => {
  document.body.replaceChildren()
  vi.useRealTimers()
})

/** By then, nothing is on its way any more. */
const later = () => vi.advanceTimersByTime(60_000)

/** A memo of two people. The first of them is offline until `synchronise`. */
function openMemo() {
  const memo = openSharedMemo(2, '<p data-id="a">one two</p><p data-id="b">three</p>')
  memo.synchronise()
  const texts = () => memo.editors.map(({ state }) => state.doc.textBetween(0, state.doc.content.size, '|'))
  return { ...memo, texts }
}

const select = (editor: Editor, id: string, from: number, to = from) => {
  const start = findBlock(editor.state.doc, id)!.position + 1
  return editor.chain().setTextSelection({ from: start + from, to: start + to })
}
const rewrite = (editor: Editor) => select(editor, 'a', 1).toggleBulletList().run()

test.each<[string, (writer: Editor) => void, (other: Editor) => void, string]>([
  ['letters', writer => select(writer, 'a', 3).insertContent('x').run(), rewrite, 'onex two|three'],
  [
    'the deletion of letters',
    writer => select(writer, 'a', 1, 3).deleteSelection().run(),
    rewrite,
    'o two|three',
  ],
  ['a replaced word', writer => select(writer, 'a', 4, 7).insertContent('2').run(), rewrite, 'one 2|three'],
  [
    'letters where the others write, too',
    writer => select(writer, 'a', 3).insertContent('x').run(),
    other => {
      rewrite(other)
      select(other, 'a', 7).insertContent('y').run()
    },
    'onex twoy|three',
  ],
])('keeps %s that were written offline in a block that became a list', (_name, write, change, expected) => {
  for (const firstToConnect of [1, 0]) {
    const memo = openMemo()
    const [writer, other] = memo.editors
    write(writer)
    // Another visit has another client id.
    memo.copies[0].clientID = 99
    change(other)
    later()
    memo.exchange(memo.copies[firstToConnect])
    memo.synchronise()
    memo.synchronise()
    expect(memo.texts()).toEqual([expected, expected])
  }
})

test('a line that is made a list right before the connection is back takes along what a colleague has written', () => {
  const { editors, copies, exchange, synchronise, texts } = openMemo()
  const [writer, other] = editors
  // Without a connection, nobody is seen.
  awarenessOf(copies[1]).getStates().delete(copies[0].clientID)
  select(writer, 'a', 3).insertContent('x').run()
  exchange(copies[0])
  later()
  rewrite(other)
  exchange(copies[1])
  synchronise()
  expect(texts()).toEqual(['onex two|three', 'onex two|three'])
})

test('after working offline, undo and a line that others delete leave the letters of each other', () => {
  const { editors, copies, exchange, synchronise, texts } = openMemo()
  const [writer, other] = editors
  select(writer, 'a', 3).insertContent('x').run()
  exchange(copies[0])
  later()
  rewrite(other)
  exchange(copies[1])
  synchronise()
  other.commands.undo()
  synchronise()
  expect(texts()).toEqual(['onex two|three', 'onex two|three'])
  expect(other.state.doc.firstChild!.type.name).toBe('paragraph')

  select(writer, 'b', 0, 5).deleteNode('paragraph').run()
  select(other, 'b', 5).insertContent('!').run()
  synchronise()
  writer.commands.undo()
  synchronise()
  synchronise()
  expect(texts()).toEqual(['onex two|three!', 'onex two|three!'])
})

test('a line that is made a list while the link hangs takes along what a colleague has written for seconds', () => {
  const { editors, copies, cross, synchronise, texts } = openMemo()
  const [writer, other] = editors
  select(writer, 'a', 3).insertContent('x').run()
  vi.advanceTimersByTime(5000)
  select(writer, 'a', 4).insertContent('y').run()
  rewrite(other)
  cross(copies[0], copies[1])
  synchronise()
  synchronise()
  expect(texts()).toEqual(['onexy two|three', 'onexy two|three'])
})

test('leaves text deleted that the server had', () => {
  const memo = openMemo()
  const [writer, other] = memo.editors
  select(writer, 'a', 3).insertContent('x').run()
  memo.synchronise()
  later()
  select(other, 'a', 3, 8).deleteSelection().run()
  rewrite(other)
  select(other, 'a', 0, 1).deleteSelection().run()
  memo.synchronise()
  expect(memo.texts()).toEqual(['ne|three', 'ne|three'])
})
