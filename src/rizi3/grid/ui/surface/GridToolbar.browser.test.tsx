import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createEmitter } from '../../../../common/createEmitter.ts'
import { configureGrid, type ViewEntry } from '../../core/index.ts'
import { column, showTable } from '../testing/tableForTests.tsx'
import { GridToolbar } from './GridToolbar.tsx'

test.each<[string, Parameters<typeof configureGrid>[0]['openViewMenu']]>([
  ['a tab', undefined],
  [
    'the menu of the app',
    ({ select }) => {
      void select({ viewId: 'Second' })
      return () => {}
    },
  ],
])('on a slow line, %s marks a view at once, which is set only once it is read', async (...args) => {
  const [, openViewMenu] = args
  configureGrid({ openViewMenu })
  onTestFinished(() => configureGrid({ openViewMenu: undefined }))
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
  const marked = () => document.querySelector('[data-active=true], .grid-view-menu')!.textContent
  const settings = page.getByRole('button', { name: /^(Filter|Sort|Group|name)$/ })
  const areEnabled = () => settings.elements().map(button => !(button as HTMLButtonElement).disabled)
  expect(areEnabled()).toEqual([true, true, true, true, true])
  await page.getByRole('button', { name: openViewMenu ? 'First' : 'Second', exact: true }).click()
  await expect.poll(marked).toBe('Second')
  expect(areEnabled()).not.toContain(true)
  line.resolve()
  await expect.poll(areEnabled).toEqual([true, true, true, true, true])
  expect(marked()).toBe('Second')
})
