/*
 * Seeds an empty table with one primary text column under a locally made id. The column goes to
 * the store first and then to persistence, so it can be seen before the write is finished.
 */
import { LOCAL_FIELD_PREFIX } from '../model/contract.ts'
import type { GridField } from '../model/field.ts'
import { t } from '../runtime.ts'
import { emptyMeta } from '../storage/makeRoom.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { GridStore } from '../store/gridStore.ts'
import { gridTrace } from '../trace.ts'

export const isLocalFieldId = (fieldId: string) => fieldId.startsWith(LOCAL_FIELD_PREFIX)

/** Gives a table that the server doesn't know yet its first column, so that it can be used at once. Null when it has one. */
export async function seedLocalSkeleton({
  store,
  tableId,
  persistence,
}: {
  store: GridStore
  tableId: string
  persistence: GridPersistence
}): Promise<GridField | null> {
  if (store.snapshot().fields.length) return null
  // Each byte becomes one base-36 digit: 71 gives 71 % 36 = 35, which is "z". Eight bytes make
  // eight characters after the prefix.
  const random = crypto.getRandomValues(new Uint8Array(8))
  const field: GridField = {
    fieldId: LOCAL_FIELD_PREFIX + [...random].map(byte => (byte % 36).toString(36)).join(''),
    tableId,
    name: t('common.name.label'),
    uidt: 'SINGLE_LINE_TEXT',
    isPrimary: true,
    groupable: true,
  }
  store.setBase({ kind: 'setFields', fields: [field] })
  // Existing meta keeps its other entries; only `fields` and `updatedAt` are replaced.
  await persistence.tableTransaction(tableId, ({ meta }) => ({
    meta: { ...(meta ?? emptyMeta(tableId)), fields: [field], updatedAt: Date.now() },
    result: undefined,
  }))
  gridTrace('seed:local-skeleton', { 表: tableId, 列: field.fieldId })
  return field
}
