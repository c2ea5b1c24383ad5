import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { drawTable } from '../../testing/drawTable.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { TableLineActionList } from './TableLineActionList.tsx'

test('the list of a row offers what can be done there', async () => {
  const editor = openMemo('<table><tr><td>a</td></tr><tr><td>b</td></tr></table>')
  const list = (index: number) => (
    <Menu open anchor={editor.view.dom}>
      <MenuContent>
        <TableLineActionList editor={editor} lines={{ tablePos: 0, orientation: 'row', indices: [index] }} />
      </MenuContent>
    </Menu>
  )
  const { rerender } = await render(list(0))
  const entries = () =>
    [...document.querySelectorAll('[role^=menuitem]')].map(({ textContent }) => textContent)
  await expect
    .poll(entries)
    .toEqual(['Header row', 'Move down', 'Insert row above', 'Insert row below', 'Delete row'])
  await rerender(list(1))
  expect(entries()[0]).toBe('Move up')
  await userEvent.click(page.getByRole('menuitem', { name: 'Move up' }))
  expect(drawTable(editor.state.doc)).toBe('b/a')
})
