import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { toggleHeadingFold } from '../../editing/headings/toggleHeadingFold.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { sections } from '../../testing/testSections.ts'
import { deleteBlockAt } from './blockRange.ts'
import { copyOrCutBlock } from './copyOrCutBlock.ts'
import { writeSliceToClipboard } from './writeSliceToClipboard.ts'

afterEach(() => document.body.replaceChildren())

const lines = (memo: ReturnType<typeof openMemo>) => memo.getText({ blockSeparator: '|' })

test('cutting a folded heading takes its section, in one undo step, and leaves a memo with one line', async () => {
  const { editors } = openSharedMemo(1, sections('1 Plan', 'one', 'two'))
  const [memo] = editors
  memo.commands.command(({ tr, state }) => toggleHeadingFold(tr, state, 'Plan'))
  const copied: string[] = []
  const outcome = await copyOrCutBlock(memo, 0, {
    cut: true,
    write: async slice => copied.push(slice.content.textBetween(0, slice.size, '|')) > 0,
  })
  expect([outcome, copied, lines(memo)]).toEqual(['ok', ['Plan|one|two'], ''])
  memo.commands.undo()
  expect(lines(memo)).toBe('Plan|one|two')
})

const PICTURE = '<img src="/a" data-id="a">'
const COLUMNS =
  '<div data-type="columns"><div data-type="column"><p>a</p><p>b|</p></div><div data-type="column"><p>c</p></div></div>'

test.each([
  ['a line above a picture', `<p>b|</p>${PICTURE}`, 0, 'x,[image]'],
  ['a table above a picture', `<p>a</p><table><tr><td>b|</td></tr></table>${PICTURE}`, 3, 'ax,[image]'],
  ['the last line of a column', COLUMNS, 5, 'ax,c'],
])('whoever deletes %s writes on in its place', async (_what, content, place, expected) => {
  const memo = takeCaret(openMemo(content))
  deleteBlockAt(memo, place)
  await userEvent.keyboard('x')
  const { doc } = memo.state
  expect(doc.textBetween(0, doc.content.size, ',', ({ type }) => `[${type.name}]`)).toBe(expected)
})

test('a block that somebody edits while the clipboard is written stays, one that only moved is cut', async () => {
  const { editors, synchronise } = openSharedMemo(2, sections('one', 'two', 'three'))
  const [anna, mei] = editors
  const cutWhile = (block: string, change: () => void) =>
    copyOrCutBlock(anna, findBlock(anna.state.doc, block)!.position, {
      cut: true,
      async write() {
        change()
        synchronise()
        return true
      },
    })
  expect(await cutWhile('two', () => mei.commands.insertContentAt(0, '<p>zero</p>'))).toBe('ok')
  expect(lines(anna)).toBe('zero|one|three')
  synchronise()
  const write = () => mei.commands.insertContentAt(findBlock(mei.state.doc, 'one')!.position + 1, 'new ')
  expect(await cutWhile('one', write)).toBe('changed')
  expect(lines(anna)).toBe('zero|new one|three')
})

test('undo that comes before the clipboard has a cut block takes back the cut alone', async () => {
  const { editors } = openSharedMemo(1, sections('one', 'two'))
  const [memo] = editors
  memo.commands.insertContentAt(1, 'number ')
  const cut = copyOrCutBlock(memo, 0, { cut: true, write: () => new Promise(() => {}) })
  memo.commands.undo()
  expect([await cut, lines(memo)]).toEqual(['undone', 'number one|two'])
  memo.commands.undo()
  expect(lines(memo)).toBe('one|two')
})

test('a second copy waits for nobody, and a refused clipboard deletes nothing', async () => {
  const memo = openMemo('<p>one</p><p>two</p>')
  let answer = (_isWritten: boolean) => {}
  const write = () => new Promise<boolean>(resolve => (answer = resolve))
  const first = copyOrCutBlock(memo, 0, { cut: true, write })
  expect(await copyOrCutBlock(memo, 5)).toBe('failed')
  answer(false)
  expect(await first).toBe('failed')
  expect(lines(memo)).toBe('one|two')
})

test('the clipboard gets tables without their ids, and the user keeps the selection', async () => {
  const memo = openMemo('<table data-id="t"><tr><td><p>cell</p></td></tr></table><p>word</p>')
  let html = ''
  document.addEventListener('copy', event => (html = event.clipboardData!.getData('text/html')), {
    once: true,
  })
  Object.defineProperty(navigator, 'clipboard', { value: undefined, configurable: true })
  // Browsers copy only for somebody who acts.
  await userEvent.dblClick(memo.view.dom.lastElementChild!)
  const selected = String(document.getSelection())
  await writeSliceToClipboard(memo.view, memo.state.doc.slice(0, memo.state.doc.firstChild!.nodeSize))
  expect(String(document.getSelection())).toBe(selected)
  expect(html).not.toContain('data-id="t"')
  expect(memo.state.doc.firstChild!.attrs.id).toBe('t')
})
