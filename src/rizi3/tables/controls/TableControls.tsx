import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { GripHorizontal, GripVertical, Plus } from 'lucide-react'
import { type CSSProperties, type MouseEvent, memo, type PointerEvent, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { Icon } from '../../ui/Icon.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { openHostTableMenu } from '../hostMenu/hostTableMenu.ts'
import { insertColumnAt, insertRowAt } from '../operations/insertLine.ts'
import type { LineOrientation, TableInfo } from '../operations/resolveTable.ts'
import {
  areLinesDragged,
  selectedLines,
  selectLines,
  type TableLineSelection,
  unselectLines,
} from '../selection/lineSelection.ts'
import { GuideLines } from './GuideLines.tsx'
import { anchorOfLines, LineToolbar } from './LineToolbar.tsx'
import { TableLineActionList } from './TableLineActionList.tsx'
import controlStyles from './tableControls.css?inline'
import { type Span, type TableLayout, tableOfFrame, useTableLayout } from './tableLayout.ts'
import { useColumnDrag } from './useColumnDrag.ts'
import { type DropLine, useLineDrag } from './useLineDrag.ts'

addStyles(controlStyles)

interface TableControlsProps {
  editor: Editor
  frame: HTMLElement
  /** Without one, a tap on a handle opens a menu: the native app's own, or a list. */
  hasPointer: boolean
}

/** The handles, insert buttons and borders of one table. */
export default function TableControls({ editor, frame, hasPointer }: TableControlsProps) {
  const layout = useTableLayout(editor, frame)
  const { dropLine, start: startLineDrag } = useLineDrag(editor, frame)
  const { guides, start: startColumnDrag } = useColumnDrag(editor, frame)
  const { chosen, isDragging } = useEditorState({
    editor,
    selector: ({ editor: { state } }) => ({
      chosen: selectedLines(state),
      isDragging: areLinesDragged(state),
    }),
  })
  const needsTap = !hasPointer && Platform.isApp() && Platform.isAndroid()
  const container = frame.querySelector('.table-controls')
  const table = layout && tableOfFrame(editor, frame)
  if (!layout || !table || !container) return null
  const lines = chosen?.tablePos === table.pos ? chosen : null

  function click(event: MouseEvent) {
    const button = (event.target as Element).closest<HTMLElement>('button')
    const now = tableOfFrame(editor, frame)
    if (!button || !now) return
    const orientation = button.dataset.orientation as LineOrientation
    const index = Number(button.dataset.index)
    if (button.dataset.insert !== undefined) {
      const insert = orientation === 'row' ? insertRowAt : insertColumnAt
      // A merged cell that reaches across grows.
      asOneUndoStep(editor, () => insert(editor, now.pos, index + 1, { snapOutOfMergedSpan: false }))
      // Lines that stay selected would take the focus away again.
      unselectLines(editor)
    } else if (hasPointer) choose(now, orientation, index, event.ctrlKey || event.metaKey)
    else {
      selectLines(editor, { tablePos: now.pos, orientation, indices: [index] })
      const place = { tablePos: now.pos, [orientation === 'row' ? 'rowIndex' : 'colIndex']: index }
      if (Platform.isApp()) openHostTableMenu(editor, place)
    }
  }

  /** Chooses one line, also where merged cells tie others to it: what nobody has chosen could be deleted with it. */
  function choose(now: TableInfo, orientation: LineOrientation, index: number, isAdding: boolean) {
    const known = selectedLines(editor.state)
    const before = known?.tablePos === now.pos && known.orientation === orientation ? known.indices : []
    const others = before.filter(line => line !== index)
    const isChosen = before.includes(index)
    const kept = isAdding ? others : []
    const indices = isChosen && (isAdding || !others.length) ? kept : [...kept, index]
    if (!indices.length) return unselectLines(editor)
    selectLines(editor, { tablePos: now.pos, orientation, indices })
  }

  function press(event: PointerEvent) {
    const border = (event.target as Element).closest<HTMLElement>('[data-resize]')
    if (border && event.button === 0) startColumnDrag(event, Number(border.dataset.resize))
  }

  const isChosen = (orientation: LineOrientation, index: number) =>
    lines?.orientation === orientation && lines.indices.includes(index)
  const rows = layout.rows
    .map((row, index) => ({ row, index }))
    .filter(({ row }) => row.size > 1 && isWithin(row, layout.sight))
  const columns = layout.columns.map((column, index) => ({ column, index }))
  const shownColumns = columns.filter(({ column }) => isWithin(column, layout.visible))
  return (
    <>
      {createPortal(
        // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the work
        // biome-ignore lint/a11y/useKeyWithClickEvents: they are buttons
        <div
          className="table-handles"
          data-has-pointer={hasPointer || undefined}
          style={
            {
              '--table-left': `${layout.visible.start}px`,
              '--left-side': `${layout.sides.left}px`,
              '--right-side': `${layout.sides.right}px`,
              '--table-width': `${layout.visible.size}px`,
              '--table-height': `${endOf(layout.rows.at(-1)!)}px`,
            } as CSSProperties
          }
          // The editor keeps its selection and the focus.
          onMouseDown={event => {
            if (!(event.target as Element).closest('[draggable]')) event.preventDefault()
          }}
          onClick={click}
          onPointerDown={press}
          onDragStart={event => {
            const { orientation, index } = (event.target as HTMLElement).dataset
            startLineDrag(event, orientation as LineOrientation, Number(index))
          }}
        >
          {rows.map(({ row, index }) => (
            <LineHandle
              key={index}
              orientation="row"
              index={index}
              start={row.start}
              size={row.size}
              isSelected={isChosen('row', index)}
              isDraggable={hasPointer}
            />
          ))}
          {shownColumns.map(({ column, index }) => (
            <LineHandle
              key={index}
              orientation="column"
              index={index}
              start={Math.max(column.start, layout.visible.start)}
              size={
                Math.min(endOf(column), endOf(layout.visible)) - Math.max(column.start, layout.visible.start)
              }
              isSelected={isChosen('column', index)}
              isDraggable={hasPointer}
            />
          ))}
          {hasPointer && <InsertDots layout={layout} />}
          {(hasPointer || needsTap) &&
            layout.borders.map(({ column, from, to }) => (
              <Border
                key={`${column}-${from}`}
                layout={layout}
                column={column}
                from={from}
                to={to}
                needsTap={needsTap}
              />
            ))}
          {!hasPointer &&
            columns.map(({ index }) => <TableColumnResizeGrip key={index} layout={layout} column={index} />)}
          {lines && !isDragging && <ChosenFrames layout={layout} lines={lines} />}
          {dropLine && <DropCursor layout={layout} target={dropLine} />}
        </div>,
        container,
      )}
      {lines && hasPointer && !isDragging && (
        <LineToolbar editor={editor} frame={frame} layout={layout} lines={lines} />
      )}
      {lines && !hasPointer && !Platform.isApp() && (
        <Menu
          open
          anchor={anchorOfLines(frame, layout, lines)}
          onOpenChange={isOpen => isOpen || selectLines(editor, null)}
        >
          <MenuContent>
            <TableLineActionList editor={editor} lines={lines} />
          </MenuContent>
        </Menu>
      )}
      <GuideLines frame={frame} places={guides} />
    </>
  )
}

function isWithin(line: Span, part: Span): boolean {
  return endOf(line) > part.start + 1 && line.start < endOf(part) - 1
}

interface LineHandleProps {
  orientation: LineOrientation
  index: number
  start: number
  size: number
  isSelected: boolean
  isDraggable: boolean
}

/** Selects its row or column with a click and moves it with a drag. */
const LineHandle = memo(({ orientation, index, start, size, isSelected, isDraggable }: LineHandleProps) => {
  const translate = useTranslate()
  const isRow = orientation === 'row'
  return (
    <button
      type="button"
      className={`richkit-table-handle-menu ${orientation}`}
      style={isRow ? { top: start, height: size } : { left: start, width: size }}
      data-table-line-handle=""
      data-orientation={orientation}
      data-index={index}
      draggable={isDraggable}
      tabIndex={-1}
      aria-haspopup="menu"
      aria-expanded={isSelected}
      aria-label={translate(isRow ? 'memo.table.row.label' : 'memo.table.column.label', {
        number: index + 1,
      })}
    >
      <Icon icon={isRow ? GripVertical : GripHorizontal} size={14} />
    </button>
  )
})

const InsertDots = memo(({ layout }: { layout: TableLayout }) => {
  const { rows, columns, hasHeaderRow, hasHeaderColumn, isHeaderPinned } = layout
  const ends = (spans: readonly Span[], hasHeader: boolean) => {
    const places = spans.map(({ start, size }, index) => ({ index, place: start + size }))
    return hasHeader ? places : [{ index: -1, place: spans[0].start }, ...places]
  }
  const isShown = (place: number, part: Span) => isWithin({ start: place - 2, size: 4 }, part)
  const shownRows = ends(rows, hasHeaderRow)
    .filter(({ place }) => isShown(place, layout.sight))
    .filter(({ index }) => !isHeaderPinned || (index > 0 && rows[index].size > 0))
  const shownColumns = ends(columns, hasHeaderColumn).filter(({ place }) => isShown(place, layout.visible))
  return (['near', 'far'] as const).flatMap(side => [
    ...shownRows.map(end => (
      <InsertDot key={`row${side}${end.index}`} orientation="row" side={side} {...end} />
    )),
    ...shownColumns.map(end => (
      <InsertDot key={`column${side}${end.index}`} orientation="column" side={side} {...end} />
    )),
  ])
})

interface InsertDotProps {
  orientation: LineOrientation
  /** Beside the handles, or at the other end of the line. */
  side: 'near' | 'far'
  index: number
  place: number
}

const InsertDot = memo(({ orientation, side, index, place }: InsertDotProps) => {
  const translate = useTranslate()
  const label = translate(orientation === 'row' ? 'memo.table.insert.row' : 'memo.table.insert.column')
  return (
    <button
      type="button"
      className={`richkit-insert-dot ${orientation} ${side}`}
      style={orientation === 'row' ? { top: place } : { left: place }}
      data-insert=""
      data-orientation={orientation}
      data-index={index}
      tabIndex={-1}
      aria-label={label}
      title={label}
    >
      <Icon icon={Plus} size={14} />
    </button>
  )
})

interface BorderProps {
  layout: TableLayout
  column: number
  from: number
  to: number
  /** The first tap selects it, the next touch drags it: fingers that scroll the page cross borders. */
  needsTap: boolean
}

/** How long a border stays selected, in ms. */
const TAP_TIME = 1200

/** The right border of a column, which resizes it. */
function Border({ layout, column, from, to, needsTap }: BorderProps) {
  const [isTapped, setIsTapped] = useState(false)
  useEffect(() => {
    const timer = isTapped ? setTimeout(() => setIsTapped(false), TAP_TIME) : undefined
    return () => clearTimeout(timer)
  }, [isTapped])
  const { columns, rows } = layout
  const place = endOf(columns[column])
  const last = rows[to - 1]
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: column widths are no matter of keys
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      className={`richkit-table-border ${isTapped ? 'is-tapped' : ''}`}
      style={{
        left: place,
        top: rows[from].start,
        height: last.start + last.size - rows[from].start,
        touchAction: needsTap && !isTapped ? 'manipulation' : undefined,
      }}
      hidden={isOutOfSight(place, layout)}
      data-resize={column}
      onPointerDown={event => needsTap && !isTapped && event.stopPropagation()}
      onClick={() => setIsTapped(needsTap)}
    />
  )
}

