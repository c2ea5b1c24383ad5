import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openMemo } from '../../testing/testMemo.ts'
import { ColorTextPopover } from './ColorTextPopover.tsx'

afterEach(() => localStorage.clear())

const recent = () =>
  [...document.querySelectorAll('[aria-label="Recently used"] button')].map(({ ariaLabel }) => ariaLabel)

const open = () => userEvent.click(page.getByRole('button', { name: 'Text color' }))
const choose = async (group: string, name: string) => {
  await open()
  await userEvent.click(page.getByRole('group', { name: group }).getByRole('button', { name }))
}

test('the latest three colours come first, also the next time', async () => {
  const editor = openMemo('<p>one</p>')
  const { rerender } = await render(<ColorTextPopover key="first" editor={editor} />)
  for (const name of ['Gray', 'Red', 'Blue', 'Green', 'Red']) await choose('Text color', name)
  expect(editor.getHTML()).toContain('color: rgb(216, 57, 49)')

  await rerender(<ColorTextPopover key="second" editor={editor} />)
  await choose('Recently used', 'Blue')
  expect(editor.getHTML()).toContain('color: rgb(36, 91, 219)')
  await open()
  await expect.poll(recent).toEqual(['Blue', 'Red', 'Green'])
})

test('copied text shows the colour that it has, in the words of the browser', async () => {
  const pressed = () =>
    [...document.querySelectorAll('[aria-pressed=true]')].map(({ ariaLabel }) => ariaLabel)
  const editor = openMemo('<p><span style="color: rgb(216, 57, 49)">one</span></p>')
  await render(<ColorTextPopover editor={editor} />)
  await open()
  await expect.poll(pressed).toEqual(['Red', 'None'])
})
