import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createEmitter } from '../../../../common/createEmitter.ts'
import type { ViewEntry } from '../../core/index.ts'
import { column, showTable } from '../testing/tableForTests.tsx'
import { GridToolbar } from './GridToolbar.tsx'

test('on a slow line, a selected view is marked at once, and nothing is set in it before it is read', async () => {
  await page.viewport(1200, 600)
  const { session, view } = await showTable([column('name')], [{}])
  await view.change({ query: { sorts: [{ fieldId: 'name', direction: 'asc' }] } })
  const entries = ['First', 'Second'].map(name => {
    const target = { viewId: name }
    return { target, name, config: {}, isRefused: false } as unknown as ViewEntry
  })
  const line = Promise.withResolvers<void>()
  const reading = createEmitter()
  let state = { entries, shown: entries[0], isRead: true }
  const slow = {
    ...view,
    state: () => state,
    subscribe: reading.subscribe,
    async select() {
      await line.promise
      state = { ...state, shown: entries[1] }
      reading.emit()
    },
  }
  await render(<GridToolbar session={session} view={slow} readonly={false} onNewRow={() => {}} />)
  const tab = page.getByRole('button', { name: 'Second', exact: true })
  const settings = page.getByRole('button', { name: /^(Filter|Sort|Group|name)$/ })
  const areEnabled = () => settings.elements().map(button => !(button as HTMLButtonElement).disabled)
  expect(areEnabled()).toEqual([true, true, true, true, true])
  await tab.click()
  await expect.element(tab).toHaveAttribute('aria-current', 'page')
  expect(areEnabled()).not.toContain(true)
  line.resolve()
  await expect.poll(areEnabled).toEqual([true, true, true, true, true])
  await expect.element(tab).toHaveAttribute('aria-current', 'page')
})
