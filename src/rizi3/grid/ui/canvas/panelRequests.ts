import {
  attachmentOnline,
  attachments,
  type Cells,
  type CellValue,
  createTableHandle,
  findRow,
  type GridField,
  type GridRecord,
  type GridSession,
  generateObjectId,
  getRuntime,
  isReadonlyField,
  reportError,
  specOf,
  t,
} from '../../core/index.ts'
import { attachmentController, type WatchedCell } from '../attachments/attachmentController.ts'
import { getAttachmentServices } from '../attachments/attachmentField.ts'
import type { PopoverAnchor } from '../popovers/popoverAnchor.ts'
import type { ClosePanel } from '../runtimeHooks.ts'
import type { TableView } from '../surface/tableView.ts'
import { cellAt, commitCell } from './commitCell.ts'
import type { CellPlace } from './gridCanvas.ts'
import { createOption, describesOptions, resolveOptionValues } from './writeOptions.ts'

export interface Table {
  session: GridSession
  view: TableView
  /** Whether the table may be written now. */
  canEdit(): boolean
  /** Calls back when that may have changed, until the returned function is called. */
  subscribeCanEdit(listener: () => void): () => void
}

/** Failures are told where they happen. */
const ignore = () => {}

/** Opens the menu of a column. `onAdded` gets the id of a new one beside it. */
export function openFieldMenu(
  { session, view }: Table,
  fieldId: string,
  anchor: PopoverAnchor,
  onAdded: (fieldId: string) => void,
): ClosePanel | undefined {
  const { store, actions } = view
  const current = () => store.getField(store.currentId(fieldId))
  const field = current()
  const { allFields = [] } = store.snapshot()
  if (!field) return undefined
  return getRuntime().panels?.fieldEdit?.({
    tableId: session.tableId,
    anchor,
    field,
    siblings: allFields.filter(each => each !== field),
    changeTypeBlocked: actions.typeChangeBlocked(field),
    onSubmit(changes) {
      const now = current()
      if (now) void actions.updateField(now, changes).catch(ignore)
    },
    onDelete: field.isPrimary
      ? undefined
      : () => {
          const now = current()
          if (now) void actions.deleteField(now, store.snapshot().fields.indexOf(now)).catch(ignore)
        },
    onInsertField(position, uidt) {
      const anchorFieldId = store.currentId(fieldId)
      addField(view, { name: '', uidt, anchorFieldId, position }, onAdded)
    },
  })
}

function addField(
  { store, actions }: TableView,
  field: Parameters<TableView['actions']['addField']>[0],
  onAdded: (fieldId: string) => void,
) {
  const fieldId = generateObjectId()
  actions.addField({ ...field, fieldId }).catch(ignore)
  // Nobody waits for the storage before they type the first value.
  if (store.getField(fieldId)) onAdded(fieldId)
}

/** Asks for the type of a new column. `onAdded` gets its id. */
export function openAddField(
  { session, view }: Table,
  anchor: PopoverAnchor,
  onAdded: (fieldId: string) => void,
): ClosePanel | undefined {
  return getRuntime().panels?.addField?.({
    tableId: session.tableId,
    anchor,
    onSubmit: field => addField(view, field, onAdded),
  })
}

/** Looks up or makes the options that a host's panel only described. Columns for which that fails are left out. */
async function withOptionIds(table: Table, values: Cells): Promise<Cells> {
  const { store } = table.view
  const cells: Record<string, CellValue> = { ...values }
  for (const [fieldId, value] of Object.entries(values)) {
    const field = store.getField(fieldId)
    if (!field || !describesOptions(field, value)) continue
    delete cells[fieldId]
    try {
      cells[fieldId] = await resolveOptionValues(table.view, field, value)
    } catch (error) {
      const step = `option/${(error as Error).message}`
      reportError({ kind: 'saveFailed', step, message: t('common.operation.failed.label'), detail: value })
    }
  }
  return cells
}

/** A cell by its place, for as long as it is there and may be written. */
function watchCell(table: Table, place: CellPlace): WatchedCell {
  const { session, view, canEdit } = table
  const { store } = view
  const getCurrent = () => {
    const cell = cellAt(store, place)
    return cell?.record?.[cell.field.fieldId]
  }
  const canWrite = () => {
    const cell = cellAt(store, place)
    if (!cell?.record || !canEdit() || isReadonlyField(cell.field)) return false
    return cell.field.uidt !== 'ATTACHMENT' || attachmentOnline()
  }
  let seen: CellValue = getCurrent() ?? null
  return {
    tableId: session.tableId,
    ...place,
    current: getCurrent(),
    getCurrent,
    canEdit: canWrite,
    subscribe: store.subscribe,
    async onSubmit(value: CellValue) {
      if (!canWrite()) throw new Error(t('common.operation.failed.label'))
      const { fieldId } = cellAt(store, place)!.field
      const cells = await withOptionIds(table, { [fieldId]: value })
      if (!(fieldId in cells)) return
      const before = seen
      seen = cells[fieldId]
      await commitCell(view, place, seen, before)
    },
  }
}

/** Opens the host's panel for a cell's value, where it has one for this kind. */
export function openValueInput(
  table: Table,
  place: CellPlace,
  anchor: PopoverAnchor,
): ClosePanel | undefined {
  const cell = cellAt(table.view.store, place)
  const kind = cell && specOf(cell.field.uidt).input
  if (!kind) return undefined
  const watched = watchCell(table, place)
  const readonly = !table.canEdit() || isReadonlyField(cell.field)
  if (readonly && kind === 'attachment' && !attachments(watched.current).length) return undefined
  return getRuntime().panels?.valueInput?.({ kind, anchor, field: cell.field, readonly, ...watched })
}

