import { attachmentOnline, type Cells, isReadonlyField } from '../../core/index.ts'
import type { TableView } from '../surface/tableView.ts'
import { sameStoredValue } from './commitCell.ts'
import type { DataRange } from './gridCanvas.ts'

/** Empties the selected cells that can be written, as one step of the history. */
export async function clearCells({ store, actions }: TableView, range: DataRange): Promise<void> {
  const { fields, records } = store.snapshot()
  const writable = fields
    .slice(range.minCol, range.maxCol + 1)
    .filter(field => !isReadonlyField(field) && (field.uidt !== 'ATTACHMENT' || attachmentOnline()))
  const changes = records.slice(range.minRow, range.maxRow + 1).flatMap(record => {
    const filled = writable.filter(({ fieldId }) => !sameStoredValue(record[fieldId], null))
    const values: Cells = Object.fromEntries(filled.map(({ fieldId }) => [fieldId, null]))
    return filled.length ? [{ rowId: record.rowId, values }] : []
  })
  if (!changes.length) return
  await actions.batch('clearCells', async together => {
    for (const { rowId, values } of changes) await together.updateCells(rowId, values)
  })
}
