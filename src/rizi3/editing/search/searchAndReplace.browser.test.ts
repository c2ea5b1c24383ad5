/*
 * Runs the search commands in real editors and judges them by the marks in the page, the text and
 * the HTML. Scripted cases come first, several with two editors on one shared document. A random
 * test then plays arbitrary histories through the same `edit` helper and checks the marks after
 * each act.
 */
import type { Editor } from '@tiptap/core'
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { sections, seen } from '../../testing/testSections.ts'
import { runAction } from '../actions.ts'
import { toggleHeadingFold } from '../headings/toggleHeadingFold.ts'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'

afterEach(() => document.body.replaceChildren())

/**
 * Each line ends in another letter, so the letter behind "fish" tells five otherwise equal words
 * apart.
 */
const FISHES = [...'一二三四五'].map(word => `<p data-id="${word}">so fish${word}</p>`).join('')

const found = ({ view }: Editor) =>
  [...view.dom.querySelectorAll('.richkit-search-result, .richkit-search-current')].map(
    mark => mark.textContent,
  )

/** The word that the person was led to, with the letter behind it. */
const current = ({ view }: Editor) => {
  const mark = view.dom.querySelector('.richkit-search-current')
  return mark && mark.textContent! + (mark.nextSibling?.textContent?.[0] ?? '')
}

test('a search leads from place to place and around, and ends without a trace', () => {
  const memo = openMemo('<p>One fish</p><p>two FISH</p><p>red fish.</p>')
  memo.commands.setSearchTerm('fish')
  expect(found(memo)).toEqual(['fish', 'FISH', 'fish'])
  const places = [current(memo)]
  for (const go of ['searchPrevious', 'searchNext', 'searchNext'] as const) {
    memo.commands[go]()
    places.push(current(memo))
  }
  memo.commands.setSearchTerm('fish')
  // From the first of three places, back wraps to the third, forward to the first and then the
  // second; the repeated term steps to the third, the only one before a full stop.
  expect([...places, current(memo)]).toEqual(['fish', 'fish.', 'fish', 'FISH', 'fish.'])
  memo.commands.insertContentAt(1, 'No fish, ')
  expect([found(memo).length, current(memo)]).toEqual([4, 'fish.'])
  memo.commands.exitSearch()
  expect(found(memo)).toEqual([])
})

test('of thousands of places, the nearest are marked at once and all of them soon', async () => {
  const memo = openMemo('<p>fish fish</p>'.repeat(1500))
  memo.commands.setSearchTerm('fish')
  memo.commands.searchPrevious()
  expect(current(memo)).toBe('fish')
  // The step back wraps from index 0 to 2999, where the first reach takes in the 500 places before
  // it. Timers add the rest, and none can fire until the test waits.
  expect(found(memo).length).toBeLessThan(1100)
  await expect.poll(() => found(memo).length).toBe(3000)
})

test('replacing keeps the formatting, opens what is folded, and can be undone place by place', () => {
  const [memo] = openSharedMemo(
    1,
    '<p>fish <strong>fish</strong></p><h1 data-id="h">h</h1><p>fish</p>',
  ).editors
  const fold = memo.state.tr
  toggleHeadingFold(fold, memo.state, 'h')
  memo.view.dispatch(fold)
  const html = () => memo.getHTML().replace(/ data-id="[^"]*"/g, '')
  memo.commands.setSearchTerm('FISH')
  memo.commands.replaceCurrent('bird')
  memo.commands.replaceCurrent('bird')
  expect(html()).toBe('<p>bird <strong>bird</strong></p><h1>h</h1><p>fish</p>')
  // A paragraph hidden in a fold has no client rectangles. Being led to the third place after the
  // second replacement has opened it.
  expect(memo.view.dom.lastElementChild!.getClientRects()).toHaveLength(1)
  memo.commands.undo()
  expect(html()).toBe('<p>bird <strong>fish</strong></p><h1>h</h1><p>fish</p>')
  memo.commands.replaceAll('fishing')
  expect(html()).toBe('<p>bird <strong>fishing</strong></p><h1>h</h1><p>fishing</p>')
  memo.setEditable(false)
  expect([memo.commands.replaceCurrent('x'), memo.commands.replaceAll('x')]).toEqual([false, false])
})

