import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { dragBlock } from './blockDrag.ts'
import { draggedRange } from './heldBlocks.ts'

afterEach(() => document.body.replaceChildren())

function open() {
  const memo = openSharedMemo(
    2,
    '<p>one</p><p data-id="two">two</p><ul><li><p>three</p></li></ul><p>four</p>',
  )
  const [anna, mei] = memo.editors
  const edit = (change: (editor: Editor) => void) => {
    change(mei)
    memo.synchronise()
  }
  return { anna, mei, edit }
}

/** Drops what is dragged at the end of the block with this text. */
function dropAtEndOf({ view }: Editor, text: string, keys: DragEventInit = {}) {
  const block = [...view.dom.querySelectorAll('p')].find(each => each.textContent === text)!
  const { right, top, height } = block.getBoundingClientRect()
  const at = { clientX: right - 5, clientY: top + height - 2, bubbles: true, cancelable: true }
  view.dom.dispatchEvent(new DragEvent('drop', { dataTransfer: new DataTransfer(), ...at, ...keys }))
  document.dispatchEvent(new DragEvent('dragend'))
}

const lines = ({ state }: Editor) => state.doc.textBetween(0, state.doc.content.size, ' ')

/** Drags a block by itself, as ProseMirror lets people do with a selected one. */
function dragSelected({ view, commands }: Editor, position: number) {
  commands.setNodeSelection(position)
  const block = view.nodeDOM(position) as HTMLElement
  const { left, top } = block.getBoundingClientRect()
  const at = { clientX: left + 3, clientY: top + 3, bubbles: true }
  block.dispatchEvent(new DragEvent('dragstart', { dataTransfer: new DataTransfer(), ...at }))
  return Promise.resolve()
}

test.each<[string, (editor: Editor) => unknown]>([
  ['by a handle', editor => dragBlock(editor.view, 5)],
  ['by itself', editor => dragSelected(editor, 5)],
])('a block dragged %s moves with what a colleague writes in it', async (_how, start) => {
  const { anna, mei, edit } = open()
  await start(anna)
  edit(editor => editor.commands.insertContentAt(8, ' and a half'))
  edit(editor => editor.commands.insertContentAt(0, '<p>zero</p>'))
  expect(anna.state.doc.slice(draggedRange(anna.view)!.from).content.firstChild?.textContent).toBe(
    'tw and a halfo',
  )
  dropAtEndOf(anna, 'four')
  expect(lines(anna)).toBe('zero one three four tw and a halfo')
  edit(() => {})
  expect(mei.getJSON()).toEqual(anna.getJSON())
  expect([anna.view.dragging, draggedRange(anna.view)]).toEqual([null, null])
})

test('two neighbours that two people drag at the same time stand in the memo once', () => {
  const blocks = ['one', 'two', 'six', 'ten'].map(text => `<p data-id="${text}">${text}</p>`)
  const { editors, synchronise } = openSharedMemo(2, blocks.join(''))
  const [anna, mei] = editors
  dragBlock(anna.view, 10)
  dropAtEndOf(anna, 'one')
  dragBlock(mei.view, 5)
  dropAtEndOf(mei, 'ten')
  synchronise()
  expect(editors.map(lines)).toEqual(Array(2).fill('one six ten two'))
})

test.each([
  ['moves', false, { ctrlKey: true, altKey: true }, 'one three four two'],
  ['is copied', true, {}, 'one two three four two'],
])('a block dragged by its handle %s, whatever keys are held', (_what, copies, keys, expected) => {
  const { anna } = open()
  dragBlock(anna.view, 5, copies)
  dropAtEndOf(anna, 'four', keys)
  expect(lines(anna)).toBe(expected)
})

test('an item of a list that is dropped outside of lists becomes a list there, and tears no text apart', () => {
  const memo = openMemo('<p>one</p><ol><li><p>two</p></li><li><p>three</p></li></ol>')
  dragBlock(memo.view, 6)
  expect(memo.state.doc.nodeAt(6)!.type.name).toBe('listItem')
  dropAtEndOf(memo, 'one')
  expect(memo.getHTML().replace(/ data-id="[^"]*"/g, '')).toBe(
    '<p>one</p><ol><li><p>two</p></li></ol><ol><li><p>three</p></li></ol>',
  )
})

test('a block that a colleague deletes meanwhile stays deleted', () => {
  const { anna, edit } = open()
  dragBlock(anna.view, 5)
  edit(editor => editor.commands.deleteRange({ from: 5, to: 10 }))
  dropAtEndOf(anna, 'four')
  expect(lines(anna)).toBe('one three four')
})

test('undo and redo of a drag leave a caret, not a selected block that the next key would delete', async () => {
  const { anna } = open()
  await dragSelected(anna, 5)
  dropAtEndOf(anna, 'four')
  for (const act of ['undo', 'redo'] as const) {
    anna.commands[act]()
    expect(anna.state.selection.empty).toBe(true)
    expect(anna.state.selection.$from.parent.textContent).toBe('two')
  }
})

test('a drag that ends without a drop is forgotten', () => {
  const { anna } = open()
  dragBlock(anna.view, 5)
  document.dispatchEvent(new DragEvent('dragend'))
  expect([anna.view.dragging, draggedRange(anna.view)]).toEqual([null, null])
})

test('dragged words move, whatever the browser would select meanwhile', async () => {
  const memo = openMemo('<p>one two</p><p>three</p>')
  const { dom } = memo.view
  memo.view.focus()
  memo.commands.setTextSelection({ from: 1, to: 4 })
  dom.addEventListener('dragover', () => document.execCommand('selectAll'), { once: true })
  await userEvent.dragAndDrop(dom.firstElementChild!, dom.lastElementChild!, {
    sourcePosition: { x: 5, y: 5 },
  })
  expect(lines(memo)).toBe(' two threeone')
  // The line that shows the place would go later, and fail without the page.
  memo.destroy()
})
