import { watchTheme } from '../../../ui/theme.ts'
import { endsHold } from '../../../ui/touch/claimTouch.ts'
import {
  findRow,
  type GridField,
  type GridRecord,
  generateObjectId,
  type ViewColumn,
} from '../../core/index.ts'
import { subscribeCellImages } from '../cells/imageCache.ts'
import type { PopoverAnchor } from '../popovers/popoverAnchor.ts'
import { mostHeight, SIZE } from '../tokens.ts'
import { buildColumns, wrapsText } from './columns.ts'
import { createWidget, isShake, ROW_EDGE, type Widget } from './createWidget.ts'
import { dragRow } from './dragRow.ts'
import { textHeight } from './layouts/textLinks.ts'
import { openRowRoom } from './openRowIcon.ts'
import { gridTheme } from './theme.ts'

/** A cell by the ids of its row and field, which hold while rows and columns move. */
export interface CellPlace {
  rowId: string
  fieldId: string
}

/** A cell as the widget numbers it: row 0 is the header. */
interface CellAddress {
  col: number
  row: number
}

/** What the canvas shows. */
interface CanvasContent {
  fields: readonly GridField[]
  records: readonly GridRecord[]
  columns?: readonly ViewColumn[]
  isEditable: boolean
  rowHeights?: Readonly<Record<string, number>>
}

export interface CellPress extends CellPlace {
  kind: 'click' | 'dblclick'
  event: MouseEvent
  /** Relative to the cell. */
  x: number
  y: number
  /** Of the cell's own content. */
  width: number
  height: number
}

interface CanvasEvents {
  onPress(press: CellPress): void
  onHeaderPress(fieldId: string): void
  onAddField(): void
  onOpenRow(rowId: string): void
  /** The selected cell, or the first of them; null when there is none. */
  onSelect(cell: CellPlace | null): void
  onMoveColumn(fieldId: string, toIndex: number): void
  onMoveRow(rowId: string, toIndex: number): void
  onResizeColumn(fieldId: string, width: number): void
  onResizeRow(rowId: string, height: number): void
  /** The row under the pointer; null outside of them. */
  onHover(rowId: string | null): void
  /** Cells may have moved on the page. */
  onLayout(): void
}

/** The selected cells as places in the lists of records and fields, both ends included. */
export interface DataRange {
  minCol: number
  maxCol: number
  minRow: number
  maxRow: number
}

export type GridCanvas = ReturnType<typeof createGridCanvas>

/** The widget builds changed rows anew one by one. Beyond this many, a new list is faster. */
const MOST_UPDATES = 100

const EMPTY: CanvasContent = { fields: [], records: [], isEditable: false }

