import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import { webPanels } from '../panels/webPanels.tsx'
import { column, showTable } from '../testing/tableForTests.tsx'
import { GridToolbar } from './GridToolbar.tsx'

test('whoever has chosen the column of a filter types its value at once, also behind other filters', async () => {
  configureGrid({ panels: webPanels })
  onTestFinished(() => configureGrid({ panels: undefined }))
  const { session, view, rendered } = await showTable([column('name'), column('notes')], [{}])
  const toolbar = await render(
    <GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />,
  )
  // As in a memo: a panel closes when its button moves.
  rendered.container.before(toolbar.container)
  for (const [place, name] of ['name', 'notes'].entries()) {
    await page.getByRole('button', { name: 'Filter' }).nth(place).click()
    await userEvent.keyboard(`${name}{Enter}a long value{Escape}`)
  }
  expect(view.store.getViewConfig()?.filter).toMatchObject({
    conditions: [
      { fieldId: 'name', value: 'a long value' },
      { fieldId: 'notes', value: 'a long value' },
    ],
  })
})
