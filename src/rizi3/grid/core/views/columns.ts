import type { GridField } from '../model/field.ts'
import type { ViewColumn } from '../model/view.ts'

/** One column for each field, in the order of the fields. */
export function defaultColumns(fields: readonly Pick<GridField, 'fieldId'>[]): ViewColumn[] {
  return fields.map(({ fieldId }, order) => ({ fieldId, order }))
}

/**
 * The fields in the order of their columns. A field that no column names follows behind the others; the primary field
 * then goes before them.
 */
export function orderFieldsByColumns(
  fields: readonly GridField[],
  columns: readonly ViewColumn[],
): GridField[] {
  const places = new Map(columns.map(({ fieldId, order }, index) => [fieldId, order ?? index]))
  const placeOf = (field: GridField) =>
    places.get(field.fieldId) ?? (field.isPrimary ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY)
  return [...fields].sort((a, b) => {
    const [one, other] = [placeOf(a), placeOf(b)]
    return one === other ? 0 : one - other
  })
}
