import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { dispatchCardToolbarAction } from '../../blocks/cards/cardElement.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { keepCaretInSight } from './keepCaretInSight.ts'

afterEach(() => document.body.replaceChildren())

test('the caret stays in sight when the keyboard makes the page lower, in captions too', async () => {
  const lines = '<p>x</p>'.repeat(40)
  const memo = openMemo(
    `${lines}<div data-type="video" data-url="https://files.orvik.com/a.mp4"></div>${lines}`,
  )
  const end = keepCaretInSight({ editor: memo } as never)
  const isInSight = ({ top, bottom }: { top: number; bottom: number }) => top >= 0 && bottom <= innerHeight
  const film = memo.view.dom.querySelector('.node-video')!

  await page.viewport(400, 800)
  memo.commands.setTextSelection(60)
  memo.view.focus()
  const caret = () => memo.view.coordsAtPos(60)
  scrollBy(0, caret().bottom - innerHeight + 5)
  expect(isInSight(caret())).toBe(true)
  await page.viewport(400, 300)
  await expect.poll(() => isInSight(caret())).toBe(true)

  await page.viewport(400, 800)
  dispatchCardToolbarAction(film, 'caption')
  const field = film.querySelector('textarea')!
  field.scrollIntoView({ block: 'end' })
  await page.viewport(400, 300)
  await expect.poll(() => isInSight(field.getBoundingClientRect())).toBe(true)
  end()
})
