import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeOwnClipboard } from '../../../common/testing/ownClipboard.ts'
import { canRunAction, runAction } from '../../editing/actions.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { dragBlock } from '../../editing/drag/blockDrag.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { toggleTableHeader } from '../commands/toggleHeader.ts'
import { moveLineTo } from '../operations/moveLines.ts'
import { resolveTable } from '../operations/resolveTable.ts'
import { cellSelectionFromCoords } from '../operations/selectCells.ts'

takeOwnClipboard()

afterEach(() => document.body.replaceChildren())

/** Draws tables as HTML: a letter for each cell, a capital for a header cell. */
const html = (drawing: string) => {
  const cell = (letter: string) => {
    const tag = letter === letter.toLowerCase() ? 'td' : 'th'
    return `<${tag}>${letter.toLowerCase()}</${tag}>`
  }
  const rows = drawing.split('/').map(row => `<tr>${[...row].map(cell).join('')}</tr>`)
  return `<table>${rows.join('')}</table>`
}

function select(editor: Editor, [top, left]: number[], [bottom, right] = [top, left]) {
  const ends = [
    { row: top, column: left },
    { row: bottom, column: right },
  ]
  editor.view.dispatch(cellSelectionFromCoords(editor, 0, ends, 'transaction')!)
}

test('cells pasted over a header row leave it one, and grow the table where they need to', () => {
  const editor = openMemo(html('AB/cd'))
  select(editor, [0, 0], [1, 1])
  editor.view.pasteHTML(html('wx/yz'))
  expect(drawTable(editor.state.doc)).toBe('WX/yz')
  editor.commands.setTextSelection(resolveTable(editor)!.start + 3)
  editor.commands.command(({ tr }) => Boolean(tr))
  select(editor, [1, 1])
  editor.commands.setTextSelection(editor.state.selection.from + 1)
  editor.view.pasteHTML(html('mn/op'))
  expect(drawTable(editor.state.doc)).toMatch(/^WX.\/ymn\/.op$/)
})

test('cells pasted over part of a merged cell split it, and its text stays in the table', () => {
  const editor = openMemo(
    '<table><tr><td rowspan="2">a</td><td>b</td></tr><tr><td>c</td></tr><tr><td>d</td><td>e</td></tr></table>',
  )
  select(editor, [2, 0])
  editor.commands.setTextSelection(resolveTable(editor)!.start + 2)
  const before = drawTable(editor.state.doc)
  expect(before).toBe('ab/ac/de')
  editor.view.pasteHTML(html('xy'))
  expect(resolveTable(editor)!.map.problems).toBeNull()
  expect(drawTable(editor.state.doc)).toBe('xy/.c/de')
})

test.each([
  ['text', 'x'],
  ['one cell', html('x')],
])('%s pasted over a merged cell fills it', (_what, pasted) => {
  const [editor] = openSharedMemo(1, '<table><tr><td colspan="2">a<td>b<tr><td>c<td>d<td>e</table>').editors
  select(editor, [0, 0], [0, 1])
  editor.view.pasteHTML(pasted)
  expect(drawTable(editor.state.doc)).toBe('xxb/cde')
  runAction(editor, 'undo')
  expect(drawTable(editor.state.doc)).toBe('aab/cde')
})

test.each([
  ['more cells than are selected', 'ab/cd', [0, 1], 'uv/wx/yz', 'uv/wx/yz'],
  ['fewer cells, again and again', 'ab/cd', [1, 1], 'xy', 'xy/xy'],
  ['more than a hundred rows', 'a', [0, 0], `x${'/x'.repeat(149)}`, `x${'/x'.repeat(149)}`],
])(
  '%s arrive whole, and the next letter stands in the last one',
  async (_what, drawing, last, pasted, after) => {
    const editor = openMemo(html(drawing))
    select(editor, [0, 0], last as [number, number])
    editor.view.pasteHTML(html(pasted))
    editor.view.focus()
    await userEvent.keyboard('!')
    expect(drawTable(editor.state.doc)).toBe(`${after}!`)
  },
)

test('one undo takes back pasted cells, and nothing that was typed right before or behind them', async () => {
  const [editor] = openSharedMemo(1, html('a')).editors
  editor.commands.setTextSelection(5)
  editor.view.focus()
  await userEvent.keyboard('b')
  editor.view.pasteHTML(html('xy'))
  await userEvent.keyboard('!')
  for (const drawing of ['xy!', 'xy', 'ab', 'a']) {
    expect(drawTable(editor.state.doc)).toBe(drawing)
    runAction(editor, 'undo')
  }
})

test('tables never nest: text around a pasted table comes with what its cells hold', () => {
  const editor = openMemo(html('a'))
  editor.commands.setTextSelection(4)
  editor.view.pasteHTML(`<p>one</p>${html('xy/z')}<p>two</p>`)
  expect(drawTable(editor.state.doc)).toMatch(/^a?onexyztwoa?$/)
  expect(editor.view.dom.querySelectorAll('table')).toHaveLength(1)
})

test.each([
  ['<tr><td colspan="100">t</td></tr><tr><td>a</td><td>b</td></tr>', 'tt/ab'],
  ['<tr><td rowspan="1000000000">t</td><td>a</td></tr><tr><td>b</td></tr>', 'ta/tb'],
])('a span reaches no further than its table: %s', (rows, expected) => {
  const editor = openMemo()
  editor.view.pasteHTML(`<table>${rows}</table>`)
  expect(drawTable(editor.state.doc)).toBe(expected)
})

