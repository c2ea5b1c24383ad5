import { expect, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { acquireGridSession, type Cells, type GridField } from '../../core/index.ts'
import { GridTableCanvas, type GridTableCanvasProps } from '../canvas/GridTableCanvas.tsx'
import { createTableView } from '../surface/tableView.ts'
import { SIZE } from '../tokens.ts'

let tables = 0

/** A column by its name, which is its id too. The first one of a table holds the names of the rows. */
export const column = (name: string, uidt = 'SINGLE_LINE_TEXT', options: string[] = []): GridField => ({
  fieldId: name,
  name,
  uidt,
  tableId: 'table',
  ...(options.length && {
    colConfig: { options: options.map(option => ({ optionId: option, name: option, color: 'blue' })) },
  }),
})

/** Shows a table that belongs to the page alone. Rows are called r1, r2 and so on. */
export async function showTable(
  [primary, ...others]: GridField[],
  rows: Cells[],
  props: Partial<GridTableCanvasProps> = {},
) {
  const tableId = `table${++tables}`
  const held = acquireGridSession({ tableId, clientId: 'page', isolated: true, wireTableId: () => undefined })
  const { session } = held
  const preset = rows.map((data, place) => ({ rowId: `r${place + 1}`, rev: 1, data }))
  await session.setPresetData([{ ...primary, isPrimary: true }, ...others], preset)
  const view = createTableView(session, { canWrite: () => true })
  const rendered = await render(<GridTableCanvas session={session} view={view} readonly={false} {...props} />)
  const canvas = page.elementLocator(rendered.container.querySelector('.grid-canvas')!)
  await expect.poll(() => canvas.element().getBoundingClientRect().height).toBeGreaterThan(SIZE.headerHeight)
  onTestFinished(async () => {
    await rendered.unmount()
    view.dispose()
    held.release()
  })
  const position = (col: number, row: number) => ({
    x: (col + 0.5) * SIZE.colWidth,
    y: row ? SIZE.headerHeight + (row - 0.5) * SIZE.rowHeight : SIZE.headerHeight / 2,
  })
  return {
    session,
    view,
    rendered,
    canvas,
    /** Clicks into the middle of a cell. Row 0 is the header. */
    click: (col: number, row: number) => canvas.click({ position: position(col, row) }),
    position,
    /** The values of a column, from the first row on. */
    values: (name: string) => session.store.snapshot().allRecords.map(record => record[name] ?? null),
  }
}
