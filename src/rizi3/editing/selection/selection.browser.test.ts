import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { NodeSelection } from '@tiptap/pm/state'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { clearEditorSelection } from '../focus/clearEditorSelection.ts'
import { focusEditor } from '../focus/editorFocus.ts'
import { findNodePosition } from './findNodePosition.ts'
import { isSelectionOfTypes } from './isSelectionOfTypes.ts'
import { moveCaretAfterSelection } from './moveCaretAfterSelection.ts'
import { selectEnclosingBlockText } from './selectEnclosingBlockText.ts'

const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"/>')}`

afterEach(() => document.body.replaceChildren())

test('a selection is told by the lines in it, a card by itself, and cells are no text', () => {
  const memo = openMemo(
    '<ul><li><p>a</p></li><li><p>b</p></li></ul><h1>c</h1><hr><table><tr><td>d</td></tr></table>',
  )
  const { doc } = memo.state
  const select = (from: number, to: number) => memo.commands.setTextSelection({ from, to })
  select(1, 8)
  expect(isSelectionOfTypes(memo, ['paragraph'])).toBe(true)
  select(1, 14)
  expect(isSelectionOfTypes(memo, ['paragraph'])).toBe(false)
  expect(isSelectionOfTypes(memo, ['paragraph', 'heading'])).toBe(true)
  let line = 0
  let table = 0
  doc.forEach((node, position) => {
    if (node.type.name === 'horizontalRule') line = position
    if (node.type.name === 'table') table = position
  })
  memo.commands.setNodeSelection(line)
  expect(isSelectionOfTypes(memo, ['horizontalRule'])).toBe(true)
  memo.commands.setCellSelection({ anchorCell: table + 2 })
  expect(isSelectionOfTypes(memo, ['paragraph'])).toBe(false)
})

test('a pressed block is selected before the editor takes the focus, so that WebKit scrolls nowhere else', () => {
  const memo = openMemo('<p>a</p><hr><p>b</p>')
  const line = memo.view.dom.querySelector('hr')!
  const { left, top, width, height } = line.getBoundingClientRect()
  let selected = ''
  memo.view.dom.addEventListener('focus', () => {
    const { selection } = memo.state
    selected = selection instanceof NodeSelection ? selection.node.type.name : 'text'
  })
  const place = { clientX: left + width / 2, clientY: top + height / 2 }
  line.dispatchEvent(new MouseEvent('mousedown', { ...place, bubbles: true, cancelable: true }))
  expect(selected).toBe('horizontalRule')
})

test('the selection is back as soon as something gives the focus back', () => {
  const memo = openMemo('<p>one two</p>')
  memo.commands.setTextSelection({ from: 5, to: 8 })
  memo.view.focus()
  memo.view.dom.blur()
  memo.view.dom.focus()
  expect(String(window.getSelection())).toBe('two')
})

test('the next letters replace the words that the browser’s own search has found', async () => {
  const memo = openMemo('<p>one two</p>')
  memo.view.focus()
  memo.view.dom.blur()
  const text = memo.view.dom.querySelector('p')!.firstChild!
  window.getSelection()!.setBaseAndExtent(text, 4, text, 7)
  memo.view.dom.focus()
  await userEvent.keyboard('x')
  expect(memo.getText()).toBe('one x')
})

test('a block that is clicked first of all stays selected in a shadow root', async () => {
  const element = document.createElement('div')
  document.body.appendChild(document.createElement('div')).attachShadow({ mode: 'open' }).append(element)
  const content = `<p>a</p><img src="${PICTURE}"><p>b</p>`
  const memo = createPageEditor({ element, extensions: EditorExtensionKit(), content })
  const picture = element.querySelector('img')!
  await expect.poll(() => picture.naturalWidth).toBe(90)
  const isToldOfSelection = new Promise(told =>
    document.addEventListener('selectionchange', told, { once: true }),
  )
  await userEvent.click(picture)
  await isToldOfSelection
  expect(memo.state.selection).toBeInstanceOf(NodeSelection)
})

test.each([
  ['its own line', '<p>one |two</p><p>three</p>', 'one two'],
  ['the whole item around an empty line', '<ul><li><p>one</p><p>|</p></li><li><p>two</p></li></ul>', 'one'],
  ['nothing from an empty cell', '<table><tr><td>one</td><td>|</td></tr></table>', ''],
  ['nothing from an empty line of the memo', '<p>one</p><p>|</p><p>two</p>', ''],
])('the text around the caret is %s', (_what, content, selected) => {
  const memo = openMemo(content)
  let caret = 0
  memo.state.doc.descendants((node, position) => {
    const at = node.text?.indexOf('|') ?? -1
    if (at >= 0) caret = position + at
  })
  memo.view.dispatch(memo.state.tr.delete(caret, caret + 1))
  memo.commands.setTextSelection(caret)
  selectEnclosingBlockText(memo)
  const { from, to } = memo.state.selection
  expect(memo.state.doc.textBetween(from, to)).toBe(selected)
})

test('writing goes on below a card, on a new line when it is the last one', () => {
  const memo = openMemo('<hr><p>one</p><hr>')
  const last = memo.state.doc.content.size - 1
  for (const [card, line] of [
    [0, 'one'],
    [last, ''],
  ] as const) {
    memo.view.dispatch(memo.state.tr.setSelection(NodeSelection.create(memo.state.doc, card)))
    expect(moveCaretAfterSelection(memo)).toBe(true)
    expect(memo.state.selection.$from.parent.textContent).toBe(line)
    expect(memo.state.selection.$from.parentOffset).toBe(0)
  }
  expect(memo.state.doc.childCount).toBe(4)
})

test.each<[string, (memo: Editor) => unknown, string[]]>([
  ['a word', memo => memo.commands.setTextSelection({ from: 2, to: 3 }), ['abx', '']],
  ['a card', memo => memo.commands.setNodeSelection(4), ['ab', '', 'x']],
  ['everything', memo => memo.commands.selectAll(), ['ab', '', 'x']],
])('once %s is deselected, writing goes on behind it', async (_what, select, written) => {
  const memo = openMemo('<p>ab</p><hr>')
  memo.view.focus()
  select(memo)
  clearEditorSelection(memo)
  await userEvent.keyboard('x')
  expect(memo.state.doc.children.map(block => block.textContent)).toEqual(written)
})

test('the focus that the app puts at the end of a memo selects no card there', () => {
  const memo = openMemo('<p>a</p><hr>')
  focusEditor(memo)
  expect(memo.state.selection).toBeInstanceOf(GapCursor)
})

test('a node is found as itself, not by how it reads, or else by its position', () => {
  const editor = openMemo('<p>one</p><p>two</p>')
  const [first, second] = editor.state.doc.children
  const twin = second.copy(first.content)
  expect(findNodePosition({ editor, node: second, nodePos: 0 })).toEqual({ pos: 5, node: second })
  expect(findNodePosition({ editor, node: twin, nodePos: 0 })).toEqual({ pos: 0, node: first })
  for (const nodePos of [undefined, -1, 10, 99])
    expect(findNodePosition({ editor, node: twin, nodePos })).toBeNull()
})
