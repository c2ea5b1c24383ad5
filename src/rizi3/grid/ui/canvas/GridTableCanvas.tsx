import { Plus } from 'lucide-react'
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import {
  type CellValue,
  findRow,
  type GridSession,
  getRuntime,
  isReadonlyField,
  specOf,
  toStoredValue,
} from '../../core/index.ts'
import { loadPersons } from '../cells/persons.ts'
import { copyCells, pasteCells } from '../clipboard/clipboardEvents.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { ClosePanel } from '../runtimeHooks.ts'
import type { TableView } from '../surface/tableView.ts'
import { isCoarsePointer, SIZE } from '../tokens.ts'
import { decideCellClick } from './cellClick.ts'
import { type CellInput, createCellInput } from './cellInput.ts'
import { clearCells } from './clearCells.ts'
import { cellAt, commitCell } from './commitCell.ts'
import { GridSkeleton } from './GridSkeleton.tsx'
import canvasStyles from './GridTableCanvas.css?inline'
import { type CellPlace, type CellPress, createGridCanvas, type GridCanvas } from './gridCanvas.ts'
import { createLayoutCounter } from './layoutCounter.ts'
import { PresenceMarks } from './PresenceMarks.tsx'
import { openAddField, openFieldMenu, openRowDetail, type Table } from './panelRequests.ts'
import { OpenRowButton, RowGutter } from './RowGutter.tsx'
import { isTyped, parseTyped, typedText } from './typedValue.ts'
import { ValueEditor } from './ValueEditor.tsx'

addStyles(canvasStyles, 'blocks')

export interface GridTableCanvasProps {
  session: GridSession
  view: TableView
  readonly: boolean
  /** More rows than this scroll inside the table. */
  maxRows?: number
  staticView?: boolean
  /** Gets what adds a row and selects it. */
  newRow?: RefObject<(() => void) | null>
}

