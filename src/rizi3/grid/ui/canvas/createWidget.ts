import { registerAnimation, registerMenu, registerTooltip } from '@visactor/vtable/es/components'
import { ListTable } from '@visactor/vtable/es/ListTable'
import { registerTextCell } from '@visactor/vtable/es/scenegraph/group-creater/cell-type'
import { InteractionState } from '@visactor/vtable/es/ts-types'
import { registerForVrender } from '@visactor/vtable/es/vrender'
import { addStyles, styleRoot } from '../../../ui/styleRoot.ts'
import type { GridRecord } from '../../core/index.ts'
import { isCoarsePointer, SIZE } from '../tokens.ts'
import type { buildColumns } from './columns.ts'
import { gridTheme } from './theme.ts'

registerForVrender()
registerTextCell()
registerTooltip()
registerMenu()
registerAnimation()

export type Widget = ListTable

/** Device pixels per CSS pixel in pictures. */
export const PICTURE_RATIO = 2

interface WidgetOptions {
  columns: ReturnType<typeof buildColumns>
  /** So many columns hold fields. */
  fieldCount(): number
  isStatic: boolean
  mayResizeRow(col: number, row: number): boolean
  /** The numbers of rows whose height isn't the usual one. */
  rowHeights(): (readonly [row: number, height: number])[]
}

/**
 * Makes the canvas table. It draws, scrolls, selects and drags; it never edits: an editor of its own keeps the number of its
 * row while rows come and go, so that its text would land in another record.
 */
export function createWidget(container: HTMLElement, options: WidgetOptions): Widget {
  const { columns, fieldCount, isStatic, mayResizeRow, rowHeights } = options
  const isTouched = isCoarsePointer()
  const widget = new ListTable(container, {
    records: [],
    columns: columns as never,
    theme: gridTheme() as never,
    editCellTrigger: 'api',
    keyboardOptions: {
      editCellOnEnter: false,
      moveFocusCellOnTab: false,
      selectAllOnCtrlA: false,
      copySelected: false,
      cutSelected: false,
      pasteValueToCell: false,
      // A second range would be joined with the first one, and cleared with all between them.
      ctrlMultiSelect: false,
    },
    select: {
      disableSelect: col => col >= fieldCount(),
      disableHeaderSelect: true,
      disableDragSelect: isTouched,
    },
    dragOrder: { dragHeaderMode: isTouched || isStatic ? 'none' : 'column' },
    // The order of rows and columns belongs to the store.
    customConfig: { notUpdateInColumnRowMove: true },
    rowResizeMode: isStatic ? 'none' : 'body',
    columnResizeMode: isStatic ? 'none' : 'header',
    // It measures titles and plain texts only: tags, persons and files would be cut off.
    disableDblclickAutoResizeColWidth: true,
    limitMinHeight: SIZE.rowHeight,
    limitMinWidth: SIZE.minColWidth,
    enableLineBreak: true,
    maxCharactersNumber: Number.POSITIVE_INFINITY,
    defaultRowHeight: SIZE.rowHeight,
    defaultHeaderRowHeight: SIZE.headerHeight,
    widthMode: 'standard',
    overscrollBehavior: 'auto',
  } as ConstructorParameters<typeof ListTable>[1])
  // The keyboard works in the selected cell's text field, not in the widget. A double click would focus its input.
  widget.getElement().tabIndex = -1
  container.querySelector('input')!.disabled = true
  const mayResize = widget._canResizeRow.bind(widget)
  widget._canResizeRow = (col, row) => mayResizeRow(col, row) && mayResize(col, row)
  narrowResizeZone(widget)
  keepRowHeights(widget, rowHeights)
  steadyDrags(widget, container)
  keepSelectionUnderTouch(widget)
  leaveTouchToPage(widget, container)
  selectAfterWheel(widget)
  releaseScrollBars(widget)
  bringStylesAlong()
  return widget
}

/** From here on a press is a drag, in pixels. */
const DRAG_START = 4

/** Whether the pointer has only trembled between two events. */
export const isShake = (from: MouseEvent, to: MouseEvent) =>
  Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY) < DRAG_START

/**
 * By itself, the widget takes a click that moves by two pixels for a drag, and hands shake. And it puts a column down where
 * the last movement was that it heard of: a quick hand lets go before the browser tells of the next one.
 */
function steadyDrags(widget: Widget, container: HTMLElement) {
  let pressed: PointerEvent | undefined
  const hold = (event: MouseEvent) => {
    if (event.buttons && pressed && isShake(pressed, event)) event.stopPropagation()
    else pressed = undefined
  }
  const press = (event: PointerEvent) => {
    pressed = event
    // The widget listens to the document.
    window.addEventListener('pointerup', drop, { capture: true, once: true })
  }
  const drop = (event: PointerEvent) => {
    if (widget.isReleased || (pressed && isShake(pressed, event))) return
    const { stateManager, eventManager } = widget
    if (!stateManager.isMoveCol() || stateManager.columnMove.rowSource !== 0) return
    const { x, y } = widget._getMouseAbstractPoint(event)
    eventManager.dealColumnMover(x, y, event)
  }
  container.addEventListener('pointerdown', press, true)
  container.addEventListener('pointermove', hold, true)
  container.addEventListener('mousemove', hold, true)
}

