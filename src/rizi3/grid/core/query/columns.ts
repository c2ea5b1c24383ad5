import type { GridField } from '../model/field.ts'
import type { ColumnChange, ViewColumn } from '../model/view.ts'

/** One column for each field, in the order of the fields. */
export function defaultColumns(fields: readonly Pick<GridField, 'fieldId'>[]): ViewColumn[] {
  return fields.map(({ fieldId }, order) => ({ fieldId, order }))
}

/**
 * The fields in the order of their columns. New fields, which no column names yet, come last. Any other one that no column
 * names stands behind its neighbour in the table, so that a deleted column comes back to its place.
 */
export function orderFieldsByColumns(
  fields: readonly GridField[],
  columns: readonly ViewColumn[],
): GridField[] {
  const places = new Map(columns.map(({ fieldId, order }, index) => [fieldId, order ?? index]))
  const isNamed = ({ fieldId }: GridField) => places.has(fieldId)
  const ordered = fields.filter(isNamed).sort((a, b) => places.get(a.fieldId)! - places.get(b.fieldId)!)
  const firstNew = fields.indexOf(fields.findLast(isNamed)!) + 1
  for (const [place, field] of fields.entries()) {
    if (isNamed(field)) continue
    if (field.isPrimary) ordered.unshift(field)
    else if (place >= firstNew) ordered.push(field)
    else ordered.splice(ordered.indexOf(fields[place - 1]) + 1, 0, field)
  }
  return ordered
}

/**
 * Gives every column its place. One that has only ever got a width, or was hidden, has none yet: it stays where its field
 * stood before that.
 */
export function placeColumns(
  columns: readonly ViewColumn[],
  fields: readonly GridField[],
): readonly ViewColumn[] {
  const placed = columns.filter(column => column.order !== undefined)
  if (placed.length === columns.length || !fields.length) return columns
  const inOrder = orderFieldsByColumns(fields, placed).map(field => field.fieldId)
  return reorderColumns(columns, inOrder)
}

/** The columns in a new order; a field that had none gets one, and columns that the order leaves out go. */
export function reorderColumns(columns: readonly ViewColumn[], columnOrder: readonly string[]): ViewColumn[] {
  const known = new Map(columns.map(column => [column.fieldId, column]))
  return columnOrder.map((fieldId, order) => ({ ...known.get(fieldId), fieldId, order }))
}

/** The columns with some of their settings changed; what a change leaves open stays as it was. */
export function mergeColumns<Column extends ColumnChange>(
  columns: readonly Column[],
  changes: readonly ColumnChange[],
): (Column | ColumnChange)[] {
  const merged = new Map<string, Column | ColumnChange>(columns.map(column => [column.fieldId, column]))
  for (const { fieldId, width, show } of changes) {
    merged.set(fieldId, {
      ...merged.get(fieldId),
      fieldId,
      ...(width !== undefined && { width }),
      ...(show !== undefined && { show }),
    })
  }
  return [...merged.values()]
}
