import type { Editor } from '@tiptap/core'
import { CellSelection } from '@tiptap/pm/tables'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import { compose } from '../../../common/testing/compose.ts'
import { createMemoEditor } from '../../app/editor/createMemoEditor.ts'
import documentStyles from '../../editing/document.css?inline'
import editorStyles from '../../editing/editor.css?inline'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { selectLines } from '../../tables/selection/lineSelection.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

beforeEach(() => {
  useEditorStore.setState(createInitialEditorState())
  const textContent = documentStyles + editorStyles
  document.head.append(Object.assign(document.createElement('style'), { textContent }))
})

afterEach(() => {
  document.body.replaceChildren()
  document.head.lastElementChild!.remove()
})

interface Place {
  editor: Editor
  memo: Y.Doc
}

/** Opens a memo as two people have it. What one does reaches the other with `tell`. */
function open(content: string, user: object = { name: 'Anna', color: '#2f7d4f' }) {
  const { copies, editors } = openSharedMemo(1, content)
  editors[0].destroy()
  const [anna, mei] = [0, 1].map((): Place => {
    const memo = new Y.Doc()
    Y.applyUpdate(memo, Y.encodeStateAsUpdate(copies[0]))
    const editor = createMemoEditor(memo)
    document.body.append(editor.view.dom)
    return { editor, memo }
  })
  const presence = awarenessOf(anna.memo)
  presence.setLocalStateField('user', user)
  const tell = () => {
    Y.applyUpdate(mei.memo, Y.encodeStateAsUpdate(anna.memo), 'network')
    applyAwarenessUpdate(
      awarenessOf(mei.memo),
      encodeAwarenessUpdate(presence, [anna.memo.clientID]),
      'network',
    )
    // Carets are drawn with the next picture.
    return new Promise(requestAnimationFrame)
  }
  const seen = (selector: string) =>
    [...mei.editor.view.dom.querySelectorAll<HTMLElement>(`.collaboration-carets__${selector}`)].map(
      element => element.textContent,
    )
  return { anna: anna.editor, mei: mei.editor, presence, tell, seen }
}

test('others see a caret with its name, then what is selected, and nothing once the person has left', async () => {
  const { anna, mei, tell, seen } = open('<p>one two</p><hr><p>three</p>')
  anna.view.focus()
  anna.commands.setTextSelection(4)
  await tell()
  expect([seen('label'), seen('selection')]).toEqual([['Anna'], []])
  mei.view.dispatch(mei.state.tr.insertText('!!', 1))
  expect(mei.view.dom.firstElementChild!.textContent).toBe('!!oneAnna two')

  anna.commands.setTextSelection({ from: 5, to: 14 })
  await tell()
  expect([seen('label'), seen('selection').join('|')]).toEqual([['Anna'], 'two|thr'])
  expect(mei.view.dom.querySelector('hr')!.className).toContain('node-selection')

  useEditorStore.setState({ compatBlocked: true })
  await tell()
  anna.commands.setTextSelection(1)
  await tell()
  expect(seen('caret')).toEqual([])
  useEditorStore.setState({ compatBlocked: false })
  anna.view.dom.blur()
  await tell()
  expect(seen('caret')).toEqual([])
})

test('one’s own caret that has just been moved stays there when those of others are drawn', async () => {
  const { anna, mei, presence, tell } = open('<p>one two</p>')
  anna.view.focus()
  const { cursor } = presence.getLocalState()!
  mei.commands.focus('end')
  await expect.poll(() => mei.isFocused).toBe(true)
  presence.setLocalStateField('cursor', cursor)
  // The browser tells of it later.
  requestAnimationFrame(() => getSelection()!.collapse(mei.view.dom.querySelector('p')!.firstChild, 3))
  await tell()
  await userEvent.keyboard('!')
  expect(mei.getText()).toBe('one! two')
})

test.each([
  ['somebody’s caret in empty code', '<p></p><pre></pre><p></p>', 3, 3, 'ab'],
  ['somebody’s caret, over words', '<p>one two</p>', 3, { from: 3, to: 5 }, 'onabtwo'],
  ['what somebody has selected', '<p>one two</p>', { from: 5, to: 8 }, 5, 'one abtwo'],
])('a word composed at %s stands there once', async (_where, memo, theirs, ours, text) => {
  const { anna, mei, tell } = open(memo)
  anna.view.focus()
  anna.commands.setTextSelection(theirs)
  await tell()
  mei.view.focus()
  mei.commands.setTextSelection(ours)
  await compose('ab')
  expect(mei.getText().trim()).toBe(text)
})

test('whether somebody selects text or only has a caret in it, their name stands there once', async () => {
  const { anna, tell, seen } = open('<p>one two</p>')
  anna.view.focus()
  for (const range of [4, { from: 1, to: 4 }, 4]) {
    anna.commands.setTextSelection(range)
    await tell()
    expect(seen('label')).toEqual(['Anna'])
  }
})

test('what somebody selects is tinted, also in a header, and moves nothing', async () => {
  const { anna, mei, tell } = open('<table><tr><th>a</th></tr></table><hr><pre>b</pre><p>c</p>')
  const tops = () =>
    [...mei.view.dom.querySelectorAll('th, hr, pre, p')].map(block => block.getBoundingClientRect().top)
  const before = tops()
  anna.view.focus()
  let position = 0
  for (const block of anna.state.doc.children) {
    anna.commands.setNodeSelection(position)
    position += block.nodeSize
    await tell()
    expect(tops()).toEqual(before)
  }
  anna.commands.setNodeSelection(0)
  await tell()
  expect(getComputedStyle(mei.view.dom.querySelector('th')!).backgroundImage).toContain('gradient')
})

