import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import { mountedTableContent } from '../content/mountedTables.ts'
import { webPanels } from '../panels/webPanels.tsx'
import type { GridTableHandle } from '../runtimeHooks.ts'
import { SIZE } from '../tokens.ts'
import { DatabaseSurface } from './DatabaseSurface.tsx'

/** A new table with room for two columns. `opened` names the column whose title was pressed last. */
async function showToApp(tableId: string, top = 0) {
  const app: { handle?: GridTableHandle; opened?: string } = {}
  const close = () => {}
  configureGrid({
    panels: {
      valueInputKinds: [],
      fieldEdit({ field }) {
        app.opened = field.name
        return close
      },
    },
    bindTable(handle) {
      app.handle = handle
      return close
    },
  })
  const { container } = await render(
    <div style={{ width: 2 * SIZE.colWidth + SIZE.addColumnWidth, marginTop: top }}>
      <DatabaseSurface tableId={tableId} wireTableId={() => undefined} readonly={false} />
    </div>,
  )
  await expect.poll(() => app.handle?.fields().length).toBe(1)
  return { app, handle: app.handle!, container }
}

test('a column that the app adds comes into sight', async () => {
  const { app, handle, container } = await showToApp('new')
  await expect.poll(() => container.querySelector('.grid-canvas canvas')).not.toBeNull()
  for (const name of ['One', 'Two', 'Three']) await handle.addField({ name, uidt: 'NUMBER' })
  const canvas = page.elementLocator(container.querySelector('.grid-canvas')!)
  await expect
    .poll(async () => {
      await canvas.click({ position: { x: 1.5 * SIZE.colWidth, y: SIZE.headerHeight / 2 } })
      return app.opened
    })
    .toBe('Three')
})

test('the app adds a row to a table that has not been in sight yet', async () => {
  const { handle, container } = await showToApp('below', 20 * innerHeight)
  expect(container.querySelector('.grid-canvas')).toBeNull()
  const rowCount = () => mountedTableContent('below')?.contentAs('text').split('\n').length
  const before = rowCount()!
  handle.newRow!()
  await expect.poll(rowCount).toBe(before + 1)
})

test('the keys go to the table after a search that was opened from nowhere, or from a panel', async () => {
  const { container } = await showToApp('searched')
  await expect.poll(() => container.querySelector('.grid-canvas canvas')).not.toBeNull()
  const input = container.querySelector('.grid-cell-input')
  const search = page.getByRole('button', { name: 'Search' })
  await search.click()
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(input)

  const panel = document.body.appendChild(document.createElement('input'))
  panel.focus()
  await search.click()
  panel.remove()
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(input)
})

test('the keys go on in a table when the column that groups its rows is deleted, and when undo brings it back', async () => {
  const { handle, container } = await showToApp('grouped')
  configureGrid({ panels: webPanels })
  await handle.addField({ name: 'State', uidt: 'SINGLE_SELECT' })
  handle.newRow!()
  await page.getByRole('button', { name: 'Group' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'State' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => container.querySelector('.grid-group canvas')).not.toBeNull()
  const canvas = page.elementLocator(container.querySelector('.grid-canvas')!)
  await canvas.click({ position: { x: 1.5 * SIZE.colWidth, y: SIZE.headerHeight / 2 } })
  const goOnWith = async (groupCount: number) => {
    await expect.poll(() => container.querySelectorAll('.grid-group').length).toBe(groupCount)
    await expect.poll(() => container.contains(document.activeElement)).toBe(true)
  }
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await goOnWith(0)
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  await goOnWith(1)
})
