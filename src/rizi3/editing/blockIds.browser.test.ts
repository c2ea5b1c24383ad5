/*
 * Checks in a real browser that block ids stay with their text through splitting, converting,
 * pasting, dragging and shared editing. Most tests start from two paragraphs with the ids a and b,
 * do one thing and compare the "id:text" lines of `blocks`; `ids` also covers lists and their
 * items. Tests with `openSharedMemo` exchange changes only when they call `synchronise`, and fake
 * timers stand in for the delay of later repairs.
 */
import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type * as Y from 'yjs'
import { openMemo, openSharedMemo } from '../testing/testMemo.ts'
import { ensureBlockIds } from './blockIds.ts'

// Runs after failed tests too, so fake timers or an open editor don't reach the next one.
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

/** The blocks with text, as "id:text"; ids that the test did not give read "new". */
function blocks({ state }: Editor): string[] {
  const found: string[] = []
  state.doc.descendants(node => {
    if (node.isTextblock)
      found.push(`${/^[a-z]$/.test(node.attrs.id) ? node.attrs.id : 'new'}:${node.textContent}`)
  })
  return found
}

/**
 * Unlike `blocks`, this includes lists and list items, and keeps null for a block without an id.
 */
function ids({ state }: Editor): unknown[] {
  const found: unknown[] = []
  state.doc.descendants(node => {
    if ('id' in node.attrs) found.push(node.attrs.id)
  })
  return found
}

/**
 * The first paragraph opens at position 0 and its text runs from 1 to 4, so caret 1 is before
 * "one", 2 behind the "o" and 4 at the end.
 */
const PLAIN = '<p data-id="a">one</p><p data-id="b">two</p>'

test.each([
  ['in the middle', 2, ['a:o', 'new:ne', 'b:two']],
  ['at the end', 4, ['a:one', 'new:', 'b:two']],
  ['at the start: the id goes with the text', 1, ['new:', 'a:one', 'b:two']],
])('Enter %s', (_name, caret, expected) => {
  const memo = openMemo(PLAIN)
  memo.chain().setTextSelection(caret).splitBlock().run()
  expect(blocks(memo)).toEqual(expected)
})

test.each(['bulletList', 'taskList'])(
  'Enter at the start of an item in a %s: its id goes with the text',
  list => {
    const memo = openMemo(PLAIN)
    memo
      .chain()
      .setTextSelection(1)
      .toggleList(list, list === 'taskList' ? 'taskItem' : 'listItem')
      .run()
    // Goes through the key bindings, so that the list's own handling of Enter runs and not a plain
    // splitBlock.
    memo.commands.keyboardShortcut('Enter')
    expect(blocks(memo)).toEqual(['new:', 'a:one', 'b:two'])
  },
)

test.each<[string, (memo: Editor) => unknown, string[]]>([
  ['"# "', () => userEvent.keyboard('# '), ['a:one', 'b:two']],
  ['"``` "', () => userEvent.keyboard('``` '), ['new:', 'a:one', 'b:two']],
  [
    'a command for several lines',
    memo => memo.chain().selectAll().toggleHeading({ level: 1 }).run(),
    ['a:one', 'b:two'],
  ],
  [
    'a heading, and Enter at its start',
    memo => memo.chain().toggleHeading({ level: 1 }).splitBlock().run(),
    ['new:', 'a:one', 'b:two'],
  ],
])('lines keep their ids when they become something else by %s', async (_how, convert, expected) => {
  const memo = openMemo(PLAIN)
  // userEvent types into whatever has the focus, so the editor needs it before `convert`.
  memo.commands.focus('start')
  await convert(memo)
  // Proves that the line was converted. Without this, a heading that never came about would pass
  // with unchanged ids.
  expect(memo.state.doc.toString()).toMatch(/(heading|codeBlock)\("one"\)/)
  expect(blocks(memo)).toEqual(expected)
})

test('the caret stays in a line that a colleague makes a heading by typing', async () => {
  const { editors, synchronise } = openSharedMemo(2, PLAIN)
  const [anna, mei] = editors
  // Position 3 lies between "on" and "e". The mark inserted after the exchange shows whether the
  // caret is still there.
  anna.commands.setTextSelection(3)
  mei.commands.focus('start')
  await userEvent.keyboard('# ')
  synchronise()
  anna.commands.insertContent('|')
  expect(blocks(anna)).toEqual(['a:on|e', 'b:two'])
})

