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
  const columns = [column('name'), column('notes'), column('state', 'SINGLE_SELECT', ['open', 'done'])]
  const { session, view, rendered } = await showTable(columns, [{}])
  const toolbar = await render(
    <GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />,
  )
  // As in a memo: a panel closes when its button moves.
  rendered.container.before(toolbar.container)
  for (const keys of ['name{Enter}a long value', 'notes{Enter}a long value', 'state{Enter}do{Enter}{Tab}']) {
    await page.getByRole('button', { name: 'Filter' }).last().click()
    await userEvent.keyboard(`${keys}{Escape}`)
  }
  expect(view.store.getViewConfig()?.filter).toMatchObject({
    conditions: [
      { fieldId: 'name', value: 'a long value' },
      { fieldId: 'notes', value: 'a long value' },
      { fieldId: 'state', value: ['done'] },
    ],
  })
})
