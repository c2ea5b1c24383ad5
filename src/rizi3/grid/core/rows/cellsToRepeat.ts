import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { isConfirmed } from '../journal/blocked.ts'
import { isCellWrite, writtenCells } from '../journal/cellWrites.ts'
import type { GridField } from '../model/field.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestKind, RequestOf, RowChange } from '../model/request.ts'
import type { CellValue, GridRow } from '../model/row.ts'
import type { TableContents } from '../storage/persistence.ts'

export type MigrateValue = (before: GridField, after: GridField, value: CellValue) => CellValue

interface Step {
  /** The rows that the step changes; null for removed ones. */
  rows?: ReadonlyMap<string, GridRow | null>
  /** The queue and the columns after the step. */
  ops: readonly JournalEntry[]
  fields: readonly GridField[]
}

/**
 * Two requests carry cells as they were when the user acted: a conversion those of its column, the creation of a deleted row
 * that comes back those of the row. While one waits in the queue, others may write the same cells. These are written again
 * behind the request, which would replace them.
 */
export function cellsToRepeat(
  { rows: rowsBefore, ops: opsBefore }: Pick<TableContents, 'rows' | 'ops'>,
  { rows = new Map(), ops, fields }: Step,
  migrateValue: MigrateValue,
): RowChange[] {
  const conversions = waiting(ops, 'field/convert')
  const creations = new Map(waiting(ops, 'row/create').map(body => [body.rowId, body]))
  if (!rows.size || !(conversions.length || creations.size)) return []

  const isOurs = (rowId: string, fieldId: string) =>
    opsBefore.some(
      entry =>
        isCellWrite(entry) &&
        (entry.status !== 'blocked' || isConfirmed(entry)) &&
        writtenCells(entry).some(cell => cell.rowId === rowId && cell.fieldId === fieldId),
    )

  return [...rows].flatMap(([rowId, row]) => {
    const before = rowsBefore.get(rowId)
    // Conversions change cells, too, but not the revisions of their rows.
    if (!row || row.deleted || row.rev === before?.rev) return []
    const creation = before && !before.deleted ? creations.get(rowId) : undefined
    const cells = fields.flatMap(field => {
      const { fieldId } = field
      const value = row.data[fieldId] ?? null
      const conversion = conversions.findLast(body => body.fieldId === fieldId)
      if (!(conversion || creation) || isEqualJson(value, before?.data[fieldId] ?? null)) return []
      const { targetUidt: uidt, colConfig } = conversion ?? { ...field, targetUidt: field.uidt }
      const next = migrateValue(field, { ...field, uidt, colConfig }, value) ?? null
      const replacement = conversion
        ? conversion.cells.find(cell => cell.rowId === rowId)?.value
        : creation!.data[fieldId]
      return isEqualJson(next, replacement ?? null) || isOurs(rowId, fieldId) ? [] : [[fieldId, next]]
    })
    return cells.length ? { rowId, values: Object.fromEntries(cells) } : []
  })
}

function waiting<Kind extends RequestKind>(ops: readonly JournalEntry[], kind: Kind) {
  return ops.flatMap(({ status, request }) =>
    request.kind === kind && status !== 'blocked' ? [request.body as RequestOf<Kind>['body']] : [],
  )
}
