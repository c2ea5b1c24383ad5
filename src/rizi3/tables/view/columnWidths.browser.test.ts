import { expect, test } from 'vitest'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { DisplayExtensionKit } from '../../kits/displayKit.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { startColumnResize } from './columnWidths.ts'

test('columns without a width are as wide where a table is only read as in the memo', () => {
  const content = '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td colwidth="100">d</td></tr></table>'
  const written = openMemo()
  written.commands.setContent(content)
  const element = document.body.appendChild(document.createElement('div'))
  const read = createPageEditor({ element, editable: false, content, extensions: DisplayExtensionKit() })
  const [inMemo, displayed] = [written, read].map(({ view }) => {
    const table = view.dom.querySelector('table')!
    return [table, ...table.rows[0].cells].map(({ offsetWidth }) => offsetWidth)
  })
  expect(displayed).toEqual(inMemo)
  written.destroy()
  read.destroy()
})

test('a border that is dragged below a title changes its own column', () => {
  const cells = ['a', 'b', 'c'].map(text => `<td colwidth="100">${text}</td>`).join('')
  const editor = openMemo(`<table><tr><td colspan="3">title</td></tr><tr>${cells}</tr></table>`)
  ensureBlockIds(editor)
  const resize = startColumnResize(editor, 0, 1, 0)!
  resize.move(50)
  resize.end()
  const widths = editor.state.doc.firstChild!.child(1).children.map(({ attrs }) => attrs.colwidth)
  expect(widths).toEqual([[100], [150], [100]])
  editor.destroy()
})
