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
import { flushSync } from 'react-dom'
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
import { findLinkSpans } from '../cells/links.ts'
import { loadPersons } from '../cells/persons.ts'
import { copyCells, pasteCells } from '../clipboard/clipboardEvents.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { ClosePanel } from '../runtimeHooks.ts'
import type { TableView } from '../surface/tableView.ts'
import { isCoarsePointer, SIZE } from '../tokens.ts'
import { CellTextEditor, CellTextView } from './CellText.tsx'
import { decideCellClick } from './cellClick.ts'
import { type CellInput, createCellInput } from './cellInput.ts'
import { pressedLink } from './cellLinks.ts'
import { clearCells } from './clearCells.ts'
import { wrapsText } from './columns.ts'
import { cellAt, commitCell } from './commitCell.ts'
import { GridSkeleton } from './GridSkeleton.tsx'
import canvasStyles from './GridTableCanvas.css?inline'
import { type CellPlace, type CellPress, createGridCanvas, type GridCanvas } from './gridCanvas.ts'
import { pressGridKey } from './gridKeys.ts'
import { createLayoutCounter } from './layoutCounter.ts'
import { isTextCut } from './layouts/textLinks.ts'
import { showsOpenRow } from './openRowIcon.ts'
import { PresenceMarks } from './PresenceMarks.tsx'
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
import { OpenRowButton, RowGutter } from './RowGutter.tsx'
import { isTyped, parseTyped, typedText } from './typedValue.ts'
import { ValueEditor } from './ValueEditor.tsx'
import { watchRowMenu } from './watchRowMenu.ts'

addStyles(canvasStyles, 'blocks')

export interface GridTableCanvasProps {
  session: GridSession
  view: TableView
  readonly: boolean
  /** Shows others which cell this user has selected, and theirs here. */
  presence?: 'on-selection'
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
  presence,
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
  /** The cell whose whole text is shown. */
  const [unfolded, setUnfolded] = useState<CellPlace | null>(null)
  /** The cell whose text is edited with its links. */
  const [linked, setLinked] = useState<CellPlace | null>(null)
  const [isEditing, setIsEditing] = useState(false)
  const [hovered, setHovered] = useState<string | null>(null)
  const [layout] = useState(createLayoutCounter)
  const snapshot = useSyncExternalStore(store.subscribe, store.snapshot)
  const { fields, allFields, records, loading } = snapshot
  const { rowHeights } = useSyncExternalStore(view.preferences.subscribe, view.preferences.get)
  const isEditable = !readonly && !staticView
  /** With rows from this device, nobody has to wait for the server. Every table has a column, though a view may hide it. */
  const isWaiting = !records.length && (loading === true || !(allFields ?? fields).length)
  const columns = store.getColumns()
  const isSearching = store.getSearch() !== ''

  const commit = (place: CellPlace, value: CellValue) => void commitCell(view, place, value).catch(() => {})

  function textOf(place: CellPlace): string | null {
    const cell = cellAt(store, place)
    const isWritable = isEditable && cell !== null && !isReadonlyField(cell.field) && isTyped(cell.field)
    return isWritable ? typedText(cell.record?.[cell.field.fieldId], cell.field) : null
  }

