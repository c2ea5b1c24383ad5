import type { Editor } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeOwnClipboard } from '../../../common/testing/ownClipboard.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { insertRowAt } from '../operations/insertLine.ts'
import { selectedLines, selectLines } from './lineSelection.ts'
import { tableNodeHighlightKey } from './tableNodeHighlight.ts'

takeOwnClipboard()

afterEach(() => document.body.replaceChildren())

const TABLE = '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>'

function select(editor: Editor, row: number) {
  const tablePos = editor.state.doc.firstChild!.nodeSize
  selectLines(editor, { tablePos, orientation: 'row', indices: [row] })
}

test('keys act on selected lines and write nothing where the caret was', async () => {
  updateHostProps({ scene: 'web' })
  const editor = openMemo(`<p>above</p>${TABLE}`)
  const draw = () => `${editor.state.doc.firstChild!.textContent} ${drawTable(editor.state.doc)}`
  editor.view.focus()
  ensureBlockIds(editor)
  select(editor, 1)
  await userEvent.keyboard('typed')
  expect(draw()).toBe('above ab/cd')
  editor.view.focus()
  await userEvent.keyboard('typed')
  expect(draw()).toBe('above ab/cd')
  // The second one changes nothing, and takes no undo.
  await userEvent.keyboard('{Delete}{Delete}')
  expect(draw()).toBe('above ab/..')
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  expect(draw()).toBe('above ab/cd')
  await userEvent.keyboard('{ControlOrMeta>}x{/ControlOrMeta}')
  await expect.poll(draw).toBe('above ab')
  select(editor, 0)
  await userEvent.keyboard('{ControlOrMeta>}v{/ControlOrMeta}')
  await expect.poll(draw).toBe('above cd')
  await userEvent.keyboard('{ControlOrMeta>}zz{/ControlOrMeta}')
  expect(draw()).toBe('above ab/cd')

  select(editor, 0)
  await userEvent.keyboard('{Escape}x')
  expect(selectedLines(editor.state)).toBeNull()
  expect(draw()).toBe('above xab/cd')
})

test('rows that a merged cell ties to the selected one are cut once they have been shown', async () => {
  updateHostProps({ scene: 'web' })
  const editor = openMemo('<p>above</p><table><tr><td>a<td>b<tr><td rowspan="2">n<td>c<tr><td>d</table>')
  editor.view.focus()
  ensureBlockIds(editor)
  select(editor, 2)
  await userEvent.keyboard('{ControlOrMeta>}x{/ControlOrMeta}')
  expect(selectedLines(editor.state)?.indices).toEqual([1, 2])
  expect(drawTable(editor.state.doc)).toBe('ab/nc/nd')
  await userEvent.keyboard('{ControlOrMeta>}x{/ControlOrMeta}')
  await expect.poll(() => drawTable(editor.state.doc)).toBe('ab')
})

test('undo that is pressed before the clipboard has a cut row takes back the cut alone', async () => {
  updateHostProps({ scene: 'web' })
  const [editor] = openSharedMemo(1, `<p>above</p>${TABLE}`).editors
  const draw = () => `${editor.state.doc.firstChild!.textContent} ${drawTable(editor.state.doc)}`
  editor.view.focus()
  ensureBlockIds(editor)
  editor.commands.insertContentAt(1, 'far ')
  select(editor, 1)
  let answer = () => {}
  const answered = new Promise<void>(resolve => {
    answer = resolve
  })
  const write = vi.spyOn(navigator.clipboard, 'write').mockReturnValue(answered)
  await userEvent.keyboard('{ControlOrMeta>}xz{/ControlOrMeta}')
  expect(write).toHaveBeenCalled()
  expect(draw()).toBe('far above ab/cd')
  answer()
  // What waits for the answer goes on before any timer.
  await new Promise(resolve => setTimeout(resolve))
  expect(draw()).toBe('far above ab/cd')
  write.mockRestore()
})

test('undo of a selected row gives the focus back, and redo takes it again', async () => {
  updateHostProps({ scene: 'web' })
  const [editor] = openSharedMemo(1, `<p>above</p>${TABLE}`).editors
  const draw = () => `${editor.state.doc.firstChild!.textContent} ${drawTable(editor.state.doc)}`
  editor.view.focus()
  ensureBlockIds(editor)
  const tablePos = editor.state.doc.firstChild!.nodeSize
  asOneUndoStep(editor, () => insertRowAt(editor, tablePos, 2))
  select(editor, 2)
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  expect(draw()).toBe('above ab/cd')
  await userEvent.keyboard('{ControlOrMeta>}y{/ControlOrMeta}')
  expect(draw()).toBe('above ab/cd/..')
  await userEvent.keyboard('x')
  expect(draw()).toBe('above ab/cd/..')
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}x')
  expect(draw()).toMatch('x')
})

test('a highlighted table stays so while text is written above', () => {
  const editor = openMemo(`<p>above</p>${TABLE}`)
  const pos = editor.state.doc.firstChild!.nodeSize
  editor.view.dispatch(editor.state.tr.setMeta(tableNodeHighlightKey, { pos }))
  editor.commands.insertContentAt(1, 'far ')
  expect(editor.view.dom.querySelector('.table-node-highlight td')?.textContent).toBe('a')
})
