import type {
  Cells,
  CellValue,
  createTableHandle,
  FieldChanges,
  Filter,
  GridField,
  GridSession,
  NewField,
  RowInitMode,
  RowTimeline,
  ViewGroup,
  ViewSort,
  ViewTarget,
} from '../core/index.ts'
import type { WatchedCell } from './attachments/attachmentController.ts'
import type { PopoverAnchor } from './popovers/popoverAnchor.ts'

declare module '../core/runtime.ts' {
  interface GridRuntime {
    /** The panels that the grid asks for. The native app draws its own. */
    panels?: GridPanels
    /** Binds the host's commands to a mounted table, until the returned function is called. */
    bindTable?(handle: GridTableHandle): () => void
    openLink?(url: string): void
    /** Absent where no file can be saved. */
    saveFile?(file: ExportFile): void
    rowInitialization?(localId: string): RowInitMode | undefined
    rowDragEnabled?: boolean
    viewManagement?: boolean
    /** The host's menu of views, in place of the page's tabs. */
    openViewMenu?(request: ViewMenuRequest): ClosePanel
    onEditingChange?(isEditing: boolean): void
    onOpenSettled?(opened: { tableId: string; pending: number }): void
    /** Asks each open cell editor to finish before the host takes the table's writes over. Gives what ends it. */
    registerRecoveryEdit?(session: GridSession, finish: () => boolean): () => void
    subscribeLifecycle?(listener: () => void): () => void
  }
}

export type ClosePanel = () => void

/** A mounted table, as the host's commands see it. */
export type GridTableHandle = ReturnType<typeof createTableHandle> & { newRow?(): void }

export interface ExportFile {
  name: string
  mime: string
  content: string
}

export interface GridPanels {
  /** The kinds of cell values, by `FieldTypeSpec.input`, that `valueInput` takes. */
  valueInputKinds: readonly string[]
  valueInput?(request: ValueInputRequest): ClosePanel | undefined
  rowDetail?(request: RowDetailRequest): ClosePanel
  rowMenu?(request: RowMenuRequest): ClosePanel
  addField?(request: AddFieldRequest): ClosePanel
  fieldEdit?(request: FieldEditRequest): ClosePanel
  sort?(request: ViewPanelRequest<readonly ViewSort[]>): ClosePanel
  filter?(request: ViewPanelRequest<Filter | null>): ClosePanel
  group?(request: ViewPanelRequest<readonly ViewGroup[]>): ClosePanel
  /** Whether filters are shown as chips that open their own editors. */
  chipStyleFilter?: boolean
}

export interface ValueInputRequest {
  kind: string
  anchor: PopoverAnchor
  tableId: string
  rowId: string
  field: GridField
  /** The cell's stored value when the panel opens. */
  current: CellValue
  getCurrent?(): CellValue
  readonly?: boolean
  canEdit?(): boolean
  subscribe?(listener: () => void): () => void
  /** The panel shows something that the cell shows too, such as an upload. */
  onPanelStateChange?(): void
  onSubmit(value: CellValue): Promise<void> | void
}

export interface RowDetailRequest {
  tableId: string
  tableName?: string
  anchor: PopoverAnchor
  /** Absent for a row that doesn't exist yet. */
  rowId?: string
  fields: readonly GridField[]
  getFields?(): readonly GridField[]
  /** The id that a row or column has now, which the server may have replaced since the panel opened. */
  currentId?(id: string): string
  /** What the row held when the panel opened. */
  values: Cells
  /** What it holds now. Absent for a row that doesn't exist yet, like `subscribe`. */
  getValues?(): Cells
  subscribe?(listener: () => void): () => void
  canEdit?(): boolean
  canPrev: boolean
  canNext: boolean
  /** `seen` is what the changed cells held when the user began, null for an empty one. */
  onSubmit(values: Cells, seen: Cells): Promise<void> | void
  /** Takes what saves the panel's changes when the page has to hand them over; false when that isn't possible. */
  registerEdit?(finish: () => boolean): (() => void) | undefined
  /** The cell of a field that holds files. Absent for a row that doesn't exist yet. */
  files?(fieldId: string): WatchedCell
  /** Gives the id of the new option. */
  onCreateOption?(fieldId: string, name: string): Promise<string | undefined>
  onDelete?(): void
  onNavigate?(direction: 'prev' | 'next'): void
  loadHistory?(page: { pageCursor?: string }): Promise<RowTimeline>
}

interface RowMenuRequest {
  anchor: PopoverAnchor
  /** So many rows are selected. */
  count: number
  onDelete(): void
  onOpenDetail?(): void
}

export interface AddFieldRequest {
  tableId: string
  anchor: PopoverAnchor
  onSubmit(field: NewField): void
}

export interface FieldEditRequest {
  tableId: string
  anchor: PopoverAnchor
  field: GridField
  siblings: readonly GridField[]
  /** Why the field's type can't change. */
  changeTypeBlocked?: string
  onSubmit(changes: FieldChanges): void
  onDelete?(): void
  onInsertField?(position: 'left' | 'right', uidt: string): void
}

export interface ViewPanelRequest<Value> {
  tableId: string
  anchor: PopoverAnchor
  fields: readonly GridField[]
  getValue(): Value
  subscribe(listener: () => void): () => void
  /** Resolves once `getValue` gives what the server has, or when it can't be asked. */
  refreshed: Promise<void>
  onChange(value: Value): void
}

export interface ViewMenuRequest {
  session: GridSession
  /** The view that is shown. */
  active: ViewTarget
  canWrite(): boolean
  select(target: ViewTarget): Promise<void>
  onClosed?(): void
}