  /** Opens the editor that the cell's kind has. */
  function edit(place: CellPlace, typed?: string) {
    const cell = cellAt(store, place)
    if (!cell || staticView) return
    if (hasValueInput(cell.field)) {
      return show(
        openValueInput(
          table,
          place,
          canvas.current!.anchorOf(() => place),
        ),
      )
    }
    if (!isEditable || isReadonlyField(cell.field)) return
    setUnfolded(null)
    if (typed === undefined && showsLinks(cell)) setLinked(place)
    else if (isTyped(cell.field)) input.current?.begin(place, typed)
    else if (specOf(cell.field.uidt).input === 'checkbox') toggle(place)
    else setPanel(place)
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
    const { field, record } = cell
    const value = record?.[field.fieldId]
    const { input: kind } = specOf(field.uidt)
    const isCellEditable = isEditable && !isReadonlyField(field)
    const link = press.kind === 'click' && pressedLink(press, field, value, isCellEditable)
    if (link) return getRuntime().openLink?.(link)
    const isSame = (other: CellPlace | null | undefined) =>
      other?.rowId === place.rowId && other.fieldId === place.fieldId
    const decision = decideCellClick({
      event: press.kind,
      kind,
      isSecondClick: isSame(lastPressed.current),
      isBusy:
        isSame(panel) || isSame(linked) || (input.current!.isEditing() && isSame(input.current!.place())),
      isTouched: isCoarsePointer(),
      readOnly: !isCellEditable,
      viaPanel: !isTyped(field),
      textTruncated: typeof value === 'string' && isTextCut(value, press.width, press.height),
    })
    lastPressed.current = place
    if (kind === 'attachment' && press.kind === 'click') return edit(place)
    if (decision === 'toggle' && press.kind === 'click') toggle(place)
    else if (decision === 'edit' || decision === 'panel' || decision === 'editText') edit(place)
    else if (decision !== 'noop') {
      if (decision === 'previewText') setUnfolded(place)
      input.current?.focus()
    }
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
    () => ({ session, view, canEdit: () => handlers.current.isEditable && session.canWrite() }),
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
        onOpenRow: rowId => openRowDetail(table, elementAnchor(container.current!), rowId, show),
        onSelect(cell) {
          setUnfolded(null)
          setLinked(null)
          input.current?.moveTo(cell)
          if (cell) store.leaveAdded(cell.rowId)
          // Others see where people write, not where they read.
          if (presence) session.sendCursor({ focusCell: handlers.current.isEditable ? cell : null })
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
        onResizeRow: (rowId, height) => view.preferences.patch({ rowHeights: { [rowId]: height } }),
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
        if (value === undefined || !session.canWrite()) return false
        handlers.current.commit(place, value)
        return true
      },
      onEditingChange(next) {
        setIsEditing(next)
        getRuntime().onEditingChange?.(next)
      },
    })
    const endRecovery = getRuntime().registerRecoveryEdit?.(session, () => {
      // A picker's choice and a text with links are written when their editor goes.
      flushSync(() => {
        setPanel(null)
        setLinked(null)
      })
      return input.current!.finish()
    })
    /** Writes what was typed while the host had stopped the table. */
    const finishLeftEdit = () => {
      if (session.canWrite() && !input.current!.hasFocus()) input.current!.finish()
    }
    const endAccess = session.subscribeCanWrite(finishLeftEdit)
    const endLifecycle = getRuntime().subscribeLifecycle?.(finishLeftEdit)
    const endMenus = watchRowMenu(container.current!, point => {
      const place = grid.cellUnder(point)
      if (!place || !table.canEdit()) return
      const range = grid.range()
      const { records: shown } = store.snapshot()
      const selected = range ? shown.slice(range.minRow, range.maxRow + 1).map(each => each.rowId) : []
      const rowIds = selected.includes(place.rowId) ? selected : [place.rowId]
      const { clientX: x, clientY: y } = point
      const anchor = { el: container.current!, rect: () => ({ x, y, width: 0, height: 0 }) }
      const openDetail = () => openRowDetail(table, elementAnchor(container.current!), place.rowId, show)
      show(openRowMenu(table, anchor, rowIds, rowIds.length === 1 ? openDetail : undefined))
    })
    return () => {
      endMenus()
      endRecovery?.()
      endAccess()
      endLifecycle?.()
      closePanel.current?.()
      input.current?.dispose()
      grid.dispose()
    }
  }, [session, store, actions, view, layout, table, show, presence, maxRows, staticView])

  useEffect(() => {
    canvas.current?.paint({ fields, records, columns, isEditable, rowHeights })
  }, [fields, records, columns, isEditable, rowHeights])

  const isLinkedOpen = linked !== null
  useEffect(() => {
    if (!isLinkedOpen) return undefined
    getRuntime().onEditingChange?.(true)
    return () => getRuntime().onEditingChange?.(false)
  }, [isLinkedOpen])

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
        const added = together.addRow(view.newRow)
        const rowId = store.snapshot().allRecords.at(-1)?.rowId
        if (rowId && toIndex > 0) await together.moveRow({ rowId, toIndex })
        await added
      })
      adding.catch(() => {})
      const known = new Set(allRecords)
      const record = store.snapshot().allRecords.findLast(each => !known.has(each))
      if (!record || !columns[0]) return
      store.showAdded(record.rowId)
      const place = { rowId: record.rowId, fieldId: columns[0].fieldId }
      canvas.current?.select(place)
      input.current?.moveTo(place)
      input.current?.focus()
    },
    [actions, store, view],
  )

  useEffect(() => {
    if (!newRow) return
    const add = () => addRow()
    newRow.current = add
    return () => {
      if (newRow.current === add) newRow.current = null
    }
  }, [newRow, addRow])

  function onKeyDown(event: KeyboardEvent) {
    const field = input.current!
    if (event.target !== field.element || event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === 'Escape' && unfolded) {
      event.preventDefault()
      return setUnfolded(null)
    }
    const isHandled = pressGridKey(event.nativeEvent, canvas.current!, field, {
      edit,
      isTyped: place => textOf(place) !== null,
      clear() {
        const range = canvas.current!.range()
        if (isEditable && range) void clearCells(view, range).catch(() => {})
      },
    })
    if (isHandled) event.preventDefault()
  }

  /** Uploads files into a cell, and shows how far they are. False when the cell can't hold any. */
  function uploadInto(place: CellPlace, files: readonly File[]): boolean {
    const isTaken = addFiles(table, place, files)
    if (isTaken && table.canEdit()) edit(place)
    return isTaken
  }

  /** Copies, cuts or pastes the selected cells. The text of an open editor is its own. */
  function onClipboard(event: ClipboardEvent) {
    const range = canvas.current!.range()
    if (event.target !== input.current!.element || input.current!.isEditing() || !range) return
    const data = event.clipboardData
    const place = canvas.current!.selected()
    if (event.type === 'paste') {
      event.preventDefault()
      if (place && data.files.length && uploadInto(place, [...data.files])) return
      if (isEditable) void pasteCells({ session, view }, range, data).catch(() => {})
    } else if (copyCells({ session, view }, range, data)) {
      event.preventDefault()
      if (event.type === 'cut' && isEditable) void clearCells(view, range).catch(() => {})
    }
  }

  const unfoldedCell = unfolded && cellAt(store, unfolded)
  const linkedCell = linked && cellAt(store, linked)
  const textIn = ({ field, record }: NonNullable<typeof unfoldedCell>) =>
    String(record?.[field.fieldId] ?? '')
  return (
    <div className="grid-table">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the text field of the selected cell */}
      <div
        className="grid-body"
        data-waiting={isWaiting}
        data-grid-selectall=""
        onKeyDown={onKeyDown}
        onCopy={onClipboard}
        onCut={onClipboard}
        onPaste={onClipboard}
        onDragOver={event => {
          if (!event.dataTransfer.types.includes('Files')) return
          // Without this the browser would leave the page for the file.
          event.preventDefault()
          const place = canvas.current!.cellUnder(event)
          const cell = place && cellAt(store, place)
          event.dataTransfer.dropEffect = cell?.field.uidt === 'ATTACHMENT' ? 'copy' : 'none'
        }}
        onDrop={event => {
          const { files } = event.dataTransfer
          const place = canvas.current!.cellUnder(event)
          if (files.length) event.preventDefault()
          if (files.length && place) uploadInto(place, [...files])
        }}
        onBlur={event => {
          // At most one table on the page has selected cells.
          const next = event.relatedTarget?.closest('.grid-body')
          if (!next || next === event.currentTarget) return
          canvas.current!.unselect()
          input.current!.moveTo(null)
        }}
        onMouseLeave={() => setHovered(null)}
      >
        <div ref={container} className="grid-canvas" />
        <div ref={layer} className="grid-layer">
          {presence && canvas.current && (
            <PresenceMarks session={session} canvas={canvas.current} layout={layout} />
          )}
          {unfoldedCell && (
            <CellTextView
              text={textIn(unfoldedCell)}
              label={unfoldedCell.field.name}
              rectOf={() => canvas.current!.rectOf(unfolded!)}
              layout={layout}
              onEdit={textOf(unfolded!) === null ? undefined : () => edit(unfolded!)}
              onClose={() => setUnfolded(null)}
            />
          )}
          {linkedCell && (
            <CellTextEditor
              key={`${linked!.rowId}:${linked!.fieldId}`}
              text={textIn(linkedCell)}
              label={linkedCell.field.name}
              rectOf={() => canvas.current!.rectOf(linked!)}
              layout={layout}
              onCommit={text => commit(linked!, text || null)}
              onClose={byKey => {
                setLinked(null)
                if (byKey) input.current?.focus()
              }}
            />
          )}
        </div>
        {hovered &&
          fields[0] &&
          getRuntime().panels?.rowDetail &&
          !showsOpenRow() &&
          !staticView &&
          unfolded?.rowId !== hovered &&
          !isEditing &&
          !linked && (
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
      {isSearching && !isWaiting && !records.length && (
        <p className="grid-remark">{translate('common.empty.label')}</p>
      )}
      {snapshot.truncated && !loading && (
        <p className="grid-remark">
          {isSearching
            ? translate('memo.database.search.truncated', { count: snapshot.loadedCount ?? records.length })
            : translate('memo.database.rows.truncated', { count: records.length })}
        </p>
      )}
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
      {isEditable && !isWaiting && !isSearching && (
        <button type="button" className="grid-new-row" onClick={() => addRow()}>
          <Icon icon={Plus} size={16} />
          {translate('memo.database.add.row')}
        </button>
      )}
    </div>
  )
}
