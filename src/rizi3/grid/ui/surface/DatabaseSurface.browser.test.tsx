import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import type { GridTableHandle } from '../runtimeHooks.ts'
import { SIZE } from '../tokens.ts'
import { DatabaseSurface } from './DatabaseSurface.tsx'

test('a column that the app adds comes into sight', async () => {
  let handle: GridTableHandle | undefined
  let opened = ''
  const close = () => {}
  configureGrid({
    panels: {
      valueInputKinds: [],
      fieldEdit({ field }) {
        opened = field.name
        return close
      },
    },
    bindTable(table) {
      handle = table
      return close
    },
  })
  const { container } = await render(
    <div style={{ width: 2 * SIZE.colWidth + SIZE.addColumnWidth }}>
      <DatabaseSurface tableId="new" wireTableId={() => undefined} readonly={false} />
    </div>,
  )
  await expect.poll(() => container.querySelector('.grid-canvas canvas')).not.toBeNull()
  await expect.poll(() => handle?.fields().length).toBe(1)
  for (const name of ['One', 'Two', 'Three']) await handle!.addField({ name, uidt: 'NUMBER' })
  const canvas = page.elementLocator(container.querySelector('.grid-canvas')!)
  await expect
    .poll(async () => {
      await canvas.click({ position: { x: 1.5 * SIZE.colWidth, y: SIZE.headerHeight / 2 } })
      return opened
    })
    .toBe('Three')
})
