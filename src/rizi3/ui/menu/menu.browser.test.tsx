import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../controls/Button.tsx'
import { TextField } from '../controls/TextField.tsx'
import { Menu } from './Menu.tsx'
import { MenuContent } from './MenuContent.tsx'
import { MenuEntry } from './MenuEntry.tsx'

const run = vi.fn()

beforeEach(async () => {
  run.mockReset()
  await render(
    <>
      <textarea aria-label="Memo" />
      <Menu trigger={<Button onMouseDown={event => event.preventDefault()}>More</Button>}>
        <MenuContent>
          <MenuEntry onClick={() => run('copy')}>Copy</MenuEntry>
          <MenuEntry disabled>Rename</MenuEntry>
          <Menu trigger={<MenuEntry>Insert</MenuEntry>}>
            <MenuContent>
              <MenuEntry onClick={() => run('table')}>Table</MenuEntry>
              <MenuEntry onClick={() => run('image')}>Image</MenuEntry>
            </MenuContent>
          </Menu>
          <MenuEntry preventClose onClick={() => run('pin')}>
            Pin
          </MenuEntry>
          <TextField label="Search" />
        </MenuContent>
      </Menu>
    </>,
  )
})

const trigger = page.getByRole('button', { name: 'More' })
const entry = (name: string) => page.getByRole('menuitem', { name })

test('the keyboard opens the menu, passes over what is disabled, enters the submenu and runs an entry', async () => {
  trigger.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(entry('Copy')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(entry('Insert')).toHaveFocus()
  await userEvent.keyboard('{ArrowRight}')
  await expect.element(entry('Table')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(run.mock.calls).toEqual([['image']])
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
})

test('Escape and the left arrow leave the submenu first; letters find an entry', async () => {
  trigger.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(entry('Copy')).toHaveFocus()
  await userEvent.keyboard('ins')
  await expect.element(entry('Insert')).toHaveFocus()
  for (const leave of ['{ArrowLeft}', '{Escape}']) {
    await userEvent.keyboard('{ArrowRight}')
    await expect.element(entry('Table')).toHaveFocus()
    await userEvent.keyboard(leave)
    await expect.element(entry('Table')).not.toBeInTheDocument()
    await expect.element(entry('Insert')).toHaveFocus()
  }
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
})

test('the focus goes back to the text that was being written', async () => {
  const memo = page.getByLabelText('Memo')
  await memo.click()
  await trigger.click()
  await entry('Pin').click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  await entry('Copy').click()
  await expect.element(memo).toHaveFocus()
  expect(run.mock.calls).toEqual([['pin'], ['copy']])
})

test('a field inside the menu takes letters as text', async () => {
  await trigger.click()
  const field = page.getByLabelText('Search')
  await field.click()
  await userEvent.keyboard('pi n')
  await expect.element(field).toHaveValue('pi n')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
})