/** One view of a table, drawn on a canvas and edited in place. */
export function GridTableCanvas({
  session,
  view,
  readonly,
  maxRows,
  staticView = false,
  newRow,
}: GridTableCanvasProps) {
  const translate = useTranslate()
  const { store, actions } = view
  const container = useRef<HTMLDivElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  const canvas = useRef<GridCanvas>(null)
  const input = useRef<CellInput>(null)
  const lastPressed = useRef<CellPlace>(null)
  const [panel, setPanel] = useState<CellPlace | null>(null)
  const [hovered, setHovered] = useState<string | null>(null)
  const [layout] = useState(createLayoutCounter)
  const snapshot = useSyncExternalStore(store.subscribe, store.snapshot)
  const { fields, records, loading } = snapshot
  const isEditable = !readonly && !staticView
  /** With rows from this device, nobody has to wait for the server. */
  const isWaiting = loading === true && !records.length
  const columns = store.getColumns()

  const commit = (place: CellPlace, value: CellValue) => void commitCell(view, place, value).catch(() => {})

  function textOf(place: CellPlace): string | null {
    const cell = cellAt(store, place)
    const isWritable = isEditable && cell !== null && !isReadonlyField(cell.field) && isTyped(cell.field)
    return isWritable ? typedText(cell.record?.[cell.field.fieldId], cell.field) : null
  }

  /** Opens the editor that the cell's kind has. */
  function edit(place: CellPlace, typed?: string) {
    const cell = cellAt(store, place)
    if (!isEditable || !cell || isReadonlyField(cell.field)) return
    if (isTyped(cell.field)) input.current?.begin(place, typed)
    else if (specOf(cell.field.uidt).input === 'checkbox') toggle(place)
    else setPanel(place)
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
    const isSame = (other: CellPlace | null | undefined) =>
      other?.rowId === place.rowId && other.fieldId === place.fieldId
    const decision = decideCellClick({
      event: press.kind,
      kind: specOf(cell.field.uidt).input,
      isSecondClick: isSame(lastPressed.current),
      isBusy: isSame(panel) || (input.current!.isEditing() && isSame(input.current!.place())),
      isTouched: isCoarsePointer(),
      readOnly: !isEditable || isReadonlyField(cell.field),
      viaPanel: !isTyped(cell.field),
      textTruncated: false,
    })
    lastPressed.current = place
    if (decision === 'toggle' && press.kind === 'click') toggle(place)
    else if (decision === 'edit' || decision === 'panel') edit(place)
    else input.current?.focus()
  }

  const handlers = useRef({ onPress, textOf, commit, isEditable })
  handlers.current = { onPress, textOf, commit, isEditable }
  /** At most one panel is open. */
  const closePanel = useRef<ClosePanel>(undefined)
  const show = useCallback((close?: ClosePanel) => {
    if (closePanel.current !== close) closePanel.current?.()
    closePanel.current = close
  }, [])
  const table = useMemo<Table>(
    () => ({ session, view, canEdit: () => handlers.current.isEditable }),
    [session, view],
  )

  useEffect(() => {
    const addedField = (fieldId: string) =>
      requestAnimationFrame(() => grid.showColumn(store.currentId(fieldId)))
    const grid = createGridCanvas(
      container.current!,
      {
        onPress: press => handlers.current.onPress(press),
        onHeaderPress(fieldId) {
          if (table.canEdit()) show(openFieldMenu(table, fieldId, grid.headerAnchor(fieldId)))
        },
        onAddField() {
          if (table.canEdit()) show(openAddField(table, grid.headerAnchor(), addedField))
        },
        onSelect(cell) {
          input.current?.moveTo(cell)
          session.sendCursor({ focusCell: cell })
        },
        onMoveColumn(fieldId, toIndex) {
          const { fields: shown, allFields = shown } = store.snapshot()
          const order = shown.filter(field => field.fieldId !== fieldId)
          order.splice(toIndex, 0, shown.find(field => field.fieldId === fieldId)!)
          const isShown = new Set(shown)
          const columnOrder = allFields.map(field => (isShown.has(field) ? order.shift()! : field).fieldId)
          void view.change({ columnOrder }).catch(() => {})
        },
        onMoveRow: (rowId, toIndex) => void actions.moveRow({ rowId, toIndex }).catch(() => {}),
        onResizeColumn: (fieldId, width) =>
          void view.change({ columns: [{ fieldId, width }] }).catch(() => {}),
        onResizeRow() {},
        onHover: setHovered,
        onLayout() {
          input.current?.position()
          layout.raise()
        },
      },
      { maxHeight: SIZE.headerHeight + (maxRows ?? 1000) * SIZE.rowHeight, isStatic: staticView },
    )
    canvas.current = grid
    input.current = createCellInput({
      layer: layer.current!,
      rectOf: grid.rectOf,
      textOf: place => handlers.current.textOf(place),
      commit(place, text) {
        const cell = cellAt(store, place)
        const value = cell ? parseTyped(text, cell.field) : null
        if (value === undefined) return false
        handlers.current.commit(place, value)
        return true
      },
      onEditingChange: isEditing => getRuntime().onEditingChange?.(isEditing),
    })
    return () => {
      closePanel.current?.()
      input.current?.dispose()
      grid.dispose()
    }
  }, [session, store, actions, view, layout, table, show, maxRows, staticView])

  useEffect(() => {
    canvas.current?.paint({ fields, records, columns, isEditable })
  }, [fields, records, columns, isEditable])

  useEffect(() => {
    if (fields.some(field => specOf(field.uidt).display === 'person')) {
      void loadPersons().then(
        () => canvas.current?.redraw(),
        () => {},
      )
    }
  }, [fields])

  /** Adds a row and selects it at once: what is typed next belongs to it. */
  const addRow = useCallback(
    (below?: string) => {
      const { records: shown, allRecords, fields: columns } = store.snapshot()
      const toIndex = below === undefined ? -1 : findRow(shown, below) + 1
      const adding = actions.batch('addRow', async together => {
        const added = together.addRow()
        const rowId = store.snapshot().allRecords.at(-1)?.rowId
        if (rowId && toIndex > 0) await together.moveRow({ rowId, toIndex })
        await added
      })
      adding.catch(() => {})
      const known = new Set(allRecords)
      const record = store.snapshot().allRecords.findLast(each => !known.has(each))
      if (!record || !columns[0]) return
      const place = { rowId: record.rowId, fieldId: columns[0].fieldId }
      canvas.current?.select(place)
      input.current?.moveTo(place)
      input.current?.focus()
    },
    [actions, store],
  )

  useEffect(() => {
    if (newRow) newRow.current = () => addRow()
  }, [newRow, addRow])

  function onKeyDown(event: KeyboardEvent) {
    const grid = canvas.current!
    const field = input.current!
    if (event.target !== field.element || event.nativeEvent.isComposing || event.keyCode === 229) return
    const isEditing = field.isEditing()
    const place = grid.selected()
    const handle = (act: () => void) => {
      event.preventDefault()
      act()
    }
    if (isEditing) {
      if (event.key === 'Escape') handle(field.cancel)
      else if (event.key === 'Enter' && !event.shiftKey && !event.altKey) {
        handle(() => field.finish() && grid.step(0, 1))
      } else if (event.key === 'Tab') handle(() => field.finish() && grid.step(event.shiftKey ? -1 : 1, 0))
      return
    }
    const range = grid.range()
    const isCommand = event.ctrlKey || event.metaKey
    if (isCommand && event.key.toLowerCase() === 'a') return handle(grid.selectAll)
    if ((event.key === 'Delete' || event.key === 'Backspace') && !isCommand && !event.altKey) {
      return handle(() => isEditable && range && void clearCells(view, range).catch(() => {}))
    }
    const [right, down] = ARROWS[event.key] ?? [0, 0]
    if (right || down) handle(() => grid.step(right, down, event.shiftKey, event.ctrlKey || event.metaKey))
    else if (event.key === 'Tab') handle(() => grid.step(event.shiftKey ? -1 : 1, 0))
    else if (place && (event.key === 'Enter' || event.key === 'F2')) handle(() => edit(place))
    else if (place && event.key === ' ' && textOf(place) === null) handle(() => edit(place))
  }

  /** Copies, cuts or pastes the selected cells. The text of an open editor is its own. */
  function onClipboard(event: ClipboardEvent) {
    const range = canvas.current!.range()
    if (event.target !== input.current!.element || input.current!.isEditing() || !range) return
    const data = event.clipboardData
    if (event.type === 'paste') {
      event.preventDefault()
      if (isEditable) void pasteCells({ session, view }, range, data).catch(() => {})
    } else if (copyCells({ session, view }, range, data)) {
      event.preventDefault()
      if (event.type === 'cut' && isEditable) void clearCells(view, range).catch(() => {})
    }
  }

  return (
    <div className="grid-table" data-grid-export-surface="">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the text field of the selected cell */}
      <div
        className="grid-body"
        data-waiting={isWaiting}
        data-grid-selectall=""
        onKeyDown={onKeyDown}
        onCopy={onClipboard}
        onCut={onClipboard}
        onPaste={onClipboard}
        onMouseLeave={() => setHovered(null)}
      >
        <div ref={container} className="grid-canvas" />
        <div ref={layer} className="grid-layer">
          {canvas.current && <PresenceMarks session={session} canvas={canvas.current} layout={layout} />}
        </div>
        {hovered && fields[0] && getRuntime().panels?.rowDetail && !staticView && (
          <OpenRowButton
            layout={layout}
            rectOf={() => canvas.current!.rectOf({ rowId: hovered, fieldId: fields[0].fieldId })}
            onOpen={() => openRowDetail(table, elementAnchor(container.current!), hovered, show)}
          />
        )}
        {isEditable && hovered && fields[0] && (
          <RowGutter
            layout={layout}
            rectOf={() => canvas.current!.rectOf({ rowId: hovered, fieldId: fields[0].fieldId })}
            draggable={getRuntime().rowDragEnabled === true && !store.getViewConfig()?.sorts?.length}
            onInsert={() => addRow(hovered)}
            onDragStart={event => canvas.current!.startRowDrag(hovered, event)}
          />
        )}
      </div>
      {isWaiting && <GridSkeleton loadedCount={snapshot.loadedCount} />}
      {panel && (
        <ValueEditor
          key={`${panel.rowId}:${panel.fieldId}`}
          session={session}
          view={view}
          place={panel}
          anchor={canvas.current!.anchorOf(() => panel)}
          onCommit={value => {
            const cell = cellAt(store, panel)
            if (cell) commit(panel, toStoredValue(cell.field, value))
          }}
          onClose={() => {
            setPanel(null)
            input.current?.focus()
          }}
        />
      )}
      {isEditable && !isWaiting && (
        <button type="button" className="grid-new-row" onClick={() => addRow()}>
          <Icon icon={Plus} size={16} />
          {translate('memo.database.add.row')}
        </button>
      )}
    </div>
  )
}

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}