test('in a table that lacks cells for a moment, pasted text still arrives, and Tab does no harm', () => {
  const editor = openMemo('<table><tr><td>a</td><td>b</td></tr><tr><td>c</td></tr></table>')
  editor.commands.setTextSelection(editor.state.doc.content.size - 4)
  expect(editor.view.state.selection.$from.parent.textContent).toBe('c')
  editor.view.pasteText('x')
  editor.view.pasteHTML(html('yz'))
  editor.commands.keyboardShortcut('Tab')
  expect(drawTable(editor.state.doc)).toBe('ab/cxyz?')
})

test('a merged cell can be selected in a table that lacks cells for a moment', () => {
  const editor = openMemo('<table><tr><td colspan="2">a<td>b<tr><td>c<td>d</table>')
  editor.commands.setTextSelection(4)
  expect(editor.state.selection.$from.parent.textContent).toBe('a')
  expect(canRunAction(editor, 'splitCell')).toBe(false)
})

test.each<[string, (colleague: Editor) => unknown, string]>([
  ['moves their row', colleague => moveLineTo(colleague, 0, 'row', 0, 2), 'yzf/ghi/wxc'],
  ['moves their column', colleague => moveLineTo(colleague, 0, 'column', 0, 2), 'xcw/zfy/hig'],
  ['makes them a header row', colleague => toggleTableHeader(colleague, 0, 'row'), 'WXC/yzf/ghi'],
])('cells pasted offline stay in their places when a colleague %s meanwhile', (_what, change, expected) => {
  for (const firstToConnect of [0, 1]) {
    const { editors, copies, exchange, synchronise } = openSharedMemo(2, html('abc/def/ghi'))
    const [editor, colleague] = editors
    ensureBlockIds(editor)
    synchronise()
    editor.commands.setTextSelection(resolveTable(editor, 0)!.start + 3)
    editor.view.pasteHTML(html('wx/yz'))
    change(colleague)
    exchange(copies[firstToConnect])
    synchronise()
    synchronise()
    expect(editors.map(({ state }) => drawTable(state.doc))).toEqual([expected, expected])
  }
})

test('cells pasted over a merged one come back with redo', () => {
  const [editor] = openSharedMemo(1, '<table><tr><td colspan="2">a<td>b<tr><td>c<td>d<td>e</table>').editors
  ensureBlockIds(editor)
  select(editor, [0, 0], [0, 1])
  editor.view.pasteHTML(html('xy'))
  for (const drawing of ['xyb/cde', 'aab/cde', 'xyb/cde']) {
    expect(drawTable(editor.state.doc)).toBe(drawing)
    runAction(editor, drawing === 'aab/cde' ? 'redo' : 'undo')
  }
})

test.each([
  [0, 'xyc/zyf', 'xy!c/zy!f'],
  [1, 'axy/dzy', 'axy!/dzy!'],
])(
  'pasted cells arrive whole where the last one spans rows, and the next letter in it, from column %i on',
  async (column, pasted, written) => {
    const editor = openMemo(html('abc/def'))
    select(editor, [0, column])
    editor.view.pasteHTML('<table><tr><td>x<td rowspan="2">y<tr><td>z</table>')
    expect(drawTable(editor.state.doc)).toBe(pasted)
    editor.view.focus()
    await userEvent.keyboard('!')
    expect(drawTable(editor.state.doc)).toBe(written)
  },
)

test('cells that are cut and pasted right back stand where they were', async () => {
  const editor = openMemo(html('abc/def/ghi'))
  editor.view.focus()
  select(editor, [0, 0], [1, 1])
  await userEvent.cut()
  expect(drawTable(editor.state.doc)).toBe('..c/..f/ghi')
  await userEvent.paste()
  expect(drawTable(editor.state.doc)).toBe('abc/def/ghi')
})

test('after whole columns are cut, the next letter replaces nothing beside them', async () => {
  const editor = openMemo(html('abc/def'))
  editor.view.focus()
  select(editor, [0, 0], [1, 0])
  await userEvent.cut()
  await userEvent.keyboard('!')
  expect(drawTable(editor.state.doc)).toBe('!bc/ef')
})

test.each(['a', 'c'])('a table that is dropped on cell "%s" stays where it is', text => {
  const editor = openMemo(`${html('ab')}${html('cd')}`)
  const before = editor.getJSON()
  dragBlock(editor.view, 0, text === 'a')
  const cell = [...editor.view.dom.querySelectorAll('td')].find(({ textContent }) => textContent === text)!
  const { left, bottom } = cell.getBoundingClientRect()
  const place = { clientX: left + 12, clientY: bottom - 12, bubbles: true, cancelable: true }
  editor.view.dom.dispatchEvent(new DragEvent('drop', { dataTransfer: new DataTransfer(), ...place }))
  expect(editor.getJSON()).toEqual(before)
})

test('words that are dropped on the edge of a table leave it whole', () => {
  const editor = openMemo(`<p>word</p>${html('ab/cd')}`)
  const before = editor.getJSON()
  editor.commands.setTextSelection({ from: 1, to: 5 })
  editor.view.dragging = { slice: editor.state.selection.content(), move: true }
  const { left, bottom } = editor.view.dom.querySelector('table')!.getBoundingClientRect()
  const place = { clientX: left + 12, clientY: bottom + 1, bubbles: true, cancelable: true }
  editor.view.dom.dispatchEvent(new DragEvent('drop', { dataTransfer: new DataTransfer(), ...place }))
  expect(editor.getJSON()).toEqual(before)
})