/** One frame around each run of selected lines. */
function ChosenFrames({ layout, lines }: { layout: TableLayout; lines: TableLineSelection }) {
  const { rows, columns, visible } = layout
  const isRow = lines.orientation === 'row'
  const spans = isRow ? rows : columns
  const height = endOf(rows.at(-1)!) - rows[0].start
  const runs = lines.indices.filter(index => !lines.indices.includes(index - 1))
  return runs.map(first => {
    let last = first
    while (lines.indices.includes(last + 1)) last++
    if (!spans[last]) return null
    const start = isRow ? spans[first].start : Math.max(spans[first].start, visible.start)
    const end = isRow ? endOf(spans[last]) : Math.min(endOf(spans[last]), endOf(visible))
    const place = isRow
      ? { top: start, height: end - start, left: visible.start, width: visible.size }
      : { left: start, width: end - start, top: rows[0].start, height }
    return end > start && <div key={first} className="richkit-chosen-frame" style={place} />
  })
}

const endOf = ({ start, size }: Span) => start + size

/** Such a border is only hidden: while it is dragged, it still has to get the pointer. */
const isOutOfSight = (border: number, { visible }: TableLayout) =>
  border < visible.start || border > endOf(visible) + 2

/** Resizes a column under a finger: on the border itself, it would keep the page from scrolling. */
function TableColumnResizeGrip({ layout, column }: { layout: TableLayout; column: number }) {
  const translate = useTranslate()
  const place = endOf(layout.columns[column])
  return (
    <div
      className="richkit-table-column-resize-grip"
      style={{ left: place }}
      hidden={isOutOfSight(place, layout)}
      data-resize={column}
      title={translate('memo.table.resize.column')}
    />
  )
}

function DropCursor({ layout, target }: { layout: TableLayout; target: DropLine }) {
  const { orientation, index, isAfter } = target
  const { start, size } = orientation === 'row' ? layout.rows[index] : layout.columns[index]
  const place = isAfter ? start + size : start
  return (
    <div
      className={`richkit-table-dropcursor ${orientation}`}
      style={orientation === 'row' ? { top: place } : { left: place }}
    />
  )
}