test('a pasted copy gets ids of its own, down to the last list item', () => {
  const list = '<ul data-id="l"><li data-id="i"><p data-id="a">one</p></li></ul>'
  const memo = openMemo(`${list}<p data-id="z"></p>`)
  // One step back from the end of the document is inside the empty last paragraph, where the copy
  // is pasted.
  memo.commands.setTextSelection(memo.state.doc.content.size - 1)
  memo.view.pasteHTML(`${list}<p data-id="a">two</p>`)
  // The id of the last line is left open; the comparison below only demands that no id occurs
  // twice, lists and items included.
  expect(blocks(memo)).toEqual(['a:one', 'new:one', expect.stringMatching(/two$/)])
  expect(new Set(ids(memo)).size).toBe(ids(memo).length)
})

/** Drops the first block below the last one, as a handle outside the editor does it. */
function dragFirstBlockDown(memo: Editor, keys: DragEventInit = {}) {
  const selection = NodeSelection.create(memo.state.doc, 0)
  memo.view.dispatch(memo.state.tr.setSelection(selection))
  // ProseMirror sets this itself when a drag starts in the editor. Here it is filled in by hand,
  // with Ctrl making the drop a copy.
  memo.view.dragging = Object.assign({ slice: selection.content(), move: !keys.ctrlKey })
  const last = memo.view.dom.lastElementChild!.getBoundingClientRect()
  // Just inside the lower right corner of the last block, so that the drop lands behind it.
  const place = { clientX: last.right - 5, clientY: last.bottom - 1 }
  const event = new DragEvent('drop', {
    ...place,
    ...keys,
    dataTransfer: new DataTransfer(),
    cancelable: true,
  })
  memo.view.dom.dispatchEvent(event)
}

test('a dragged block keeps its id; dropped as a copy, the original does', () => {
  const memo = openMemo(PLAIN)
  dragFirstBlockDown(memo)
  expect(blocks(memo)).toEqual(['b:two', 'a:one'])
  // The first block is now b, so this time b is copied: the original keeps its id and the copy
  // below gets a new one.
  dragFirstBlockDown(memo, { ctrlKey: true })
  expect(blocks(memo)).toEqual(['b:two', 'a:one', 'new:two'])
})

test('two people add a block with the same id at once: one of them gives the double a new id', () => {
  vi.useFakeTimers()
  const { editors, synchronise } = openSharedMemo(2, PLAIN)
  // Both insert before any exchange, so neither editor can see that c is taken.
  for (const memo of editors)
    memo.commands.insertContentAt(memo.state.doc.content.size, '<p data-id="c">three</p>')
  synchronise()
  // The double outlasts the exchange: a block that the local change didn't write keeps its id at
  // first.
  expect(blocks(editors[0])).toEqual(['a:one', 'b:two', 'c:three', 'c:three'])
  // Time passes in two stretches with an exchange between them, because the repair puts doubles
  // off once before it gives one a new id.
  vi.advanceTimersByTime(2000)
  synchronise()
  vi.advanceTimersByTime(5000)
  synchronise()
  for (const memo of editors) expect(blocks(memo)).toEqual(['a:one', 'b:two', 'c:three', 'new:three'])
  expect(ids(editors[0])).toEqual(ids(editors[1]))
})

test('opening a memo before its content arrives writes nothing into it', () => {
  vi.useFakeTimers()
  const { copies } = openSharedMemo(1)
  vi.advanceTimersByTime(5000)
  // Even an id for an empty first paragraph would show up here as content.
  expect(copies[0].getXmlFragment('default').length).toBe(0)
})

test('one undo takes back an Enter with the id that came with it', () => {
  const [memo] = openSharedMemo(1, PLAIN).editors
  memo.chain().setTextSelection(2).splitBlock().run()
  memo.commands.undo()
  expect(blocks(memo)).toEqual(['a:one', 'b:two'])
})

test('blocks of an old memo get their ids as soon as it may be edited, and nobody can undo that', () => {
  const { editors, copies } = openSharedMemo(1, `${PLAIN}<ul><li><p>three</p></li></ul>`)
  const [memo] = editors
  // Empties the ids of the second paragraph and the list, the top-level blocks after the first. An
  // empty string counts as no id.
  for (const block of copies[0].getXmlFragment('default').toArray().slice(1))
    (block as Y.XmlElement).setAttribute('id', '')
  memo.setEditable(false)
  expect(ensureBlockIds(memo)).toBe(0)
  memo.setEditable(true)
  // The second paragraph, the list, its item and the line in it; the first paragraph still has its
  // id, which makes five in all.
  expect(ensureBlockIds(memo)).toBe(4)
  expect(new Set(ids(memo)).size).toBe(5)
  expect(ids(memo)).not.toContain(null)
  expect(memo.can().undo()).toBe(false)
})
