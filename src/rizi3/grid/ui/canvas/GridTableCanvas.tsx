import { Plus } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import {
  type CellValue,
  type GridSession,
  getRuntime,
  isReadonlyField,
  specOf,
  toStoredValue,
} from '../../core/index.ts'
import { loadPersons } from '../cells/persons.ts'
import type { TableView } from '../surface/tableView.ts'
import { isCoarsePointer, SIZE } from '../tokens.ts'
import { decideCellClick } from './cellClick.ts'
import { type CellInput, createCellInput } from './cellInput.ts'
import { cellAt, commitCell } from './commitCell.ts'
import { GridSkeleton } from './GridSkeleton.tsx'
import canvasStyles from './GridTableCanvas.css?inline'
import { type CellPlace, type CellPress, createGridCanvas, type GridCanvas } from './gridCanvas.ts'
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
}

/** One view of a table, drawn on a canvas and edited in place. */
export function GridTableCanvas({
  session,
  view,
  readonly,
  maxRows,
  staticView = false,
}: GridTableCanvasProps) {
  const translate = useTranslate()
  const { store, actions } = view
  const container = useRef<HTMLDivElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  const canvas = useRef<GridCanvas>(null)
  const input = useRef<CellInput>(null)
  const lastPressed = useRef<CellPlace>(null)
  const [panel, setPanel] = useState<CellPlace | null>(null)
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

  const handlers = useRef({ onPress, textOf, commit })
  handlers.current = { onPress, textOf, commit }

  useEffect(() => {
    const grid = createGridCanvas(
      container.current!,
      {
        onPress: press => handlers.current.onPress(press),
        onHeaderPress() {},
        onAddField() {},
        onOpenRow() {},
        onSelect: cell => input.current?.moveTo(cell),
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
        onHover() {},
        onLayout: () => input.current?.position(),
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
      input.current?.dispose()
      grid.dispose()
    }
  }, [store, actions, view, maxRows, staticView])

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

  const addRow = useCallback(async () => {
    const { rowId } = await actions.addRow()
    const [first] = store.snapshot().fields
    if (!rowId || !first) return
    requestAnimationFrame(() => {
      canvas.current?.select({ rowId, fieldId: first.fieldId })
      input.current?.focus()
    })
  }, [actions, store])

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
    const [right, down] = ARROWS[event.key] ?? [0, 0]
    if (right || down) handle(() => grid.step(right, down, event.shiftKey, event.ctrlKey || event.metaKey))
    else if (event.key === 'Tab') handle(() => grid.step(event.shiftKey ? -1 : 1, 0))
    else if (place && (event.key === 'Enter' || event.key === 'F2')) handle(() => edit(place))
    else if (place && event.key === ' ' && textOf(place) === null) handle(() => edit(place))
  }

  return (
    <div className="grid-table" data-grid-export-surface="">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the text field of the selected cell */}
      <div className="grid-body" onKeyDown={onKeyDown} data-waiting={isWaiting}>
        <div ref={container} className="grid-canvas" />
        <div ref={layer} className="grid-layer" />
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
        <button type="button" className="grid-new-row" onClick={() => void addRow().catch(() => {})}>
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
