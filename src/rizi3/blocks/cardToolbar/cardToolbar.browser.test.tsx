import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openMemo } from '../../testing/testMemo.ts'
import { BlockHoverToolbar } from './BlockHoverToolbar.tsx'

test('the toolbar of a card stands in one line, waits for a slow press, and offers what the card can do now', async () => {
  const memo = openMemo()
  memo.commands.setContent([{ type: 'image', attrs: { id: 'image', src: '/a.png' } }])
  await render(
    <div
      className="simple-editor-wrapper"
      style={{ paddingTop: 100 }}
      ref={wrapper => wrapper?.append(memo.view.dom.parentElement!)}
    >
      <BlockHoverToolbar editor={memo} />
    </div>,
  )
  const card = memo.view.dom.querySelector('[data-block-toolbar]')!
  await userEvent.hover(card)
  const toolbar = page.getByRole('toolbar')
  await expect.element(toolbar, { timeout: 20_000 }).toBeVisible()
  expect(toolbar.element().clientHeight).toBe(40)
  await userEvent.click(page.getByRole('button', { name: 'Align right' }), { delay: 400, timeout: 20_000 })
  expect(memo.getJSON().content!.find(({ type }) => type === 'image')!.attrs!.align).toBe('right')
  await expect.element(page.getByRole('button', { name: 'Caption' })).toBeVisible()
  card.setAttribute('data-block-toolbar-actions', '')
  await expect.element(page.getByRole('button', { name: 'Caption' })).not.toBeInTheDocument()
})
