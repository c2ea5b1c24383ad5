import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Nearby } from './Nearby.tsx'

test('a table is there once it is near, in the room that it had before, and stays if it has to', async () => {
  const { container } = await render(
    <div style={{ height: 400, overflow: 'auto' }}>
      <div style={{ height: 4000 }} />
      {[true, false].map(stays => (
        <Nearby key={`${stays}`} height={200} stays={stays}>
          <input
            defaultValue={`${stays}`}
            style={{ display: 'block', boxSizing: 'border-box', height: 200 }}
          />
        </Nearby>
      ))}
    </div>,
  )
  const page = container.firstElementChild!
  const shown = () => [...page.querySelectorAll('input')].map(input => input.value)
  const { scrollHeight } = page
  await new Promise(requestAnimationFrame)
  expect(shown()).toEqual([])
  page.scrollTop = 3000
  await expect.poll(shown).toEqual(['true', 'false'])
  page.scrollTop = 0
  await expect.poll(shown).toEqual(['true'])
  expect(page.scrollHeight).toBe(scrollHeight)
})
