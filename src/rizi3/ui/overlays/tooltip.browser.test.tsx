import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../controls/Button.tsx'
import { TooltipContent } from './Tooltip.tsx'

test('a button tells its text and keys under the resting mouse and to the keyboard, until it is pressed', async () => {
  await render(
    <>
      <Button tooltip="Bold" shortcutKeys="alt+b" aria-label="Make bold">
        B
      </Button>
      <Button tooltip="Italic" aria-label="Make italic">
        I
      </Button>
    </>,
  )
  const button = page.getByRole('button', { name: 'Make bold' })
  const tooltip = page.getByRole('tooltip')
  await button.hover()
  await expect.element(tooltip).toHaveTextContent(/^Bold(Alt|⌥)\+B$/)
  await expect.element(button).toHaveAccessibleDescription(/Bold/)
  await button.click()
  await expect.element(tooltip).not.toBeInTheDocument()
  await userEvent.keyboard('{Tab}')
  await expect.element(tooltip).toHaveTextContent('Italic')
})

test('the box of a tooltip needs a tooltip around it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(render(<TooltipContent>Bold</TooltipContent>)).rejects.toThrow(
    'Tooltip components must be wrapped in <TooltipProvider />',
  )
})
