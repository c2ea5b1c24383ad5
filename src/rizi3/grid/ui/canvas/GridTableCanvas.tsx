import { Plus } from 'lucide-react'
import { type RefObject, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { useTranslate } from '../../../shell/i18n.ts'
import { keepFocus } from '../../../ui/controls/keepFocus.ts'
import { Icon } from '../../../ui/Icon.tsx'
import nameRests from '../../../ui/nameRests.css?inline'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type GridSession, getRuntime, specOf, subscribeFieldRefs, toStoredValue } from '../../core/index.ts'
import { loadPersons } from '../cells/persons.ts'
import type { TableView } from '../surface/tableView.ts'
import { CellTextEditor, CellTextView } from './CellText.tsx'
import { type CellController, createCellController } from './cellController.ts'
import { cellAt } from './commitCell.ts'
import { GridSkeleton } from './GridSkeleton.tsx'
import canvasStyles from './GridTableCanvas.css?inline'
import type { CellPlace } from './gridCanvas.ts'
import { showsOpenRow } from './openRowIcon.ts'
import { PresenceMarks } from './PresenceMarks.tsx'
import { RowEnd, RowGutter } from './RowGutter.tsx'
import { ValueEditor } from './ValueEditor.tsx'

for (const styles of [canvasStyles, nameRests]) addStyles(styles, 'blocks')

export interface GridTableCanvasProps {
  session: GridSession
  view: TableView
  readonly: boolean
  /** Shows others which cell this user has selected, and theirs here. */
  presence?: 'on-selection'
  /** More rows than this scroll inside the table; without it, more than can be seen at once. */
  maxRows?: number
  staticView?: boolean
  /** Gets what can be done to the cells from outside. */
  controller?: RefObject<CellController | null>
}

