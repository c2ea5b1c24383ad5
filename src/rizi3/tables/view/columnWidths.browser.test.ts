import { expect, test } from 'vitest'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { DisplayExtensionKit } from '../../kits/displayKit.ts'
import { openMemo } from '../../testing/testMemo.ts'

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
