import { useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../controls/Button.tsx'
import { TextField } from '../controls/TextField.tsx'
import { Menu } from '../menu/Menu.tsx'
import { MenuContent } from '../menu/MenuContent.tsx'
import { MenuEntry } from '../menu/MenuEntry.tsx'
import { Dialog } from './Dialog.tsx'
import { Popover } from './Popover.tsx'
import { showToast } from './showToast.ts'

test('a dialog keeps what was written in it until a press both begins and ends beside it', async () => {
  const onClose = vi.fn()
  await render(
    <Dialog open onClose={onClose} title="New view">
      <TextField label="Name" defaultValue="This week" />
      <Menu trigger={<Button>Owner</Button>}>
        <MenuContent>
          <MenuEntry>Anna</MenuEntry>
        </MenuContent>
      </Menu>
    </Dialog>,
  )
  const backdrop = document.querySelector('.richkit-backdrop')!
  // As a browser reports it. Presses of a real mouse have got lost here on busy machines.
  const press = (from: Element) => {
    from.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    backdrop.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  }

  press(page.getByLabelText('Name').element())
  expect(onClose, 'selecting text beyond the edge').not.toHaveBeenCalled()

  await page.getByRole('button', { name: 'Owner' }).click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  press(backdrop)
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  expect(onClose, 'closing its menu').not.toHaveBeenCalled()

  press(backdrop)
  expect(onClose).toHaveBeenCalledOnce()
})

function Editor() {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <textarea aria-label="Text" />
      <Menu trigger={<Button onMouseDown={event => event.preventDefault()}>More</Button>}>
        <MenuContent>
          <MenuEntry onClick={() => setIsOpen(true)}>Rename</MenuEntry>
        </MenuContent>
      </Menu>
      <Popover open={isOpen} onOpenChange={setIsOpen} anchor={document.body} label="Name">
        <TextField label="New name" />
      </Popover>
    </>
  )
}

test('a panel that a menu opened gives the focus back to where it was before both', async () => {
  await render(<Editor />)
  await page.getByLabelText('Text').click()
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await expect.element(page.getByLabelText('New name')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByLabelText('Text')).toHaveFocus()
})

test('a toast that comes while the page is hidden does not stay for good', () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // A hidden page runs its timers, and draws no frame until it is shown again.
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  onTestFinished(() => {
    vi.useRealTimers()
    frames.mockRestore()
  })
  showToast('Copied')
  vi.runAllTimers()
  for (const [draw] of frames.mock.calls) draw(0)
  expect(page.getByText('Copied').query()).not.toBeNull()
  vi.runAllTimers()
  expect(page.getByText('Copied').query()).toBeNull()
})

test('a form follows its place in the text when a line is added above', async () => {
  let top = 100
  const anchor = { getBoundingClientRect: () => new DOMRect(20, top, 0, 20) }
  await render(
    <Popover open anchor={anchor} label="Link">
      <TextField label="Address" />
    </Popover>,
  )
  const place = () => page.getByRole('dialog').element().getBoundingClientRect().top
  await expect.poll(place).toBeCloseTo(124, 0)
  top += 30
  await expect.poll(place).toBeCloseTo(154, 0)
})

test('a panel above its place stays there while its content gets shorter', async () => {
  const anchor = { getBoundingClientRect: () => new DOMRect(0, innerHeight - 150, 100, 30) }
  const popover = (height: number) => (
    <Popover open anchor={anchor} label="Found">
      <div style={{ height }} />
    </Popover>
  )
  const { rerender } = await render(popover(200))
  const bottom = () => page.getByLabelText('Found').element().getBoundingClientRect().bottom
  await expect.poll(bottom).toBe(innerHeight - 154)
  await rerender(popover(20))
  await expect.poll(bottom).toBe(innerHeight - 154)
})