/** One view of a table, drawn on a canvas and edited in place. */
export function GridTableCanvas({
  session,
  view,
  readonly,
  presence,
  maxRows,
  staticView = false,
  controller,
}: GridTableCanvasProps) {
  const translate = useTranslate()
  const { store } = view
  const container = useRef<HTMLDivElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  const [cells, setCells] = useState<CellController | null>(null)
  const snapshot = useSyncExternalStore(store.subscribe, store.snapshot)
  const { fields, allFields, records, loading } = snapshot
  const { rowHeights } = useSyncExternalStore(view.preferences.subscribe, view.preferences.get)
  const isEditable = !readonly && !staticView
  /** With rows from this device, nobody has to wait for the server. Every table has a column, though a view may hide it. */
  const isWaiting = !records.length && (loading === true || !(allFields ?? fields).length)
  const columns = store.getColumns()
  const isSearching = store.getSearch() !== ''
  const opensRows = getRuntime().panels?.rowDetail !== undefined && !staticView

  // Before the browser paints: a table that is only its header for a moment would pull up the text below.
  useLayoutEffect(() => {
    const controller = createCellController({
      session,
      view,
      container: container.current!,
      layer: layer.current!,
      maxRows,
      isStatic: staticView,
      sharesSelection: presence !== undefined,
    })
    setCells(controller)
    const endRecovery = getRuntime().registerRecoveryEdit?.(session, () => {
      // A picker's choice and a text with links are written when their editor goes.
      flushSync(controller.closeEditors)
      return controller.finish()
    })
    return () => {
      endRecovery?.()
      controller.dispose()
    }
  }, [session, view, presence, maxRows, staticView])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the canvas reads them itself
  useLayoutEffect(() => {
    cells?.paint(isEditable)
  }, [cells, fields, records, columns, isEditable, rowHeights])

  useEffect(() => {
    if (!cells || !fields.some(field => specOf(field.uidt).display === 'person')) return
    loadPersons().catch(() => {})
    return subscribeFieldRefs(() => cells.grid.redraw())
  }, [cells, fields])

  useEffect(() => {
    if (!controller || !cells) return
    controller.current = cells
    return () => {
      if (controller.current === cells) controller.current = null
    }
  }, [controller, cells])

  return (
    <div className="grid-table">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the text field of the selected cell */}
      <div
        className="grid-body"
        data-waiting={isWaiting}
        data-grid-selectall=""
        onKeyDown={event => cells?.onKeyDown(event.nativeEvent)}
        onCopy={event => cells?.onClipboard(event.nativeEvent)}
        onCut={event => cells?.onClipboard(event.nativeEvent)}
        onPaste={event => cells?.onClipboard(event.nativeEvent)}
        onDragOver={event => cells?.onDragOver(event.nativeEvent)}
        onDrop={event => cells?.onDrop(event.nativeEvent)}
        onMouseLeave={() => cells?.leaveRow()}
      >
        <div ref={container} className="grid-canvas" />
        <div ref={layer} className="grid-layer">
          {presence && cells && <PresenceMarks session={session} canvas={cells.grid} layout={cells.layout} />}
          {cells && <CellTexts cells={cells} view={view} opensRows={opensRows} />}
        </div>
        {cells && fields[0] && (
          <RowTools cells={cells} view={view} isEditable={isEditable} opensRows={opensRows} />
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
      {cells && <ChosenValue cells={cells} view={view} />}
      {isEditable && !isWaiting && !isSearching && (
        <button
          type="button"
          className="grid-new-row"
          // What is typed is stored with the click: stored before, it may take its row out of the view, and move the button.
          onMouseDown={keepFocus}
          onClick={() => cells?.addRow()}
        >
          <Icon icon={Plus} size={16} />
          {translate('memo.database.add.row')}
        </button>
      )}
    </div>
  )
}

interface CellsProps {
  cells: CellController
  view: TableView
}

interface RowsProps extends CellsProps {
  /** A row can be opened from its first cell. */
  opensRows: boolean
}

/** The text of a cell over the canvas: all of it to read, or with its links to edit. */
function CellTexts({ cells, view: { store }, opensRows }: RowsProps) {
  const { unfolded, linked } = useSyncExternalStore(cells.subscribe, cells.get)
  useSyncExternalStore(store.subscribe, store.snapshot)
  const propsOf = (place: CellPlace | null) => {
    const cell = place && cellAt(store, place)
    return (
      cell && {
        text: String(cell.record?.[cell.field.fieldId] ?? ''),
        label: cell.field.name,
        rectOf: () => cells.grid.rectOf(place),
        layout: cells.layout,
      }
    )
  }
  const [shown, edited] = [propsOf(unfolded), propsOf(linked)]
  const isFirst = unfolded?.fieldId === store.snapshot().fields[0]?.fieldId
  return (
    <>
      {shown && (
        <CellTextView
          {...shown}
          onEdit={cells.textOf(unfolded!) === null ? undefined : () => cells.pressText(unfolded!)}
          onOpenRow={opensRows && isFirst ? () => cells.openDetail(unfolded!.rowId) : undefined}
          onClose={cells.closeText}
        />
      )}
      {edited && (
        <CellTextEditor
          {...edited}
          key={`${linked!.rowId}:${linked!.fieldId}`}
          onCommit={(text, seen) => cells.commit(linked!, text || null, seen || null)}
          onClose={key => (key ? cells.leaveEditor(key) : cells.closeEditors())}
        />
      )}
    </>
  )
}

/** What can be done to the row under the pointer. */
function RowTools({ cells, view: { store }, isEditable, opensRows }: RowsProps & { isEditable: boolean }) {
  const { hovered, unfolded, linked } = useSyncExternalStore(cells.subscribe, cells.get)
  if (!hovered) return null
  const place = { rowId: hovered, fieldId: store.snapshot().fields[0].fieldId }
  const rectOf = () => cells.grid.rectOf(place)
  const isCovered = [unfolded, linked, cells.edited()].some(
    text => text?.rowId === hovered && text.fieldId === place.fieldId,
  )
  return (
    <>
      {opensRows && !showsOpenRow() && (
        <RowEnd
          layout={cells.layout}
          rectOf={rectOf}
          isCovered={isCovered}
          onOpen={() => cells.openDetail(hovered)}
        />
      )}
      {isEditable && (
        <RowGutter
          layout={cells.layout}
          rectOf={rectOf}
          draggable={getRuntime().rowDragEnabled === true && !store.getViewConfig()?.sorts?.length}
          onInsert={() => cells.addRow(hovered)}
          onDragStart={event => {
            // Undo would take words from the text around the table.
            cells.focus()
            cells.grid.startRowDrag(hovered, event)
          }}
        />
      )}
    </>
  )
}

/** Edits the cell whose value is chosen from a list or a calendar. */
function ChosenValue({ cells, view }: CellsProps) {
  const { chosen } = useSyncExternalStore(cells.subscribe, cells.get)
  if (!chosen) return null
  return (
    <ValueEditor
      key={`${chosen.rowId}:${chosen.fieldId}`}
      view={view}
      place={chosen}
      anchor={cells.grid.anchorOf(() => chosen)}
      typed={chosen.typed}
      onCommit={(value, seen) => {
        const cell = cellAt(view.store, chosen)
        if (cell) cells.commit(chosen, toStoredValue(cell.field, value), seen)
      }}
      onClose={cells.leaveEditor}
    />
  )
}
