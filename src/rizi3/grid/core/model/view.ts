/** A view of a table, as the server lists it. */
export interface GridView {
  viewId: string
  tableId: string
  name: string
  type: string
  isDefault?: boolean
  meta?: unknown
  grouping?: WireGrouping | null
}

/** What a view shows: which rows, in which order, grouped by which field. */
export interface ViewQuery {
  filter?: Filter | null
  /** The most significant sort first. */
  sorts?: readonly ViewSort[]
  /** Only the first entry is used. */
  groups?: readonly ViewGroup[]
}

export type Filter = FilterGroup | FilterCondition

export interface FilterGroup {
  conjunction: 'and' | 'or'
  conditions: readonly Filter[]
}

export interface FilterCondition {
  fieldId: string
  operator: string
  value?: unknown
}

export type Direction = 'asc' | 'desc'

export interface ViewSort {
  fieldId: string
  direction: Direction
}

export interface ViewGroup {
  fieldId: string
  direction: Direction
  /** Option ids in the order that a person dragged them into. */
  manualOrder?: readonly string[]
  dateGranularity?: string
}

/** How a view shows one field. */
export interface ViewColumn {
  fieldId: string
  width?: number
  /** False hides the column. */
  show?: boolean
  order?: number
}

/** The settings of a view that one write can change, by the name that its mask uses. */
export type ViewSetting = 'columnOrder' | 'columns' | 'sorts' | 'grouping' | 'filters'

/** A change of one view's configuration. Only the members that the mask names mean anything. */
export interface PartialViewWrite {
  viewId: string
  opId: string
  clientId: string
  updateMask: readonly ViewSetting[]
  /** The whole new order, as field ids. */
  columnOrder?: readonly string[]
  /** Merged over the columns; null clears every width and visibility. */
  columns?: readonly ColumnChange[] | null
  sorts?: readonly WireSort[]
  grouping?: WireGrouping | null
  filters?: WireFilter | null
}

export interface ColumnChange {
  fieldId: string
  width?: number
  show?: boolean
}

/** The form of a view write before masks existed. Journals of older versions still hold it. */
export interface FullViewWrite {
  viewId: string
  opId: string
  clientId: string
  updateMask?: undefined
  columns?: readonly ViewColumn[]
}

export interface WireSort {
  fieldId: string
  direction: string
  /** Lower comes first. */
  priority?: number
}

export interface WireGrouping {
  fieldId: string
  /** "ASC", "DESC" or "MANUAL". */
  order: string
  manualOrder?: readonly string[]
  dateGranularity?: string
}

/** A filter as view writes carry it. */
export type WireFilter = WireFilterGroup | WireFilterCondition

interface WireFilterGroup {
  logicalOp: 'AND' | 'OR'
  children: readonly WireFilter[]
}

interface WireFilterCondition {
  fieldId: string
  comparisonOp: string
  value?: unknown
}

/** A filter as the server answers it: one row for each group and condition. */
export interface ServerFilterRow {
  filterId: string
  parentId?: string | null
  isGroup?: boolean
  logicalOp?: string
  fieldId?: string
  comparisonOp?: string
  value?: unknown
  order?: number
}

/** The server's answer about one view. */
export interface ServerView {
  view: GridView
  columns?: readonly ViewColumn[]
  sorts?: readonly WireSort[]
  groups?: readonly unknown[]
  filters?: readonly ServerFilterRow[]
}

/** A view's configuration as far as client and server share it. */
export interface SharedViewConfig {
  config: ViewQuery
  columns: readonly ViewColumn[]
}

/** What this device keeps of one view. */
export interface StoredViewConfig {
  tableId: string
  viewId: string
  /** As last saved here; may hold edits that the server hasn't accepted yet. */
  config: ViewQuery
  columns?: readonly ViewColumn[]
  /** The last copy known to be the server's. */
  shared?: SharedViewConfig
  /** The grouping can't be stored on the server and stays on this device. */
  deferredGrouping?: boolean
  /** Settings whose write the server refused for good. */
  failedSettings?: readonly string[]
  updatedAt?: number
}

/** What only this device remembers of a table's views. */
export interface ViewPreferences {
  tableId: string
  selectedViewId?: string
  /** By view id, or by "draft:" and the id of a view that the server doesn't know yet. */
  byView: Readonly<Record<string, ViewPreference>>
}

export interface ViewPreference {
  search?: string
  collapsedValues?: readonly unknown[]
  rowHeights?: Readonly<Record<string, number>>
}