test('a place that was folded away after it was found is shown when it is replaced', () => {
  const [memo] = openSharedMemo(1, sections('1 A', 'fish')).editors
  memo.commands.setSearchTerm('fish')
  memo.commands.command(({ tr, state }) => toggleHeadingFold(tr, state, 'A'))
  // No result is left to be led to afterwards, so the fold opens only because the replaced place
  // itself is revealed.
  memo.commands.replaceCurrent('bird')
  expect(seen(memo)).toEqual(['A', 'bird'])
})

test('replacing leads on to the next place: not back to one that was skipped, nor into what it wrote', () => {
  const [memo] = openSharedMemo(1, '<p>fish</p>'.repeat(4)).editors
  memo.commands.setSearchTerm('fish')
  memo.commands.searchNext()
  // Starts at the second line. "bird" leads to the third; "big fish" holds the term, but the
  // search goes on behind the whole new text, to the fourth; after "eel" nothing follows, so it
  // wraps to the skipped first line, which gets "cod".
  for (const text of ['bird', 'big fish', 'eel', 'cod']) memo.commands.replaceCurrent(text)
  expect(memo.getText({ blockSeparator: '|' })).toBe('cod|bird|big fish|eel')
})

test.each<[string, (memo: Editor) => unknown]>([
  ['joins its line to the one above', memo => memo.chain().setTextSelection(16).joinBackward().run()],
  ['deletes it', memo => memo.commands.deleteRange({ from: 16, to: 20 })],
])('the search does not go back to a word that reads the same when somebody %s', (_what, change) => {
  // The first two lines take 6 and 9 positions, so the third begins at 15 and its word spans 16 to
  // 20, the numbers used in the changes above.
  const lines = ['fish', 'one two', 'fish', 'fish'].map((text, at) => `<p data-id="${at}">${text}</p>`)
  const { editors, synchronise } = openSharedMemo(2, lines.join(''))
  const [reader, writer] = editors
  reader.commands.setSearchTerm('fish')
  reader.commands.searchNext()
  change(writer)
  synchronise()
  const marks = [...reader.view.dom.querySelectorAll('span')]
  // Joined, the word is still the second result, in "one twofish"; deleted, the last line's word
  // becomes the second. Falling back to the first line, which reads the same, would give 0.
  expect(marks.findIndex(mark => mark.matches('.richkit-search-current'))).toBe(1)
})

test.each<[string, string]>([
  ['the person moves its line', '0 move 1 4'],
  ['somebody joins its line and writes in it', '1 type 1 8, 1 join 1 0, 1 move 0 3'],
])('the search stays on its word when %s', (_what, history) => {
  const { editors, copies, exchange } = openSharedMemo(2, FISHES)
  const [reader] = editors
  reader.commands.setSearchTerm('fish')
  reader.commands.searchNext()
  let word = current(reader)
  for (const [who, what, at, to] of history.split(', ').map(step => step.split(' '))) {
    edit(editors[Number(who)], what, Number(at), Number(to), '!')
    if (what === 'next') word = current(reader)
  }
  for (const copy of copies.toReversed()) exchange(copy)
  expect(current(reader)).toBe(word)
})

test('redo replaces whole words again, also when the heading that they stand in was undone, too', () => {
  const [memo] = openSharedMemo(1, '<p>one fish</p>').editors
  memo.commands.setTextSelection(1)
  asOneUndoStep(memo, () => runAction(memo, 'heading1'))
  memo.commands.setSearchTerm('fish')
  memo.commands.replaceAll('cat')
  for (const travel of ['undo', 'undo', 'redo', 'redo'] as const) memo.commands[travel]()
  expect(memo.state.doc.toString()).toBe('doc(heading("one cat"))')
})

