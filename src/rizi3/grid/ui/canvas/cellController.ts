import { createEmitter } from '../../../../common/createEmitter.ts'
import { listenToPage } from '../../../../common/listenToPage.ts'
import { holdsWords } from '../../../editing/content/holdsWords.ts'
import { focusedElement } from '../../../ui/controls/focusedElement.ts'
import { personColor } from '../../../ui/controls/personColor.ts'
import {
  type Cells,
  type CellValue,
  findRow,
  type GridSession,
  generateObjectId,
  getRuntime,
  isReadonlyField,
  specOf,
  valueToText,
} from '../../core/index.ts'
import { findLinkSpans } from '../cells/links.ts'
import { endPersonHover } from '../cells/persons.ts'
import { copyCells, pasteCells } from '../clipboard/clipboardEvents.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { ClosePanel } from '../runtimeHooks.ts'
import type { TableView } from '../surface/tableView.ts'
import { isCoarsePointer, SIZE } from '../tokens.ts'
import { decideCellClick } from './cellClick.ts'
import { createCellInput } from './cellInput.ts'
import { pressedLink } from './cellLinks.ts'
import { clearCells } from './clearCells.ts'
import { wrapsText } from './columns.ts'
import { cellAt, commitCell } from './commitCell.ts'
import type { LeaveKey } from './createTextEditor.ts'
import { type CellPlace, type CellPress, createGridCanvas, type DataRange } from './gridCanvas.ts'
import { pressGridKey } from './gridKeys.ts'
import { createLayoutCounter } from './layoutCounter.ts'
import { isTextCut } from './layouts/textLinks.ts'
import {
  addFiles,
  hasValueInput,
  openAddField,
  openFieldMenu,
  openRowDetail,
  openRowMenu,
  openValueInput,
  type Table,
} from './panelRequests.ts'
import { inputModeOf, isTyped, parseTyped, takesText, typedText } from './typedValue.ts'
import { watchRowMenu } from './watchRowMenu.ts'

export interface CellControllerState {
  /** The cell whose value is chosen in a panel, with what somebody typed to open it. */
  chosen: (CellPlace & { typed?: string }) | null
  /** The cell whose whole text is shown. */
  unfolded: CellPlace | null
  /** The cell whose text is edited with its links. */
  linked: CellPlace | null
  /** A text is typed into a cell. */
  isEditing: boolean
  /** The row under the pointer. */
  hovered: string | null
}

interface CellControllerOptions {
  session: GridSession
  view: TableView
  /** Where the canvas goes. */
  container: HTMLElement
  /** Lies over the canvas and holds the text field. */
  layer: HTMLElement
  maxRows?: number
  isStatic: boolean
  /** Tells others which cell is selected. */
  sharesSelection: boolean
}

export type CellController = ReturnType<typeof createCellController>

const NOTHING: CellControllerState = {
  chosen: null,
  unfolded: null,
  linked: null,
  isEditing: false,
  hovered: null,
}

/** Failures are told where they happen. */
const ignore = () => {}

const isSame = (a: CellPlace | null | undefined, b: CellPlace) =>
  a?.rowId === b.rowId && a.fieldId === b.fieldId

/** Clears the selection of the table that has one. At most one on the page has selected cells. */
let leaveSelected: (() => void) | undefined

