import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { isConfirmed } from '../journal/blocked.ts'
import { isCellWrite, type WrittenCell, writtenCells } from '../journal/cellWrites.ts'
import type { GridField } from '../model/field.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestKind, RequestOf, RowChange } from '../model/request.ts'
import type { CellValue, GridRow } from '../model/row.ts'
import type { TableContents } from '../storage/persistence.ts'

export interface CellMergeOptions {
  migrateValue?(before: GridField, after: GridField, value: CellValue): CellValue
  /** The writes by which undo removes rows and columns that the user had made. */
  undoRemovals?: ReadonlySet<string>
}

/** The table after a step. */
interface Step {
  /** The rows that the step changes; null for removed ones. */
  rows?: ReadonlyMap<string, GridRow | null>
  ops: readonly JournalEntry[]
  fields: readonly GridField[]
}

/**
 * Keeps the cells that others write while requests wait in the queue that know nothing of them:
 * - A conversion carries its whole column, and the creation of a deleted row that comes back its whole row, as they were when
 *   the user acted. The cells are written again behind such a request.
 * - Undo doesn't remove a new row or column any more in which others have written.
 */
export function mergeCells(
  before: Pick<TableContents, 'rows' | 'ops'>,
  step: Step,
  { migrateValue = (_before, _after, value) => value, undoRemovals }: CellMergeOptions,
): { ops: readonly JournalEntry[]; toWrite: RowChange[] } {
  const { ops, fields } = step
  const conversions = waiting(ops, 'field/convert')
  const creations = waiting(ops, 'row/create').filter(body => before.rows.has(body.rowId))
  // What may have been sent has to be repeated.
  const removals = ops.filter(
    entry => undoRemovals?.has(entry.opId) && entry.status === 'pending' && !entry.attempts,
  )
  const isWaiting = conversions.length || creations.length || removals.length
  const cells = isWaiting ? cellsOfOthers(before, step) : []
  if (!cells.length) return { ops, toWrite: [] }

  const toWrite = cells.flatMap(({ rowId, fieldId, value }): RowChange | [] => {
    const conversion = conversions.findLast(body => body.fieldId === fieldId)
    const creation = creations.find(body => body.rowId === rowId)
    if (!conversion) {
      const isReplaced = creation && !isSameCell(value, creation.data[fieldId])
      return isReplaced ? { rowId, values: { [fieldId]: value } } : []
    }
    const field = fields.find(each => each.fieldId === fieldId)!
    const { targetUidt: uidt, colConfig } = conversion
    const next = migrateValue(field, { ...field, uidt, colConfig }, value) ?? null
    const replacement = conversion.cells.find(cell => cell.rowId === rowId)?.value
    return isSameCell(next, replacement) ? [] : { rowId, values: { [fieldId]: next } }
  })
  const restorations = waiting(ops, 'field/restore')
  // A row or column that is made again behind its removal needs the removal.
  const comesBack = ({ rowId, fieldId }: WrittenCell) =>
    creations.some(body => body.rowId === rowId) || restorations.some(body => body.fieldId === fieldId)
  const outdated = new Set(
    removals.filter(entry => cells.some(cell => removes(entry, cell) && !comesBack(cell))),
  )
  return { ops: outdated.size ? ops.filter(entry => !outdated.has(entry)) : ops, toWrite }
}

/** The cells that a step changes and that aren't our own writes. */
function cellsOfOthers(
  { rows: rowsBefore, ops: opsBefore }: Pick<TableContents, 'rows' | 'ops'>,
  { rows = new Map(), fields }: Step,
): WrittenCell[] {
  const isOurs = ({ rowId, fieldId, value }: WrittenCell) =>
    opsBefore.some(
      entry =>
        (entry.status !== 'blocked' || isConfirmed(entry)) &&
        writtenCells(entry).some(cell => {
          const isSame = cell.rowId === rowId && cell.fieldId === fieldId
          // In a row that comes back, others may have written while its creation waited.
          return isSame && (isCellWrite(entry) || isSameCell(cell.value, value))
        }),
    )
  return [...rows].flatMap(([rowId, row]) => {
    const before = rowsBefore.get(rowId)
    // Conversions change cells, too, but not the revisions of their rows.
    if (!row || row.deleted || before?.deleted || row.rev === before?.rev) return []
    return fields
      .map(({ fieldId }) => ({ rowId, fieldId, value: row.data[fieldId] ?? null }))
      .filter(cell => !isSameCell(cell.value, before?.data[cell.fieldId]) && !isOurs(cell))
  })
}

function removes({ request: { kind, body } }: JournalEntry, { rowId, fieldId }: WrittenCell): boolean {
  return kind === 'row/delete'
    ? body.rowIds.includes(rowId)
    : kind === 'field/delete' && body.fieldId === fieldId
}

function waiting<Kind extends RequestKind>(ops: readonly JournalEntry[], kind: Kind) {
  return ops.flatMap(({ status, request }) =>
    request.kind === kind && status !== 'blocked' ? [request.body as RequestOf<Kind>['body']] : [],
  )
}

const isSameCell = (a: CellValue, b: CellValue) => isEqualJson(a ?? null, b ?? null)
