import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import { createPersonField } from '../cells/personField.ts'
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

  // Only a new condition opens its values by itself. Elsewhere the focus stays in the panel, and Escape closes that.
  const panels = () => page.getByRole('dialog').elements().length
  await page.getByRole('button', { name: 'Filter' }).first().click()
  await page.getByRole('button', { name: 'Filter: name' }).click()
  await page.getByRole('menuitemradio', { name: 'state' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(panels).toBe(0)
  await page.getByRole('button', { name: 'Filter' }).first().click()
  await page.getByRole('button', { name: 'Add condition' }).click()
  await userEvent.keyboard('state{Enter}')
  await expect.poll(panels).toBe(2)
})

test('a host that has no contacts is not asked for them with each change of the view', async () => {
  const load = vi.fn().mockRejectedValue(new Error('none'))
  configureGrid({ fields: { USER: createPersonField({ load }) } })
  onTestFinished(() => configureGrid({ fields: undefined }))
  const { session, view } = await showTable([column('name')], [{}])
  const shown = await render(
    <GridToolbar session={session} view={view} readonly={false} onNewRow={() => {}} />,
  )
  for (let time = 0; time < 3; time++)
    await shown.rerender(
      <GridToolbar session={session} view={view} readonly={time > 1} onNewRow={() => {}} />,
    )
  expect(load).toHaveBeenCalledOnce()
})
