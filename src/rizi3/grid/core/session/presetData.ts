import type { GridField } from '../model/field.ts'
import type { GridRow } from '../model/row.ts'
import { append } from '../model/sortKeys.ts'
import type { SessionParts } from './sessionParts.ts'

/** Fills a private table with fixed data, for previews. The same data again changes nothing. */
export function createPresetData({ options, coordinator }: SessionParts) {
  let shown: string | undefined
  return async (fields: readonly GridField[], rows: readonly GridRow[]): Promise<void> => {
    if (options.persistence.durable) throw new Error('Preset data requires a private memory session')
    const data = JSON.stringify([fields, rows])
    if (data === shown) return
    shown = data
    try {
      const { views } = (await coordinator.read()).meta
      await coordinator.snapshot({
        rows: inOrder(rows),
        fields,
        views,
        watermark: null,
        truncated: false,
        offlineCapable: true,
      })
      await coordinator.complete()
    } catch (error) {
      shown = undefined
      throw error
    }
  }
}

/** Rows without places get them in the order in which they come. */
function inOrder(rows: readonly GridRow[]): readonly GridRow[] {
  if (rows.every(row => row.sortKey)) return rows
  let last: string | null = null
  return rows.map(row => {
    last = append(last)
    return { ...row, sortKey: last ?? undefined }
  })
}
