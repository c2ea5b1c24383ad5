import type { DataRange, GridCanvas } from '../canvas/gridCanvas.ts'
import type { TableView } from '../surface/tableView.ts'
import { applyPastePlan, reportRefusedPaste } from './applyPaste.ts'
import { buildClipboardPayload, GRID_CLIPBOARD_MIME, parseHtmlTable, readPayload } from './payload.ts'
import { PASTE_MAX_CELLS, type PasteResult, planOwnClipboardPaste, planPaste } from './planPaste.ts'
import { parseTabularText } from './tabularText.ts'

/** Puts the selected cells on the clipboard. False when there are none. */
export function copyCells(view: TableView, range: DataRange, data: DataTransfer): boolean {
  const { tableId, fields, records } = view.store.snapshot()
  const copiedFields = fields.slice(range.minCol, range.maxCol + 1)
  const copiedRows = records.slice(range.minRow, range.maxRow + 1)
  if (!copiedFields.length || !copiedRows.length) return false
  const { text, html, json } = buildClipboardPayload(tableId, copiedFields, copiedRows)
  data.setData('text/plain', text)
  data.setData('text/html', html)
  data.setData(GRID_CLIPBOARD_MIME, json)
  return true
}

/** Writes what the clipboard holds into the table, from the first selected cell on. */
export async function pasteCells(view: TableView, grid: GridCanvas, data: DataTransfer): Promise<void> {
  const range = grid.range()
  if (!range) return
  const result = planFrom(view, range, data)
  if ('refuse' in result) reportRefusedPaste(result.refuse)
  else await applyPastePlan(view, grid, result)
}

function planFrom(view: TableView, range: DataRange, data: DataTransfer): PasteResult {
  const { tableId, fields, records } = view.store.snapshot()
  const target = { fields, records, range }
  const own = readPayload(data)
  if (own) {
    const isTooLarge = own.rows.length * own.fields.length > PASTE_MAX_CELLS
    return isTooLarge ? { refuse: 'tooLarge' } : planOwnClipboardPaste(own, tableId, target)
  }
  const text = data.getData('text/plain')
  const matrix = parseHtmlTable(data.getData('text/html')) ?? (text ? parseTabularText(text) : null)
  if (!matrix) return { refuse: 'notOurs' }
  const width = Math.max(...matrix.map(row => row.length))
  return matrix.length * width > PASTE_MAX_CELLS ? { refuse: 'tooLarge' } : planPaste(matrix, target)
}