test('whoever selects a whole long memo lets the others read on: only the name is shown', async () => {
  const { anna, tell, seen } = open(`<p>${'word '.repeat(5000)}</p>`)
  anna.view.focus()
  anna.commands.selectAll()
  await tell()
  expect([seen('label'), seen('selection')]).toEqual([['Anna'], []])
})

test.each(['url(x)', { toString: 1 }])(
  'who has no name and no good colour still has a caret',
  async color => {
    const { anna, mei, tell, seen } = open('<p>one</p>', { color })
    anna.view.focus()
    await tell()
    expect([seen('caret'), seen('label')]).toEqual([[''], []])
    const caret = mei.view.dom.querySelector<HTMLElement>('.collaboration-carets__caret')!
    expect(caret.style.borderColor).toBe('rgb(255, 165, 0)')
  },
)

const TABLE = `<table data-id="t">
  <tr><td rowspan="2">a</td><td>b</td></tr><tr><td>c</td></tr><tr><td>d</td><td>e</td></tr>
</table>`

function selectCells(editor: Editor, first: string, last: string) {
  const cells = new Map<string, number>()
  editor.state.doc.descendants((node, position) => {
    if (node.type.spec.tableRole === 'cell') cells.set(node.textContent, position)
  })
  const { doc, tr } = editor.state
  const selection = CellSelection.create(doc, cells.get(first)!, cells.get(last)!)
  editor.view.dispatch(tr.setSelection(selection as never))
}

test('selected cells are shown as cells, in whatever place their table is', async () => {
  const { anna, mei, tell, seen } = open(TABLE)
  mei.commands.insertContentAt(0, '<p>new</p>')
  anna.view.focus()
  selectCells(anna, 'b', 'e')
  await tell()
  expect(seen('table-cell-selection').map(text => text!.replace('Anna', ''))).toEqual(['b', 'c', 'e'])
  expect(seen('selection')).toEqual([])
  await expect.poll(() => seen('table-label-overlay')).toEqual(['Anna'])

  const box = mei.view.dom.querySelector<HTMLElement>('.tableWrapper')!
  const overlay = mei.view.dom.querySelector<HTMLElement>('.collaboration-carets__table-label-overlay')!
  const cell = mei.view.dom.querySelector('.collaboration-carets__table-cell-selection')!
  const space = cell.getBoundingClientRect().top - overlay.getBoundingClientRect().bottom
  expect(Math.round(space)).toBe(2)
  box.style.cssText = 'width: 40px; overflow: auto'
  box.scrollLeft = 0
  await expect.poll(() => overlay.hidden).toBe(true)
  anna.commands.setTextSelection(5)
  await tell()
  await expect.poll(() => seen('table-label-overlay')).toEqual([])
})

test('a merged cell that reaches into selected cells is shown with them', async () => {
  const { anna, tell, seen } = open(TABLE)
  anna.view.focus()
  selectCells(anna, 'c', 'd')
  await tell()
  expect(seen('table-cell-selection').map(text => text!.replace('Anna', ''))).toEqual(['a', 'c', 'd', 'e'])
})

test.each<['row' | 'column', number[], string[]]>([
  ['row', [0], ['b']],
  ['row', [1, 0], ['a', 'b', 'c']],
  ['column', [0], ['a', 'd']],
])(
  'others see a selected %s %o, and of merged cells those that belong to it whole',
  async (orientation, indices, cells) => {
    const { anna, mei, tell, seen } = open(TABLE.replace(/<t[rd]/g, (tag, at) => `${tag} data-id="${at}"`))
    const shown = () => seen('table-line-selection').map(text => text!.replace('Anna', ''))
    mei.commands.insertContentAt(0, '<p>new</p>')
    selectLines(anna, { tablePos: 0, orientation, indices })
    expect(anna.isFocused).toBe(false)
    await tell()
    expect(shown()).toEqual(cells)
    selectLines(anna, null)
    await tell()
    expect(shown()).toEqual([])
  },
)

test('in a row that lacks a cell, those that it has are shown as selected', async () => {
  const { presence, tell, seen } = open(
    '<table data-id="t"><tr><td>a</td><td>b</td></tr><tr><td>c</td></tr></table>',
  )
  const table = { tableId: 't', tablePos: 0, tableShape: [2, 2] }
  presence.setLocalStateField('tableLineSelection', { ...table, orientation: 'row', indices: [1] })
  await tell()
  expect(seen('table-line-selection')).toEqual(['Annac'])
  await expect.poll(() => seen('table-label-overlay')).toEqual(['Anna'])
})

test('a selection that makes no sense draws nothing', async () => {
  const { presence, tell, seen } = open(TABLE)
  presence.setLocalStateField('tableCellSelection', {
    tableId: 't',
    tablePos: 0,
    tableShape: [9, 9],
    rect: [7, 7, 9, 9],
  })
  await tell()
  presence.setLocalStateField('tableCellSelection', { tableId: 't', rect: 'all' })
  presence.setLocalStateField('cursor', { anchor: {}, head: 3 })
  presence.setLocalStateField('user', null)
  await tell()
  expect([...seen('table-cell-selection'), ...seen('caret')]).toEqual([])
})
