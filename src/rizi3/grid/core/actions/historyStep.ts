import type { FieldConfig, GridField } from '../model/field.ts'
import type { FieldChanges } from '../model/request.ts'
import type { Cells } from '../model/row.ts'

export interface ReplayResult {
  /** So many changes were made. */
  applied: number
  /** So many weren't, because somebody has changed the same thing since. */
  skipped: number
}

/** "before" takes a step back, "after" does it again. */
export type ReplayDirection = 'before' | 'after'

/** A row as it was, so that it can be made again. */
export interface RowImage {
  rowId: string
  /** The cells by field id. For a deleted row, its whole record: it may have cells in deleted columns. */
  data: Cells
  sortKey?: string
}

/** What a column was as one type. */
export interface ColumnImage {
  uidt: string
  colConfig?: FieldConfig
  /** The cells by row id; null for an empty one. */
  values: Cells
}

/** One change that a person made, with both of its sides. */
export type HistoryStep =
  | { kind: 'cells'; rowId: string; before: Cells; after: Cells }
  | { kind: 'row'; rowId: string; before: RowImage | null; after: RowImage | null }
  | {
      kind: 'field'
      fieldId: string
      field: GridField
      index: number
      before: 'absent' | 'present'
      after: 'absent' | 'present'
      /** The cells that a deleted column held, by row id. */
      values?: Cells
      /** The rows among them that the server knows by other ids since. */
      renamedRows?: readonly string[]
    }
  | { kind: 'field-meta'; fieldId: string; before: FieldChanges; after: FieldChanges }
  | { kind: 'field-type'; fieldId: string; convertId: string; before: ColumnImage; after: ColumnImage }
  | { kind: 'rank'; rowId: string; before?: string; after?: string }

export function remapStepRow(step: HistoryStep, idOf: (rowId: string) => string): HistoryStep {
  const remap = (cells: Cells) =>
    Object.fromEntries(Object.entries(cells).map(([id, value]) => [idOf(id), value]))
  if (step.kind === 'field-type') {
    const side = (image: ColumnImage) => ({ ...image, values: remap(image.values) })
    return { ...step, before: side(step.before), after: side(step.after) }
  }
  if (step.kind === 'field') {
    if (!step.values) return step
    const renamed = Object.keys(step.values).filter(id => idOf(id) !== id)
    return { ...step, values: remap(step.values), renamedRows: renamed.map(idOf) }
  }
  if (step.kind === 'field-meta' || idOf(step.rowId) === step.rowId) return step
  const rowId = idOf(step.rowId)
  if (step.kind !== 'row') return { ...step, rowId }
  const side = (image: RowImage | null) => image && { ...image, rowId }
  return { ...step, rowId, before: side(step.before), after: side(step.after) }
}

export function remapStepField(step: HistoryStep, idOf: (fieldId: string) => string): HistoryStep {
  const remap = (cells: Cells) =>
    Object.fromEntries(Object.entries(cells).map(([id, value]) => [idOf(id), value]))
  switch (step.kind) {
    case 'cells':
      return { ...step, before: remap(step.before), after: remap(step.after) }
    case 'row': {
      const side = (image: RowImage | null) => image && { ...image, data: remap(image.data) }
      return { ...step, before: side(step.before), after: side(step.after) }
    }
    case 'field':
      return { ...step, fieldId: idOf(step.fieldId), field: { ...step.field, fieldId: idOf(step.fieldId) } }
    case 'field-meta':
    case 'field-type':
      return { ...step, fieldId: idOf(step.fieldId) }
    default:
      return step
  }
}