/** Whether the host has a panel for the values of a field. */
export const hasValueInput = (field: GridField) =>
  getRuntime().panels?.valueInputKinds.includes(specOf(field.uidt).input ?? '') === true

/** Uploads files into a cell. False when it can't hold any. */
export function addFiles(table: Table, place: CellPlace, files: readonly File[]): boolean {
  const cell = cellAt(table.view.store, place)
  const services = getAttachmentServices()
  if (cell?.field.uidt !== 'ATTACHMENT' || !services) return false
  const context = watchCell(table, place)
  if (!context.canEdit()) return true
  try {
    attachmentController(context, services).add(files)
  } catch (error) {
    reportError({ kind: 'saveFailed', step: 'attachment/add', message: (error as Error).message })
  }
  return true
}

/** Opens the menu of rows. */
export function openRowMenu(
  { view }: Table,
  anchor: PopoverAnchor,
  rowIds: readonly string[],
  onOpenDetail?: () => void,
): ClosePanel | undefined {
  const { store, actions } = view
  return getRuntime().panels?.rowMenu?.({
    anchor,
    count: rowIds.length,
    onOpenDetail,
    onDelete() {
      const deleting = actions.batch('deleteRow', async together => {
        for (const rowId of rowIds) await together.deleteRow(store.currentId(rowId))
      })
      deleting.catch(ignore)
    },
  })
}

/** Opens a row in full, or a new one. Rows that the view hides open too, others don't. */
export function openRowDetail(
  table: Table,
  anchor: PopoverAnchor,
  rowId: string | undefined,
  onOpened: (close: ClosePanel) => void,
): void {
  const { session, view, canEdit } = table
  const { store, actions } = view
  const recordNow = (): GridRecord | undefined => {
    const { allRecords } = store.snapshot()
    return rowId === undefined ? undefined : allRecords[findRow(allRecords, store.currentId(rowId))]
  }
  const record = recordNow()
  if (rowId !== undefined && !record) return
  const fieldsNow = () => store.snapshot().allFields ?? store.snapshot().fields
  const canWrite = () => canEdit() && (rowId === undefined || recordNow() !== undefined)
  const { name, records } = store.snapshot()
  const place = record ? findRow(records, record.rowId) : -1
  const handle = createTableHandle(session.tableId, session, { wireTableId: session.wireTableId })

  /** Columns may have got their ids from the server since. */
  const withCurrentIds = (cells: Cells): Cells =>
    Object.fromEntries(Object.entries(cells).map(([fieldId, value]) => [store.currentId(fieldId), value]))

  async function submit(values: Cells, seen: Cells) {
    let current = withCurrentIds(values)
    // Anything else is written at once: the page may be about to hand the table over.
    const isDescribed = fieldsNow().some(field => describesOptions(field, current[field.fieldId]))
    if (isDescribed && canWrite()) current = await withOptionIds(table, current)
    if (!canWrite()) {
      reportError({
        kind: 'permissionDenied',
        step: 'row/detail',
        message: t('common.operation.failed.label'),
      })
    } else if (rowId !== undefined) {
      await actions.updateCells(store.currentId(rowId), current, withCurrentIds(seen))
    } else {
      await actions.batch('insertRow', async together => {
        const added = await together.addRow(current)
        if (added.rowId) await together.moveRow({ rowId: added.rowId, toIndex: 0 })
      })
    }
  }

  const close = getRuntime().panels?.rowDetail?.({
    tableId: session.tableId,
    tableName: name,
    anchor,
    rowId,
    fields: fieldsNow(),
    getFields: fieldsNow,
    currentId: store.currentId,
    canEdit: canWrite,
    // With what formulas give, as the table shows it.
    values: Object.fromEntries(fieldsNow().map(({ fieldId }) => [fieldId, record?.[fieldId]])),
    canPrev: place > 0,
    canNext: place >= 0 && place < records.length - 1,
    onSubmit: (values, seen) => submit(values, seen).catch(ignore),
    registerEdit: finish => getRuntime().registerRecoveryEdit?.(session, finish),
    onCreateOption: (fieldId, option) => createOption(view, fieldId, option),
    ...(rowId !== undefined && {
      getValues: () => recordNow() ?? record!,
      subscribe(listener) {
        const ends = [store.subscribe(listener), table.subscribeCanEdit(listener)]
        return () => {
          for (const end of ends) end()
        }
      },
      onDelete: () => void actions.deleteRow(store.currentId(rowId)).catch(ignore),
      files: fieldId => watchCell(table, { rowId, fieldId }),
      loadHistory: page => handle.loadRowHistory(store.currentId(rowId), page),
      onNavigate(direction) {
        // In the order of the beginning: what was changed here may have moved the row, or taken it out of the view.
        const isShown = (each: GridRecord) =>
          findRow(store.snapshot().records, store.currentId(each.rowId)) >= 0
        const next =
          direction === 'prev'
            ? records.slice(0, place).findLast(isShown)
            : records.slice(place + 1).find(isShown)
        if (next) openRowDetail(table, anchor, next.rowId, onOpened)
      },
    }),
  })
  if (close) onOpened(close)
}
