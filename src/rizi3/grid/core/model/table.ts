import type { GridField } from './field.ts'
import type { GridView } from './view.ts'

/** A table, as the server answers it. */
export interface GridTable {
  tableId: string
  name: string
  icon?: string | null
  workspaceId?: string | null
  notebookId?: string | null
  defaultViewId?: string
  primaryFieldId?: string
}

/** What the durable cache knows of a table besides its rows. */
export interface GridTableMeta {
  tableId: string
  /** The server's sync cursor of the cached rows; null when they aren't anchored to one. */
  watermark: string | null
  /** The last watermark of rows that had to go: from there the log tells what became of our own writes. */
  formerWatermark?: string
  views: readonly GridView[]
  defaultViewId?: string
  /** The cached rows are complete enough to edit offline. */
  offlineCapable: boolean
  fields: readonly GridField[]
  updatedAt: number
  /** The rows must be rebuilt from a full snapshot before they are trusted again. */
  needsCalibration?: boolean
  calibrationReason?: string
  consistencyIdentity?: string
  consistencyServerTableId?: string
  /** Raised by every full snapshot. */
  generation?: number
  cacheConsistencyVersion?: number
  promotedFor?: string
  seededRows?: boolean
  primaryNameInitialized?: boolean
}