/**
 * Right after this event, VTable calls `removeAllRanges` on the page's selection. Under a finger that scrolls, the memo
 * still has the focus, and its caret would go to the start.
 */
function keepSelectionUnderTouch(widget: Widget) {
  widget.on('mousedown_table', ({ event }: { event?: Event }) => {
    const selection = getSelection()
    if (!selection || (event as PointerEvent | undefined)?.pointerType !== 'touch') return
    selection.removeAllRanges = () => void Reflect.deleteProperty(selection, 'removeAllRanges')
  })
}

/**
 * At the end of a table, the browser scrolls the page on, and `touchmove` can't be cancelled any more. VTable would go on
 * scrolling by `pageY`, which the page's own scrolling changes, and the last rows would go out of sight again.
 */
function leaveTouchToPage({ eventManager }: Widget, container: HTMLElement) {
  const leave = ({ cancelable }: TouchEvent) => {
    if (!cancelable) Object.assign(eventManager, { isTouchdown: false, touchMovePoints: [] })
  }
  container.addEventListener('touchmove', leave, { capture: true, passive: true })
}

/** For 100 ms after the wheel has turned, VTable ignores which cells it shall select. */
function selectAfterWheel({ stateManager }: Widget) {
  const select = stateManager.updateSelectPos.bind(stateManager)
  stateManager.updateSelectPos = (...args) => {
    if (stateManager.interactionState === InteractionState.scrolling)
      stateManager.updateInteractionState(InteractionState.default)
    select(...args)
  }
}

/** Where a row can be resized, in pixels on both sides of its lower edge. */
export const ROW_EDGE = 4

/** By itself, the widget takes almost half of a row for the edges by which rows are resized. */
function narrowResizeZone({ scenegraph }: Widget) {
  const findRow = scenegraph.getResizeRowAt.bind(scenegraph)
  scenegraph.getResizeRowAt = (x, y, cell) => {
    const { y1, y2 } = cell?.globalAABBBounds ?? { y1: 0, y2: 0 }
    const isAtEdge = cell && (y - y1 < ROW_EDGE || y2 - y < ROW_EDGE)
    return isAtEdge ? findRow(x, y, cell) : { col: -1, row: -1 }
  }
}

/**
 * VTable forgets the heights of rows when it creates all cells anew. They have to be back before it does: set afterwards,
 * they would move rows that are drawn already, and scroll a table that is at its end.
 */
function keepRowHeights(widget: Widget, rowHeights: WidgetOptions['rowHeights']) {
  const { internalProps, scenegraph } = widget
  const draw = scenegraph.createSceneGraph.bind(scenegraph)
  scenegraph.createSceneGraph = () => {
    widget.clearRowHeightCache()
    internalProps.layoutMap.clearCellRangeMap()
    for (const [row, height] of rowHeights()) {
      if (row < 1) continue
      widget._setRowHeight(row, Math.max(height, SIZE.rowHeight))
      internalProps._heightResizedRowMap.add(row)
    }
    draw(true)
  }
}

export interface PictureOptions {
  columns: readonly object[]
  records: readonly GridRecord[]
  /** In CSS pixels. */
  width: number
  height: number
}

/** A table that is drawn once, for a picture. Without a size of its own, the canvas would be empty. */
export function createPictureWidget(container: HTMLElement, options: PictureOptions): Widget {
  const { columns, records, width, height } = options
  const widget = new ListTable(container, {
    records: [...records],
    columns: columns as never,
    theme: gridTheme() as never,
    defaultRowHeight: SIZE.rowHeight,
    defaultHeaderRowHeight: SIZE.headerHeight,
    canvasWidth: Math.ceil(width),
    canvasHeight: height,
    widthMode: 'standard',
    pixelRatio: PICTURE_RATIO,
    editCellTrigger: 'api',
  } as ConstructorParameters<typeof ListTable>[1])
  releaseScrollBars(widget)
  return widget
}

/**
 * VTable releases two of its four scroll bars. Each of them listens to the whole page, and would keep the table in memory,
 * and with it the memo around it.
 */
function releaseScrollBars(widget: Widget) {
  const { frozenHScrollBar, rightFrozenHScrollBar } = widget.scenegraph.component
  widget.addReleaseObj(frozenHScrollBar)
  widget.addReleaseObj(rightFrozenHScrollBar)
}

/** The widget puts its style sheets into the document's head, where they don't reach into a shadow root. */
function bringStylesAlong() {
  if (styleRoot() === document) return
  for (const sheet of document.head.querySelectorAll('style[id^=vtable]')) addStyles(sheet.textContent)
}
