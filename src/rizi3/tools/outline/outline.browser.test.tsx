import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openSharedMemo } from '../../testing/testMemo.ts'
import OutlinePanel from './OutlinePanel.tsx'

afterEach(() => document.body.replaceChildren())

test.each(['{ControlOrMeta>}{Shift>}z{/Shift}{/ControlOrMeta}', '{ControlOrMeta>}y{/ControlOrMeta}'])(
  '%s redoes while the focus is on the outline',
  async keys => {
    const [editor] = openSharedMemo(1, '<h1>Plan</h1>').editors
    const [scroller, column] = [{ current: document.body }, { current: editor.view.dom }]
    await render(<OutlinePanel editor={editor} scroller={scroller} column={column} layout={null} />)
    editor.commands.insertContentAt(5, ' B')
    editor.commands.undo()
    const button = page.getByRole('button', { name: 'Outline' })
    await expect.element(button).toBeVisible()
    button.element().focus()
    await userEvent.keyboard(keys)
    expect(editor.getText()).toBe('Plan B')
  },
)

test('after a look at the outline, the next letters go on where the caret was', async () => {
  const [editor] = openSharedMemo(1, '<h1>Plan</h1>').editors
  const [scroller, column] = [{ current: document.body }, { current: editor.view.dom }]
  await render(<OutlinePanel editor={editor} scroller={scroller} column={column} layout={null} />)
  editor.view.focus()
  editor.commands.setTextSelection(5)
  const button = page.getByRole('button', { name: 'Outline' })
  await button.click()
  await expect.element(page.getByRole('button', { name: 'Plan' })).toHaveFocus()
  await userEvent.keyboard('{Escape} B')
  expect(editor.getText()).toBe('Plan B')
})