/** What people do to the cells of one table on a canvas: with mouse, fingers, keys, clipboard and dropped files. */
export function createCellController(options: CellControllerOptions) {
  const { session, view, container, layer, isStatic, sharesSelection } = options
  const { store, actions } = view
  const changes = createEmitter()
  const layout = createLayoutCounter()
  let state = NOTHING
  let isEditable = false
  let lastPressed: CellPlace | null = null
  /** At most one panel of the host is open. */
  let closePanel: ClosePanel | undefined

  const table: Table = {
    session,
    view,
    canEdit: () => isEditable && session.canWrite(),
    subscribeCanEdit: changes.subscribe,
  }

  function update(next: Partial<CellControllerState>) {
    const before = state
    if (Object.entries(next).every(([key, value]) => before[key as keyof CellControllerState] === value))
      return
    state = { ...before, ...next }
    const isBusy = ({ isEditing, linked }: CellControllerState) => isEditing || linked !== null
    if (isBusy(before) !== isBusy(state)) getRuntime().onEditingChange?.(isBusy(state))
    changes.emit()
  }

  function show(close?: ClosePanel) {
    if (closePanel !== close) closePanel?.()
    closePanel = close
  }

  /** Stores a value. In the empty row below the others, it makes a row; false where there are too many. */
  function commit(place: CellPlace, value: CellValue, seen?: CellValue): boolean {
    const cell = cellAt(store, place)
    if (cell && grid.isEmptyRow(place.rowId)) {
      return makeRow(place.rowId, { [cell.field.fieldId]: value })
    }
    store.keepShown([place.rowId])
    void commitCell(view, place, value, seen).catch(ignore)
    return true
  }

  /** Whoever changes cells goes on there, also where the new values would take their rows elsewhere. */
  function keepRows({ minRow, maxRow }: DataRange) {
    const { records } = store.snapshot()
    store.keepShown(records.slice(minRow, maxRow + 1).map(({ rowId }) => rowId))
  }

  function textOf(place: CellPlace): string | null {
    const cell = cellAt(store, place)
    const isWritable = isEditable && cell !== null && !isReadonlyField(cell.field) && takesText(cell.field)
    return isWritable ? typedText(cell.record?.[cell.field.fieldId], cell.field) : null
  }

  function openDetail(rowId: string) {
    lastPressed = null
    grid.startAt({ rowId })
    update({ unfolded: null })
    // The focus comes back here: the button beside the row may be gone by then.
    input.focus()
    openRowDetail(table, elementAnchor(container), rowId, show)
  }

  /** Selects a new column: as in a new row, what is typed next belongs to it. */
  const showAdded = (fieldId: string) =>
    requestAnimationFrame(() => {
      grid.showColumn(fieldId)
      grid.startAt({ fieldId })
      grid.selectStart()
    })

  const grid = createGridCanvas(
    container,
    {
      onPress,
      onHeaderPress(fieldId) {
        if (!table.canEdit()) return
        grid.startAt({ fieldId })
        input.focus()
        show(openFieldMenu(table, fieldId, grid.headerAnchor(fieldId), showAdded))
      },
      onAddField() {
        if (!table.canEdit()) return
        input.focus()
        show(openAddField(table, grid.headerAnchor(), showAdded))
      },
      onOpenRow: openDetail,
      onSelect,
      onMoveColumn(fieldId, toIndex) {
        const { fields: shown, allFields = shown } = store.snapshot()
        const order = shown.filter(field => field.fieldId !== fieldId)
        order.splice(toIndex, 0, shown.find(field => field.fieldId === fieldId)!)
        const isShown = new Set(shown)
        const columnOrder = allFields.map(field => (isShown.has(field) ? order.shift()! : field).fieldId)
        void view.change({ columnOrder }).catch(ignore)
      },
      onMoveRow: (rowId, toIndex) => void actions.moveRow({ rowId, toIndex }).catch(ignore),
      onResizeColumn: (fieldId, width) => void view.change({ columns: [{ fieldId, width }] }).catch(ignore),
      onResizeRow: (rowId, height) => view.preferences.patch({ rowHeights: { [rowId]: height } }),
      onHover: hovered => update({ hovered }),
      onLayout() {
        input.position()
        endPersonHover()
        layout.raise()
      },
    },
    {
      maxRows: options.maxRows,
      isStatic,
      currentId: store.currentId,
      read() {
        const { fields, records } = store.snapshot()
        const { rowHeights } = view.preferences.get()
        return { fields, records, columns: store.getColumns(), isEditable, rowHeights }
      },
    },
  )
  const input = createCellInput({
    layer,
    rectOf: grid.rectOf,
    isEmptyRow: grid.isEmptyRow,
    textOf,
    onLetters(place, typed) {
      const cell = cellAt(store, place)
      const isSearched = cell && ['select', 'person'].includes(specOf(cell.field.uidt).input ?? '')
      if (isSearched && !hasValueInput(cell.field)) edit(place, typed)
    },
    inputModeOf(place) {
      const cell = cellAt(store, place)
      return cell ? inputModeOf(cell.field) : 'text'
    },
    labelOf(place) {
      const cell = cellAt(store, place)
      if (!cell) return ''
      const { field, record } = cell
      const [first] = store.snapshot().fields
      const rowName = field === first ? '' : valueToText(record?.[first.fieldId], first)
      return [rowName, field.name, valueToText(record?.[field.fieldId], field)].filter(Boolean).join(', ')
    },
    commit(place, text, seed) {
      const cell = cellAt(store, place)
      const value = cell ? parseTyped(text, cell.field) : null
      return value !== undefined && session.canWrite() && commit(place, value, seed || null)
    },
    onEditingChange: isEditing => update({ isEditing }),
  })

  function onSelect(cell: CellPlace | null) {
    if (!cell || !isSame(state.unfolded, cell)) update({ unfolded: null })
    update({ linked: null })
    // Whoever comes back to a cell selects it first: what they type then replaces its text.
    if (!cell || !isSame(lastPressed, cell) || grid.isRange()) lastPressed = null
    const isFree = input.moveTo(cell)
    // Nobody leaves a cell whose text can't be stored: what is typed next would still go there.
    if (!isFree && cell) return grid.select(input.edited()!)
    if (cell) {
      if (leaveSelected !== leave) leaveSelected?.()
      leaveSelected = leave
    }
    // Others see where people write, not where they read.
    share(isEditable && cell && !grid.isEmptyRow(cell.rowId) ? cell : null)
  }

  /** Tells others which cell is selected, and this person's other windows whose selection it is. */
  function share(focusCell: CellPlace | null) {
    if (!sharesSelection) return
    const { currentUserId } = getRuntime()
    const color = currentUserId && personColor(currentUserId)
    session.sendCursor({
      focusCell,
      selection: { clientId: session.clientId },
      ...(color && { color }),
    })
  }

  function leave() {
    lastPressed = null
    input.moveTo(null)
    grid.unselect()
    share(null)
  }

  /** Writes what was typed while the host had stopped the table. */
  function finishLeftEdit() {
    if (session.canWrite() && input.isLeft()) input.finish()
  }

  /** Opens the editor that the cell's kind has. A list is searched for what was typed. */
  function edit(place: CellPlace, typed?: string) {
    const cell = cellAt(store, place)
    if (!cell || isStatic) return
    if (hasValueInput(cell.field)) {
      // The host's panels ask for a row.
      if (grid.isEmptyRow(place.rowId)) return
      input.focus()
      return show(
        openValueInput(
          table,
          place,
          grid.anchorOf(() => place),
        ),
      )
    }
    if (!isEditable || isReadonlyField(cell.field)) return
    // On a phone, most names are longer than their cell.
    const takesLines = isSame(state.unfolded, place) && !cell.field.isPrimary
    update({ unfolded: null })
    if (showsLinks(cell)) update({ linked: place })
    else if (isTyped(cell.field)) input.begin(place, takesLines)
    else if (specOf(cell.field.uidt).input === 'checkbox') toggle(place)
    else update({ chosen: { ...place, typed } })
  }

  /** Links are shown while their text is edited, except where fingers would hit them and in the names of rows. */
  function showsLinks({ field, record }: NonNullable<ReturnType<typeof cellAt>>): boolean {
    if (!wrapsText(field) || field.isPrimary || isCoarsePointer()) return false
    return findLinkSpans(String(record?.[field.fieldId] ?? '')).length > 0
  }

  function toggle(place: CellPlace) {
    const cell = cellAt(store, place)
    if (!isEditable || !cell || isReadonlyField(cell.field)) return
    const value = cell.record?.[cell.field.fieldId]
    commit(place, !(value === true || value === 'true'))
  }

  function onPress(press: CellPress) {
    const place = { rowId: press.rowId, fieldId: press.fieldId }
    const cell = cellAt(store, place)
    if (!cell) return
    // The second press of a double click may have selected another row.
    if (press.kind === 'dblclick' && !isSame(grid.selected(), place)) grid.select(place)
    // A click with Shift selects the cells up to there.
    if (grid.isRange()) return input.focus()
    store.leaveKept(place.rowId)
    const { field, record } = cell
    const value = record?.[field.fieldId]
    const { input: kind } = specOf(field.uidt)
    const isCellEditable = isEditable && !isReadonlyField(field)
    const link = press.kind === 'click' && pressedLink(press, field, value, isCellEditable)
    if (link) {
      input.focus()
      return getRuntime().openLink?.(link)
    }
    const decision = decideCellClick({
      event: press.kind,
      kind,
      isSecondClick: isSame(lastPressed, place),
      isBusy: [state.chosen, state.linked, input.edited()].some(busy => isSame(busy, place)),
      isTouched: isCoarsePointer(),
      isOnBox: press.x < 2 * SIZE.paddingL + SIZE.checkbox,
      readOnly: !isCellEditable,
      viaPanel: !isTyped(field),
      textTruncated: typeof value === 'string' && isTextCut(value, press.width, press.height),
    })
    lastPressed = place
    if (kind === 'attachment' && press.kind === 'click') return edit(place)
    if (decision === 'toggle' && press.kind === 'click') {
      toggle(place)
      input.focus()
    } else if (decision === 'edit' || decision === 'panel' || decision === 'editText') edit(place)
    else if (decision !== 'noop') {
      if (decision === 'previewText' || decision === 'expandText') update({ unfolded: place })
      input.focus()
    }
  }

  /** Adds a row below another one, else behind the last. False where there are too many rows. */
  function makeRow(rowId: string, cells: Cells = {}, below?: string): boolean {
    const toIndex = below === undefined ? -1 : findRow(store.snapshot().records, below) + 1
    const adding = actions.batch('addRow', async together => {
      const added = together.addRow({ ...view.newRow(), ...cells }, rowId)
      // `moveRow` moves only rows that the view shows.
      store.keepShown([rowId])
      if (toIndex > 0) await together.moveRow({ rowId, toIndex })
      await added
    })
    adding.catch(ignore)
    const isMade = store.getRecord(rowId) !== undefined
    if (isMade && grid.isEmptyRow(rowId)) grid.addEmptyRow()
    return isMade
  }

  /** Adds a row and selects it at once: what is typed next belongs to it. */
  function addRow(below?: string) {
    // Undo takes back the row before what was typed elsewhere. A text that its cell can't hold has to be corrected first.
    if (!input.finish()) return input.focus()
    const rowId = below === undefined ? grid.emptyRow() : generateObjectId()
    const [first] = store.snapshot().fields
    const place = first && { rowId, fieldId: first.fieldId }
    // A row behind the others begins as one that is typed there.
    if (place && below === undefined) grid.select(place)
    if (!makeRow(rowId, {}, below) || !place) return
    grid.paint()
    grid.select(place)
    input.focus()
  }

  /** Closes what shows a cell in full or edits it. What it holds is written as it goes. */
  const closeEditors = () => update({ chosen: null, linked: null, unfolded: null })

  function clearSelected() {
    const range = grid.range()
    if (!isEditable || !range) return
    keepRows(range)
    void clearCells(view, range).catch(ignore)
  }

  /** Uploads files into a cell, and shows how far they are. False when the cell can't hold any. */
  function uploadInto(place: CellPlace, files: readonly File[]): boolean {
    const isTaken = !grid.isEmptyRow(place.rowId) && addFiles(table, place, files)
    if (isTaken && table.canEdit()) edit(place)
    return isTaken
  }

  /** The Tab key moves the focus right now. */
  let isTabbing = false
  function noteTab({ key }: KeyboardEvent) {
    if (key !== 'Tab') return
    isTabbing = true
    // The browser moves the focus within the same task.
    setTimeout(() => {
      isTabbing = false
    })
  }
  // Whatever else gives the table the focus, such as a panel that closes, selects nothing: the next letter would replace it.
  input.element.addEventListener('focus', () => isTabbing && grid.selectStart())
  // A press gives the focus to the widget's element, where keys do nothing. Only a click would take it from there, no drag.
  grid.widget.getElement().addEventListener('focus', input.focus)

  function leaveByClick(event: Event) {
    const [target] = event.composedPath() as Element[]
    // Each group of a database is a table of its own. `onPress` tells which row was clicked there.
    const table = target.closest('.grid-table')
    const isHere = table?.closest('.grid-surface') === container.closest('.grid-surface')
    if (isHere || target.closest('.grid-popover')) return
    lastPressed = null
    store.leaveKept()
  }

  const endings = [
    listenToPage('keydown', noteTab, true),
    // Whoever comes back from elsewhere selects first, also the cell that they had pressed last.
    listenToPage('blur', () => {
      lastPressed = null
    }),
    listenToPage('click', leaveByClick, true),
    watchRowMenu(container, point => {
      const place = grid.pressed()
      if (!place || !table.canEdit() || !getRuntime().panels?.rowMenu) return undefined
      const range = grid.range()
      const { records: shown } = store.snapshot()
      const selected = range ? shown.slice(range.minRow, range.maxRow + 1).map(each => each.rowId) : []
      const rowIds = selected.includes(place.rowId) ? selected : [place.rowId]
      const { clientX: x, clientY: y } = point
      const anchor = { el: container, rect: () => ({ x, y, width: 0, height: 0 }) }
      const onOpenDetail = rowIds.length === 1 ? () => openDetail(place.rowId) : undefined
      return () => {
        input.focus()
        show(openRowMenu(table, anchor, rowIds, onOpenDetail))
      }
    }),
    session.subscribeCanWrite(finishLeftEdit),
    session.subscribeCanWrite(changes.emit),
    getRuntime().subscribeLifecycle?.(finishLeftEdit),
  ]

  return {
    grid,
    layout,
    get: () => state,
    subscribe: changes.subscribe,
    /** The cell that a text is typed into. */
    edited: input.edited,
    /** Shows what there is by now. */
    paint(mayEdit: boolean) {
      const couldEdit = isEditable
      isEditable = mayEdit
      grid.paint()
      input.label()
      if (isEditable !== couldEdit) changes.emit()
    },
    textOf,
    commit,
    edit,
    addRow,
    openDetail,
    focus: input.focus,
    closeEditors,
    /** Closes the editor over a cell. Tab leads on from there, and so does Enter where letters opened the editor. */
    leaveEditor(key?: LeaveKey) {
      const isTyped = state.chosen?.typed !== undefined
      closeEditors()
      input.focus()
      // The press that closes an editor opens none.
      if (key === 'Escape') lastPressed = null
      if (!key || key === 'Escape') return
      if (key === 'Enter' && isTyped) grid.stepDown()
      else if (key === 'Tab') grid.stepInOrder(1, isTyped)
      else if (key === 'Shift+Tab') grid.stepInOrder(-1, isTyped)
      input.reveal()
    },
    /** Edits a cell once somebody has pressed its text for the second time. */
    pressText(place: CellPlace) {
      if (isSame(lastPressed, place)) return edit(place)
      lastPressed = place
      input.focus()
    },
    closeText: () => update({ unfolded: null }),
    leaveRow: () => update({ hovered: null }),
    /** Stores what is typed right now. False when that isn't possible. */
    finish: input.finish,

    onKeyDown(event: KeyboardEvent) {
      if (event.target !== input.element || event.isComposing || event.keyCode === 229) return
      if (event.key === 'Escape' && state.unfolded && !input.edited()) {
        event.preventDefault()
        return update({ unfolded: null })
      }
      const isTypedAt = (place: CellPlace) => textOf(place) !== null && isTyped(cellAt(store, place)!.field)
      const wasEdited = input.edited() !== null
      if (pressGridKey(event, grid, input, { edit, isTyped: isTypedAt, clear: clearSelected })) {
        event.preventDefault()
        input.reveal()
        // A phone shows its keyboard only for cells that are edited. Whoever types a list goes on.
        const next = wasEdited && event.key === 'Enter' && isCoarsePointer() ? grid.selected() : null
        if (next && isTypedAt(next) && !textOf(next)) input.begin(next)
      } else if (event.key === 'Escape') {
        // The next keys belong to the page, and no cell may look as if they were its own.
        leave()
        input.element.blur()
      }
    },

    /** Copies, cuts or pastes the selected cells. The text of an open editor is its own. */
    onClipboard(event: ClipboardEvent) {
      const data = event.clipboardData
      if (event.target !== input.element || input.edited() || !data) return
      // Also without a selection: the browser would paste into the invisible text field, and scroll to it.
      if (event.type === 'paste') event.preventDefault()
      const range = grid.range()
      if (!range) return
      const place = grid.selected()
      if (event.type === 'paste') {
        if (place && data.files.length && !holdsWords(event) && uploadInto(place, [...data.files])) return
        if (!isEditable) return
        keepRows(range)
        void pasteCells(view, grid, data).catch(ignore)
      } else if (copyCells(view, range, data)) {
        event.preventDefault()
        if (event.type === 'cut') clearSelected()
      }
    },

    onDragOver(event: DragEvent) {
      if (!event.dataTransfer?.types.includes('Files')) return
      // Without this the browser would leave the page for the file.
      event.preventDefault()
      const place = grid.cellUnder(event)
      const cell = place && cellAt(store, place)
      event.dataTransfer.dropEffect = cell?.field.uidt === 'ATTACHMENT' ? 'copy' : 'none'
    },

    onDrop(event: DragEvent) {
      const files = [...(event.dataTransfer?.files ?? [])]
      const place = grid.cellUnder(event)
      if (files.length) event.preventDefault()
      if (files.length && place) uploadInto(place, files)
    },

    dispose() {
      const surface = container.closest('.grid-surface')
      const hadFocus = focusedElement() !== null
      endPersonHover()
      if (leaveSelected === leave) leaveSelected = undefined
      // What an open editor stores in the empty row would select that row.
      grid.unselect()
      for (const end of endings) end?.()
      closePanel?.()
      input.dispose()
      grid.dispose()
      // Once the menus of this table have closed.
      if (hadFocus) setTimeout(() => focusedElement() ?? focusNextTable(surface))
    },
  }
}

/**
 * A table ends when its rows are grouped in another way, or with the last row of its group. Whoever did that in a menu goes
 * on in what has followed: from nowhere, undo would change the text around the database, and take the database away.
 */
function focusNextTable(surface: Element | null) {
  const next =
    surface?.querySelector<HTMLElement>('.grid-cell-input') ??
    // The table of a group is drawn a moment after its header.
    surface?.querySelector<HTMLElement>('.grid-group-header')
  next?.focus({ preventScroll: true })
}
