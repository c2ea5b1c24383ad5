/*
 * Runs controls, a dialog and popovers in a real browser with an open shadow root as the editor's
 * root. The container gets that root first and the components are imported dynamically after it,
 * because their style sheets are placed as the modules load. The tests share this one root, and
 * each appends an element of its own to it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openTestContainer } from '../testing/testContainer.ts'

// The container shields its page before any of the page's modules loads.
const host = document.createElement('div')
const shadowRoot = host.attachShadow({ mode: 'open' })
document.body.append(host, document.createElement('footer'))
// styleRoot() reads this whenever a sheet is added. Set any later, sheets would go to the
// document's head, whose rules don't reach into the shadow tree.
openTestContainer().container.shadowRoot = shadowRoot
const { Button } = await import('./controls/Button.tsx')
const { Dialog } = await import('./overlays/Dialog.tsx')
const { Popover } = await import('./overlays/Popover.tsx')
const { dismissOnScroll } = await import('./placement/dismissOnScroll.ts')

/**
 * For focus inside a shadow root, document.activeElement gives only the host, so the root itself
 * is asked.
 */
const focused = () => shadowRoot.activeElement?.textContent

test('in a shadow root, controls have their styles, and close, open and return the focus as elsewhere', async () => {
  const container = shadowRoot.appendChild(document.createElement('div'))
  await render(
    <>
      <p>Text of the memo</p>
      <Popover trigger={<Button>Colour</Button>} label="Colour">
        <Popover trigger={<Button>More colours</Button>} label="More colours">
          <Button>Red</Button>
        </Popover>
      </Popover>
    </>,
    { container },
  )
  // Without `exact`, the name would match "More colours" as well.
  const trigger = page.getByRole('button', { name: 'Colour', exact: true })
  await trigger.click()
  const panel = page.getByRole('dialog', { name: 'Colour', exact: true })
  await expect.element(panel).toBeVisible()
  expect(shadowRoot.contains(panel.element())).toBe(true)
  expect(getComputedStyle(panel.element()).position).toBe('fixed')
  // A panel can be visible in the root without its sheets reaching it, so computed values are
  // compared.
  expect(getComputedStyle(panel.element()).backgroundColor).toBe('rgb(255, 255, 255)')

  await page.getByRole('button', { name: 'More colours' }).click()
  await page.getByRole('button', { name: 'Red' }).click()
  // Red lies in the nested popover, so clicking it must not count as a click outside the outer
  // panel.
  await expect.element(panel).toBeVisible()

  await page.getByText('Text of the memo').click()
  await expect.element(panel).not.toBeInTheDocument()

  await trigger.click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe('Colour')
})

test('a dialog tells what it asks, keeps the focus inside and gives it back', async () => {
  const container = shadowRoot.appendChild(document.createElement('div'))
  const buttons = (
    <>
      <Button>Cancel</Button>
      <Button>Delete</Button>
    </>
  )
  const screen = await render(<Button>Ask</Button>, { container })
  const ask = page.getByRole('button', { name: 'Ask' })
  // Gives the dialog a place to return the focus to, checked at the end.
  ask.element().focus()
  const show = (open: boolean) =>
    screen.rerender(
      <>
        <Button>Ask</Button>
        <Dialog open={open} onClose={() => void show(false)} title="Delete this table?" actions={buttons}>
          Its rows go with it.
        </Dialog>
      </>,
    )
  await show(true)
  const dialog = page.getByRole('dialog', { name: 'Delete this table?' })
  await expect.element(dialog).toHaveAccessibleDescription('Its rows go with it.')
  await expect.poll(focused).toBe('Cancel')
  // From Cancel, the first Tab reaches Delete and the second wraps round to Cancel.
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.poll(focused).toBe('Cancel')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.poll(focused).toBe('Delete')
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe('Ask')
})

test('a panel without an anchor element closes when the memo scrolls, in a shadow root, too', () => {
  const scroller = shadowRoot.appendChild(document.createElement('div'))
  let isOpen = true
  const end = dismissOnScroll({ onDismiss: () => (isOpen = false) })
  // This event neither bubbles nor is composed, so it never leaves the shadow root: a listener on
  // the document misses it, even when capturing.
  scroller.dispatchEvent(new Event('scroll'))
  expect(isOpen).toBe(false)
  end()
})
