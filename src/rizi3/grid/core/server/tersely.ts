import type { GridEvent } from './serverState.ts'

/** An event without the members that the protocol calls optional. Events about columns say only that there was one. */
export function tersely({ type, tableId, rowId, rev, changes, sortKey }: GridEvent): Partial<GridEvent> {
  const isAboutField = type.startsWith('FIELD_')
  return {
    type: isAboutField ? `field.${type.split('_')[1].toLowerCase()}` : type,
    tableId,
    ...(rowId !== undefined && { rowId, rev }),
    ...(changes && !isAboutField && { changes }),
    ...(sortKey !== undefined && { sortKey }),
  }
}