/** A view of a table on a canvas. It knows cells by ids: numbers of rows and columns hold only until the next change. */
export function createGridCanvas(
  container: HTMLElement,
  events: CanvasEvents,
  options: {
    maxRows?: number
    isStatic: boolean
    /** What there is to show by now. */
    read(): CanvasContent
    /** The id that a row or field has now: the server may name those that were made here. */
    currentId(id: string): string
  },
) {
  const { currentId } = options
  let content = EMPTY
  /** The ends of the selection, and the ids of its rows and columns. */
  let selected: { from: CellPlace; to: CellPlace; ids: readonly string[] } | null = null
  /** Where the keys begin while no cell is selected: at the row or column that was used last. */
  let start: Partial<CellPlace> = {}
  let isRestoring = false
  /** The id of the row below the others, which it keeps once something is stored there. */
  let emptyRow = generateObjectId()
  /** The row that somebody has begun there, until they select another one. */
  let begunRow: string | undefined
  /** The column to which Enter goes back: where somebody began to fill in the selected row with Tab, or has begun it. */
  let firstColumn: string | undefined
  /** What is dragged, as it was numbered at the start of the drag. */
  let dragged: { kind: 'column' | 'row'; id: string } | null = null

  container.style.height = `${SIZE.headerHeight}px`
  const widget: Widget = createWidget(container, {
    ...options,
    columns: buildColumns([], { isEditable: false }),
    fieldCount: () => content.fields.length,
    mayResizeRow: () => content.isEditable,
    rowHeights: () =>
      Object.entries(content.rowHeights ?? {}).map(([rowId, height]) => [rowOf(rowId), height]),
  })

  const fieldAt = (col: number) => content.fields[col] as GridField | undefined
  /** Row 0 of the widget is the header. */
  const recordAt = (row: number) => content.records[row - 1] as GridRecord | undefined
  function colOf(fieldId: string): number {
    const id = currentId(fieldId)
    return content.fields.findIndex(field => field.fieldId === id)
  }
  const isEmptyRow = (rowId: string) => rowId === emptyRow
  function rowOf(rowId: string): number {
    if (isEmptyRow(rowId)) return content.isEditable ? content.records.length + 1 : 0
    return findRow(content.records, currentId(rowId)) + 1
  }
  const rowIdAt = (row: number) => recordAt(row)?.rowId ?? emptyRow
  const isBegun = (rowId: string) => begunRow !== undefined && currentId(begunRow) === currentId(rowId)
  /** Behind a row that somebody has just begun comes the empty one, wherever the view has sorted it. */
  const rowBeforeNext = (rowId: string) => (isBegun(rowId) ? content.records.length : rowOf(rowId))
  const addressOf = ({ rowId, fieldId }: CellPlace): CellAddress => ({
    col: colOf(fieldId),
    row: rowOf(rowId),
  })

  function placeAt(col: number, row: number): CellPlace | null {
    const field = fieldAt(col)
    const record = recordAt(row)
    return field && record ? { rowId: record.rowId, fieldId: field.fieldId } : null
  }

  /** In pixels of the canvas; null when the cell isn't shown or lies under the header. */
  function rectOf(place: CellPlace) {
    const { col, row } = addressOf(place)
    if (col < 0 || row < 1) return null
    const isEmpty = isEmptyRow(place.rowId)
    const { left, top, width, height } = widget.getCellRelativeRect(col, isEmpty ? 0 : row)
    return { left, top: isEmpty ? container.clientHeight : top, width, height }
  }

  function range(): DataRange | null {
    if (!selected) return null
    const [from, to] = [addressOf(selected.from), addressOf(selected.to)]
    const [minCol, maxCol] = [Math.min(from.col, to.col), Math.max(from.col, to.col)]
    const [minRow, maxRow] = [Math.min(from.row, to.row) - 1, Math.max(from.row, to.row) - 1]
    return { minCol, maxCol, minRow, maxRow }
  }

  /** Whether several cells are selected. */
  const isRange = () => selected !== null && selected.ids.length > 2

  /** The ids of all rows and columns from one cell to another. */
  function idsBetween(a: CellAddress, b: CellAddress): string[] {
    const fields = content.fields.slice(Math.min(a.col, b.col), Math.max(a.col, b.col) + 1)
    const records = content.records.slice(Math.min(a.row, b.row) - 1, Math.max(a.row, b.row))
    return [...fields.map(field => field.fieldId), ...records.map(record => record.rowId)]
  }

  function noteSelection() {
    if (isRestoring) return
    const [first] = widget.getSelectedCellRanges()
    const from = first && placeAt(first.start.col, first.start.row)
    const to = first && placeAt(first.end.col, first.end.row)
    selected = from && to ? { from, to, ids: idsBetween(first.start, first.end) } : null
    if (selected) {
      start = {}
      if (!isBegun(selected.from.rowId)) begunRow = firstColumn = undefined
    }
    events.onSelect(selected?.from ?? null)
  }

  /** Scrolls to a row that has been added behind the others, unless somebody looks elsewhere. */
  function followEnd() {
    const isNear = widget.getBodyVisibleRowRange().rowEnd >= content.records.length - 1
    if (isNear) widget.scrollTop = widget.getAllRowsHeight()
  }

  /**
   * The widget keeps the numbers of the selected cells, which may be others by now. The selection ends when cells that
   * nobody selected have come between its ends, as when one of these is sorted elsewhere: the next key would clear them.
   */
  function restoreSelection() {
    if (!selected) return
    const [from, to] = [addressOf(selected.from), addressOf(selected.to)]
    const known = new Set(selected.ids.map(currentId))
    const isThere =
      [from, to].every(({ col, row }) => col >= 0 && row > 0) &&
      idsBetween(from, to).every(id => known.has(id))
    if (isThere && isEmptyRow(selected.from.rowId)) return followEnd()
    const [shown] = widget.getSelectedCellRanges()
    // Selecting scrolls to the last cell and back, which would take longer than all else that an answer of the server does.
    if (isThere && shown && isSameCell(shown.start, from) && isSameCell(shown.end, to)) return
    isRestoring = true
    if (isThere) widget.selectCells([{ start: from, end: to }])
    else widget.clearSelected()
    isRestoring = false
    if (isThere) return
    start = selected.from
    selected = null
    events.onSelect(null)
  }

  /** The canvas is as high as its rows, up to a limit. */
  function fitHeight() {
    const height = `${Math.min(widget.getAllRowsHeight(), mostHeight(options.maxRows))}px`
    if (container.style.height === height) return
    container.style.height = height
    widget.resize()
  }

  /** Draws the rows that have changed, or all of them when some have come, gone or moved. */
  function drawRecords(previous: readonly GridRecord[]) {
    const { records } = content
    const changed = records.flatMap((record, place) => (record === previous[place] ? [] : place))
    const isInPlace =
      records.length === previous.length &&
      changed.length <= MOST_UPDATES &&
      changed.every(place => currentId(previous[place].rowId) === records[place].rowId)
    if (!isInPlace) return widget.setRecords([...records])
    const updated = changed.map(place => records[place])
    widget.updateRecords(updated, changed)
  }

  function rebuild() {
    const { scrollLeft, scrollTop } = widget
    const { fields, columns, isEditable } = content
    widget.updateColumns(
      buildColumns(fields, { isEditable, columns, hideAddColumn: options.isStatic }) as never,
    )
    widget.setRecords([...content.records])
    widget.scrollLeft = scrollLeft
    widget.scrollTop = scrollTop
  }

  function selectStart() {
    const { fields, records, isEditable } = content
    if (selected || !fields.length) return
    const col = start.fieldId === undefined ? -1 : colOf(start.fieldId)
    const row = start.rowId === undefined ? 0 : rowOf(start.rowId)
    const firstCol = widget.getBodyVisibleColRange().colStart
    const firstRow = widget.getBodyVisibleRowRange().rowStart
    if (records.length) widget.selectCell(col < 0 ? firstCol : col, row || firstRow, false, false, false)
    else if (isEditable) select({ rowId: emptyRow, fieldId: fields[Math.max(col, 0)].fieldId })
  }

  function select(place: CellPlace) {
    const { col, row } = addressOf(place)
    if (col < 0 || row < 1) return
    if (!isEmptyRow(place.rowId)) return widget.selectCell(col, row)
    // The widget has no such row.
    widget.clearSelected()
    widget._makeVisibleCell(col, content.records.length)
    selected = { from: place, to: place, ids: [place.fieldId] }
    begunRow = firstColumn = undefined
    events.onSelect(place)
  }

  /** Shows what there is by now. */
  function paint() {
    const before = content
    const next = options.read()
    content = next
    // Whoever takes back the row that they have just begun, or deletes the last one, goes on in the empty one.
    const left = selected && next.isEditable && !rowOf(selected.from.rowId) ? selected.from : null
    const isReplaced =
      left && (isBegun(left.rowId) || left.rowId === before.records[next.records.length]?.rowId)
    if (isReplaced) selected = null
    const isSameLayout =
      before.fields === next.fields &&
      before.isEditable === next.isEditable &&
      before.rowHeights === next.rowHeights &&
      isSameWidths(before.columns, next.columns)
    const isMoved = !isSameLayout || before.records !== next.records
    if (!isSameLayout) rebuild()
    else if (isMoved) drawRecords(before.records)
    fitHeight()
    if (isMoved) restoreSelection()
    if (isReplaced) select({ ...left, rowId: emptyRow })
    events.onLayout()
  }

  const roomTaken = (col: number) => (col === 0 && !options.isStatic ? openRowRoom() : 0)

  /** Makes a row as high as its texts. */
  function fitRow(record: GridRecord) {
    const heights = content.fields.map((field, col) =>
      wrapsText(field)
        ? textHeight(String(record[field.fieldId] ?? ''), widget.getColWidth(col) - roomTaken(col))
        : 0,
    )
    events.onResizeRow(record.rowId, Math.max(SIZE.rowHeight, ...heights))
  }

  const { EVENT_TYPE } = widget.constructor as unknown as { EVENT_TYPE: Record<string, string> }
  const on = (type: string, listener: (event: never) => void) =>
    widget.on(EVENT_TYPE[type] as never, listener as never)

  interface CellEvent extends CellAddress {
    event?: MouseEvent
  }
  /** The row whose lower edge is at a height of a cell; undefined away from edges and where nothing can be resized. */
  function edgeAt(row: number, y: number, height: number): GridRecord | undefined {
    const edge = y < ROW_EDGE ? row - 1 : height - y < ROW_EDGE ? row : 0
    return edge > 0 && widget._canResizeRow(0, edge) ? recordAt(edge) : undefined
  }

  /** The cell at a point of the page. */
  function addressUnder({ clientX, clientY }: MouseEvent): CellAddress {
    const box = container.getBoundingClientRect()
    return widget.getCellAtRelativePosition(clientX - box.left, clientY - box.top)
  }
  function cellUnder(event: MouseEvent): CellPlace | null {
    const { col, row } = addressUnder(event)
    return placeAt(col, row)
  }

  /** The last two presses, with the cells that they met: what a press stores may sort other rows under the pointer. */
  let presses: { met: CellPlace | null; event: PointerEvent }[] = []
  const notePress = (event: PointerEvent) => {
    presses = [{ met: cellUnder(event), event }, ...presses.slice(0, 1)]
  }
  container.addEventListener('pointerdown', notePress, true)

  const pressed = () => presses[0]?.met ?? null
  /** The cell that the first press of a double click met, unless that press fell on a text or panel over the canvas. */
  function pressedTwice() {
    const [last, first = last] = presses
    return (isShake(first.event, last.event) ? first : last).met
  }

  const press = (kind: CellPress['kind']) => (cell: CellEvent) => {
    const { col, row, event } = cell
    if (event && endsHold(event)) return
    if (row === 0 && kind === 'click') {
      const field = fieldAt(col)
      if (field) events.onHeaderPress(field.fieldId)
      else events.onAddField()
    }
    const place = placeAt(col, row) && (kind === 'click' ? pressed() : pressedTwice())
    if (!place || !event) return
    const box = container.getBoundingClientRect()
    const { left, top, width, height } = widget.getCellRelativeRect(col, row)
    const [x, y] = [event.clientX - box.left - left, event.clientY - box.top - top]
    const resized = kind === 'dblclick' && edgeAt(row, y, height)
    const ownWidth = width - roomTaken(col)
    if (resized) fitRow(resized)
    else if (ownWidth < width && x > ownWidth - SIZE.paddingL) {
      if (kind === 'click') events.onOpenRow(place.rowId)
    } else events.onPress({ ...place, kind, event, width: ownWidth, height, x, y })
  }
  on('CLICK_CELL', press('click'))
  // To the widget, two clicks are none when the first one has changed the rows.
  container.addEventListener('dblclick', event => press('dblclick')({ ...addressUnder(event), event }))
  on('SELECTED_CHANGED', noteSelection)
  // A range that shrinks to the cell at its end is no change to the widget.
  on('SELECTED_CELL', () => {
    if (isRange()) noteSelection()
  })
  on('SELECTED_CLEAR', noteSelection)
  on('MOUSEENTER_CELL', ({ row }: CellEvent) => events.onHover(recordAt(row)?.rowId ?? null))
  on('SCROLL', events.onLayout)
  on('RESIZE_COLUMN_END', ({ col, colWidths }: { col: number; colWidths: number[] }) => {
    const field = fieldAt(col)
    if (field) events.onResizeColumn(field.fieldId, Math.round(colWidths[col]))
    events.onLayout()
  })
  on('RESIZE_ROW_END', ({ row, rowHeight }: { row: number; rowHeight: number }) => {
    const record = recordAt(row)
    if (record) events.onResizeRow(record.rowId, Math.round(rowHeight))
    fitHeight()
    events.onLayout()
  })
  on('CHANGE_HEADER_POSITION_START', ({ col, row }: CellEvent) => {
    // A row's drag has named it already.
    if (row === 0) dragged = { kind: 'column', id: fieldAt(col)?.fieldId ?? '' }
  })
  on('CHANGE_HEADER_POSITION', ({ target }: { target: { col: number; row: number } }) => {
    const moved = dragged
    dragged = null
    if (moved?.kind === 'row' && recordAt(target.row)) events.onMoveRow(moved.id, target.row - 1)
    const replaced = fieldAt(target.col)
    const isElsewhere = replaced && !replaced.isPrimary && replaced.fieldId !== moved?.id
    if (moved?.kind === 'column' && isElsewhere) events.onMoveColumn(moved.id, target.col)
  })

  // The texts and editors of cells stand beside the container, and the empty row below it.
  container.closest<HTMLElement>('.grid-table')!.addEventListener('wheel', stayOnPage, { passive: false })

  let isRedrawAsked = false
  const endImages = subscribeCellImages(() => {
    if (isRedrawAsked) return
    isRedrawAsked = true
    requestAnimationFrame(() => {
      isRedrawAsked = false
      if (!widget.isReleased) widget.renderWithRecreateCells()
    })
  })
  const onResize = () => {
    fitHeight()
    events.onLayout()
  }
  addEventListener('resize', onResize)
  const endTheme = watchTheme(() => {
    widget.updateTheme(gridTheme() as never)
    rebuild()
  })

  return {
    widget,
    paint,
    redraw: () => widget.renderWithRecreateCells(),
    rectOf,
    range,
    isRange,
    selected: () => selected?.from ?? null,
    /** Whether it is the row below the others, in which nothing is stored yet. */
    isEmptyRow,
    /** The id of that row. */
    emptyRow: () => emptyRow,
    /** Gives the table another empty row: something is stored in the one that it had. */
    addEmptyRow() {
      const place = selected && isEmptyRow(selected.from.rowId) ? selected.from : null
      emptyRow = generateObjectId()
      if (!place) return
      begunRow = place.rowId
      firstColumn = place.fieldId
      // React would paint the new row only after this key, which may lead on from there.
      selected = null
      paint()
      select(rowOf(place.rowId) ? place : { ...place, rowId: emptyRow })
    },
    /**
     * Somebody has pasted into these rows. A single one goes on with Tab as if it had been typed. Below the last row, the empty one
     * stays selected for the next paste.
     */
    notePasted(rowIds: readonly string[]) {
      if (!selected) return
      if (rowIds.length > 1) begunRow = firstColumn = undefined
      else {
        if (isEmptyRow(selected.from.rowId)) begunRow = rowIds[0]
        firstColumn ??= selected.from.fieldId
      }
    },
    select,
    /** Moves the selection by so many columns and rows, or its far end; `isFar` goes to the edge of the table. */
    step(columns: number, rows: number, isExtending = false, isFar = false) {
      if (!selected) return selectStart()
      const { fields, records, isEditable } = content
      const origin = addressOf(isExtending ? selected.to : selected.from)
      if (rows > 0 && !isExtending) origin.row = rowBeforeNext(selected.from.rowId)
      const far = isFar ? Number.MAX_SAFE_INTEGER : 1
      const reachesNew = isEditable && !isExtending && !(isFar && rows)
      const to = {
        col: clamp(origin.col + columns * far, 0, fields.length - 1),
        row: clamp(origin.row + rows * far, 1, records.length + (reachesNew ? 1 : 0)),
      }
      if (!isExtending) return select({ rowId: rowIdAt(to.row), fieldId: fields[to.col].fieldId })
      widget.selectCells([{ start: addressOf(selected.from), end: to }])
      noteSelection()
    },
    /** Goes down after an entry. The next row begins in the same column as this one, as in a spreadsheet. */
    stepDown() {
      if (!selected) return selectStart()
      const { rowId, fieldId } = selected.from
      select({ rowId: rowIdAt(rowBeforeNext(rowId) + 1), fieldId: firstColumn ?? fieldId })
    },
    /**
     * Selects the next cell, or the one before it, also in another row. False beyond the last and the first one. Enter leads back
     * to a cell only after an entry there: whoever passes the names with Tab fills in the column beside them.
     */
    stepInOrder(by: 1 | -1, isEntry = false): boolean {
      if (!selected) return false
      const { fields, records, isEditable } = content
      const { fieldId } = selected.from
      // Whoever has taken back what they pasted goes on in the empty row.
      const pasted = isEmptyRow(selected.from.rowId) && begunRow
      const from = pasted && rowOf(pasted) ? pasted : selected.from.rowId
      const { col, row } = addressOf({ rowId: from, fieldId })
      const rowCount = records.length + (isEditable ? 1 : 0)
      const isNextRow = col + by === fields.length
      const at = ((isNextRow ? rowBeforeNext(from) : row) - 1) * fields.length + col + by
      if (at < 0 || at >= rowCount * fields.length) return false
      const first = firstColumn ?? (isEntry ? fieldId : undefined)
      const rowId = rowIdAt(Math.floor(at / fields.length) + 1)
      select({ rowId, fieldId: fields[at % fields.length].fieldId })
      if (fields[col + by]) firstColumn = first
      return true
    },
    /** Selects the cell at which the keys begin, unless one is selected. */
    selectStart,
    /**
     * Lets the keys begin at a row or column that somebody has used. None of its cells is selected: nobody has chosen one,
     * and the next letter would replace its text. A cell that was selected elsewhere isn't any more.
     */
    startAt(place: Partial<CellPlace>) {
      start = place
      const { rowId, fieldId } = { ...selected?.from, ...place }
      if (!selected || (selected.from.rowId === rowId && selected.from.fieldId === fieldId)) return
      widget.clearSelected()
      noteSelection()
    },
    cellUnder,
    pressed,
    /** Clears the selection without telling. The keys begin where it was. */
    unselect() {
      if (selected) start = selected.from
      selected = null
      begunRow = firstColumn = undefined
      isRestoring = true
      widget.clearSelected()
      isRestoring = false
    },
    selectAll() {
      const [col, row] = [content.fields.length - 1, content.records.length]
      if (col < 0 || !row) return
      widget.selectCells([{ start: { col: 0, row: 1 }, end: { col, row } }])
      noteSelection()
    },
    /** Drags a row from a handle beside the table. */
    startRowDrag(rowId: string, event: PointerEvent) {
      const row = rowOf(rowId)
      if (row < 1) return
      dragged = { kind: 'row', id: rowId }
      dragRow(widget, container, row, event)
    },
    /** Scrolls to a new column. The last one comes with the "+" behind it. */
    showColumn(fieldId: string) {
      const col = colOf(fieldId)
      const isLast = col === content.fields.length - 1
      // `scrollToCol` would put it at the left edge, and hide the names of the rows.
      if (col >= 0) widget._makeVisibleCell(isLast ? col + 1 : col, 0)
    },
    /** The header of a column, or without one that of the column in which fields are added. */
    headerAnchor(fieldId?: string): PopoverAnchor {
      return {
        el: container,
        rect() {
          const col = fieldId === undefined ? content.fields.length : colOf(fieldId)
          if (col < 0 || !container.isConnected) return null
          const box = container.getBoundingClientRect()
          const { left, top, width, height } = widget.getCellRelativeRect(col, 0)
          const x = Math.min(Math.max(box.left + left, box.left), box.right)
          return { x, y: box.top + top, width: Math.min(width, box.right - x), height }
        },
      }
    },
    /** A place for popovers that follows the cell. */
    anchorOf(cell: () => CellPlace | null): PopoverAnchor {
      return {
        el: container,
        rect() {
          const place = cell()
          const rect = place && container.isConnected ? rectOf(place) : null
          const box = container.getBoundingClientRect()
          return (
            rect && { x: box.left + rect.left, y: box.top + rect.top, width: rect.width, height: rect.height }
          )
        },
      }
    },
    dispose() {
      removeEventListener('resize', onResize)
      endImages()
      endTheme()
      // VTable waits for a long press, and fails when its table is gone by then.
      clearTimeout(widget.eventManager.touchSetTimeout)
      widget.release()
    },
  }
}

/** Sideways, the wheel leaves the page through the browser's history where nothing is left to scroll. */
function stayOnPage(event: WheelEvent) {
  if (Math.abs(event.deltaX) > Math.abs(event.deltaY)) event.preventDefault()
}

const isSameCell = (a: CellAddress, b: CellAddress) => a.col === b.col && a.row === b.row

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high)

function isSameWidths(a: readonly ViewColumn[] = [], b: readonly ViewColumn[] = []): boolean {
  if (a === b) return true
  const widths = new Map(a.map(column => [column.fieldId, column.width]))
  return a.length === b.length && b.every(column => widths.get(column.fieldId) === column.width)
}