test('replacing everything touches no word in between, and is undone at once', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>fish and more fish, fish</p><p>one fish</p>')
  const [reader, writer] = editors
  const texts = () => editors.map(editor => editor.getText({ blockSeparator: '|' }))
  reader.commands.setSearchTerm('fish')
  // Position 13 lies behind the 12 letters "fish and mor", between two matches. Rewriting the line
  // from match to match would not keep this letter inside its word.
  writer.commands.insertContentAt(13, '!')
  reader.commands.replaceAll('bird')
  synchronise()
  expect(texts()).toEqual(Array(2).fill('bird and mor!e bird, bird|one bird'))
  reader.commands.undo()
  synchronise()
  expect(texts()).toEqual(Array(2).fill('fish and mor!e fish, fish|one fish'))
})

test('whatever two people do, the search stays on its word', () => {
  const act = fc.record({
    who: fc.nat(1),
    what: fc.oneof(
      { weight: 2, arbitrary: fc.constantFrom('type', 'enter', 'join', 'delete', 'move', 'undo', 'next') },
      { weight: 1, arbitrary: fc.constant('exchange') },
    ),
    at: fc.nat(20),
    to: fc.nat(20),
  })
  fc.assert(
    fc.property(fc.array(act, { minLength: 5, maxLength: 25, size: 'max' }), acts => {
      const { editors, copies, exchange } = openSharedMemo(2, FISHES)
      for (const editor of editors) editor.commands.setSearchTerm('fish')
      // Each is another one, so that no two places of the word ever read the same.
      let nextLetter = 0x5000
      for (const { who, what, at, to } of acts) {
        const editor = editors[who]
        const before = what === 'next' ? null : current(editor)
        // What two people moved at once stands twice or is gone for a moment, and the next place takes over.
        let stays = Boolean(before?.match(/[\u4e00-\u9fff]$/))
        // Looks after every transaction, not just at the end: once the word is missing or doubled,
        // `stays` remains false for this act. A text that holds the word exactly once splits into
        // two parts.
        const look = () => (stays &&= editor.getText({ blockSeparator: '|' }).split(before!).length === 2)
        editor.on('transaction', look)
        if (what === 'exchange') exchange(copies[who])
        else asOneUndoStep(editor, () => edit(editor, what, at, to, String.fromCharCode(nextLetter++)))
        editor.off('transaction', look)
        const text = editor.getText({ blockSeparator: '|' })
        // Checked even when the word was lost: n occurrences split the text into n + 1 parts.
        expect(found(editor)).toHaveLength(text.split('fish').length - 1)
        // The letter behind it tells which one it is.
        if (stays) expect(current(editor)).toBe(before)
      }
      for (const editor of editors) editor.destroy()
    }),
    randomRuns(40),
  )
})

function edit(editor: Editor, what: string, at: number, to: number, letter: string) {
  const { doc, tr: transaction } = editor.state
  const index = at % doc.childCount
  const positionOf = (block: number) =>
    doc.children.slice(0, block).reduce((sum, each) => sum + each.nodeSize, 0)
  const start = positionOf(index)
  const line = doc.child(index)
  if (what === 'type') editor.commands.insertContentAt(start + 1 + (to % (line.content.size + 1)), letter)
  if (what === 'enter')
    editor
      .chain()
      .setTextSelection(start + 1 + (to % (line.content.size + 1)))
      .splitBlock()
      .run()
  if (what === 'join')
    editor
      .chain()
      .setTextSelection(start + 1)
      .joinBackward()
      .run()
  if (what === 'undo') editor.commands.undo()
  if (what === 'next') editor.commands.searchNext()
  // Deleting or moving needs a second line; the acts above also work on a single one.
  if (doc.childCount === 1) return
  if (what === 'delete') editor.commands.deleteRange({ from: start, to: start + line.nodeSize })
  if (what === 'move') {
    const target = transaction.mapping.map(positionOf(to % doc.childCount))
    transaction.insert(target, line)
    const old = transaction.mapping.map(start, 1)
    editor.view.dispatch(transaction.delete(old, old + line.nodeSize))
  }
}
