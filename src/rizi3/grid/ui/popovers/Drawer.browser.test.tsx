import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openTestContainer } from '../../../testing/testContainer.ts'

test("in a container, a row's panel stands above the bars of the page around it", async () => {
  await page.viewport(1200, 700)
  const area = document.body.appendChild(document.createElement('main'))
  area.style.isolation = 'isolate'
  const shadowRoot = area.appendChild(document.createElement('div')).attachShadow({ mode: 'open' })
  const bar = document.body.appendChild(document.createElement('header'))
  bar.style.cssText = 'position: fixed; z-index: 100; inset: 0 0 auto; height: 48px'
  openTestContainer().container.shadowRoot = shadowRoot
  const { Drawer } = await import('./Drawer.tsx')
  const container = shadowRoot.appendChild(document.createElement('div'))
  const { unmount } = await render(
    <Drawer label="Row" onClose={() => {}}>
      <button type="button">Close</button>
    </Drawer>,
    { container },
  )
  const onTop = () => document.elementFromPoint(1190, 20)
  expect(onTop()).toBe(shadowRoot.host)
  // The panel of the next row opens before this one has closed.
  const next = await render(
    <Drawer label="Next" onClose={() => {}}>
      <button type="button">Close</button>
    </Drawer>,
    { container: shadowRoot.appendChild(document.createElement('div')) },
  )
  await unmount()
  expect(onTop()).toBe(shadowRoot.host)
  await next.unmount()
  expect(onTop()).toBe(bar)
})
