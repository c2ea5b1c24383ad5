import type { GridField } from '../model/field.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { Cells, GridRow } from '../model/row.ts'
import { applyStorePatches } from '../store/applyPatch.ts'

/** The columns, and the rows that change with them, after the server took these changes of a column. */
export function answeredColumn(
  { rows, fields }: { rows: ReadonlyMap<string, GridRow>; fields: readonly GridField[] },
  { body }: GridRequest,
  covered: readonly JournalEntry[],
  data: unknown,
): { rows: Map<string, GridRow>; fields: readonly GridField[] } {
  const patches = covered.flatMap(({ patch }) => patch ?? [])
  const after = applyStorePatches({ tableId: '', fields, records: [] }, patches).fields
  const answered = fieldIn(data)
  const fieldId = 'fieldId' in body ? body.fieldId : undefined
  const values: Cells = Object.assign(
    {},
    ...patches.map(patch =>
      patch.kind === 'convertField' || patch.kind === 'insertField' ? patch.values : undefined,
    ),
  )
  const changed = new Map<string, GridRow>()
  for (const [rowId, value] of Object.entries(values)) {
    const row = rows.get(rowId)
    if (row && fieldId) changed.set(rowId, { ...row, data: { ...row.data, [fieldId]: value } })
  }
  return {
    rows: changed,
    fields: answered ? after.map(field => (field.fieldId === fieldId ? answered : field)) : after,
  }
}

/** Some answers carry the column itself, others put it inside; repeated ones may leave it out. */
function fieldIn(data: unknown): GridField | undefined {
  const { field = data } = (data ?? {}) as { field?: unknown }
  return (field as Partial<GridField> | null)?.fieldId ? (field as GridField) : undefined
}
