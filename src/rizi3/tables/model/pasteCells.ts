import { type Attrs, Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey, Selection, type Transaction } from '@tiptap/pm/state'
import {
  CellSelection,
  __clipCells as clipCells,
  findTable,
  __insertCells as insertCells,
  isInTable,
  __pastedCells as pastedCells,
  type Rect,
  selectedRect,
  selectionCell,
  TableMap,
  tableNodeTypes,
} from '@tiptap/pm/tables'
import { Transform } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { restoreHeaderCellsInRect } from '../operations/cellAttrs.ts'
import { isMerged, rectCutsMergedCell } from '../operations/lineCells.ts'
import { hasHeaderLine, resolveTable, type TableInfo, tableAt } from '../operations/resolveTable.ts'
import { splitCellAt } from '../operations/unmergeCellsInLine.ts'
import { flattenTablesInSlice } from './flattenTablesInSlice.ts'

/**
 * Pastes cells over cells. Header lines stay what they are, the table grows for what doesn't fit, and tables never nest.
 */
export function pasteCells(): Plugin {
  let dropTarget: number | null = null
  return new Plugin({
    key: new PluginKey('pastedHeaderNormalize'),
    props: {
      handleDOMEvents: {
        drop(view, event) {
          dropTarget = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos ?? null
        },
        paste() {
          dropTarget = null
        },
      },
      transformPasted(slice, view) {
        const { selection, doc } = view.state
        const $target = dropTarget === null ? selection.$from : doc.resolve(dropTarget)
        return flattenTablesInSlice(slice, findTable($target) !== null)
      },
      handlePaste(view, _event, slice) {
        if (!isInTable(view.state)) return false
        const table = resolveTable({ state: view.state })
        if (!table) return pasteAsText(view, slice)
        if (asOneUndoStep(view, () => fillMergedCell(view, slice))) return true
        makeRoom(view, slice)
        return asOneUndoStep(view, () => {
          separateTargetCells(view, slice)
          return pasteIntoCells(view, slice)
        })
      },
    },
  })
}

/**
 * prosemirror-tables only makes place for the cells here. It fails where the last one spans several rows at the table's right
 * edge, and elsewhere selects another one.
 */
function pasteIntoCells({ state, dispatch }: EditorView, slice: Slice): boolean {
  const { selection, schema, doc } = state
  const { tableStart, top, left, ...selected } = selectedRect(state)
  const isSelected = selection instanceof CellSelection
  const pasted = pastedCells(slice) ?? (isSelected ? areaOf(cellWith(schema, slice)) : null)
  if (!pasted) return false
  const cells = isSelected ? clipCells(pasted, selected.right - left, selected.bottom - top) : pasted
  const { width, height } = cells
  const rect = { top, left, bottom: top + height, right: left + width }
  const tablePos = tableStart - 1
  const before = tableAt(doc, tablePos)!
  const headers = { row: hasHeaderLine(before, 'row'), column: hasHeaderLine(before, 'column') }
  const place = Fragment.from(Array.from({ length: width }, () => cellWith(schema)))
  function fill(tr: Transaction) {
    const { node, map } = tableAt(tr.doc, tablePos)!
    const at = (row: number, column: number) => tableStart + map.positionAt(row, column, node)
    // From the last, so that the places of the others hold.
    for (let row = rect.bottom - 1; row >= top; row--)
      tr.replaceWith(at(row, left), at(row, rect.right), cells.rows[row - top])
    restoreHeaderCellsInRect(tr, tablePos, rect, headers)
    keepIdsInRect(tr, before, tablePos, rect)
    const table = tr.doc.nodeAt(tablePos)!
    const after = TableMap.get(table)
    const last = after.map[(rect.bottom - 1) * after.width + rect.right - 1]
    // The next letter would replace all that has been pasted, were it selected.
    dispatch(writeOnBehind(tr, tableStart + last + table.nodeAt(last)!.nodeSize - 1))
  }
  insertCells(state, fill, tableStart, rect, { width, height, rows: Array(height).fill(place) })
  return true
}

const areaOf = (cell: Node) => ({ width: 1, height: 1, rows: [Fragment.from(cell)] })

function cellWith(schema: Schema, slice = Slice.empty): Node {
  const cell = tableNodeTypes(schema).cell.createAndFill()!
  return slice.size ? new Transform(cell).replace(0, cell.content.size, slice).doc : cell
}

/**
 * Gives pasted cells and their lines the ids of those that they replace: by them, a colleague who moves the cells meanwhile
 * gets what was pasted.
 */
function keepIdsInRect(tr: Transaction, before: TableInfo | null, tablePos: number, rect: Rect) {
  const table = tableAt(tr.doc, tablePos)
  if (!table || !before) return
  for (const cell of table.map.cellsInRect(rect)) {
    const { top, left } = table.map.findCell(cell)
    if (top >= before.map.height || left >= before.map.width) continue
    const replacedCell = before.map.map[top * before.map.width + left]
    // A merged cell that several replace gives its ids to the first: of two blocks with one id, one is taken for a copy and goes.
    const start = before.map.findCell(replacedCell)
    if (start.top !== top || start.left !== left) continue
    const old = before.node.nodeAt(replacedCell)!
    const node = table.node.nodeAt(cell)!
    const keepId = (pos: number, { id }: Attrs) => id && tr.setNodeAttribute(pos, 'id', id)
    keepId(table.start + cell, old.attrs)
    node.forEach((line, offset, index) => {
      const replaced = old.maybeChild(index)
      if (line.isTextblock && replaced?.isTextblock) keepId(table.start + cell + 1 + offset, replaced.attrs)
    })
  }
}

/** Cells have no places in a table that others' edits made uneven, until it is repaired. What they hold goes into one cell. */
function pasteAsText(view: EditorView, slice: Slice): boolean {
  return pastedCells(slice) !== null && view.pasteText(slice.content.textBetween(0, slice.content.size, '\n'))
}

/**
 * Fills one merged cell with the one cell or the text that is pasted over it. prosemirror-tables would split it, and repeat
 * text in all its places.
 */
function fillMergedCell({ state, dispatch }: EditorView, slice: Slice): boolean {
  const { selection, schema, tr } = state
  const isSelected = selection instanceof CellSelection
  const { pos, nodeAfter } = selectionCell(state)
  const { type, attrs: own, nodeSize } = nodeAfter!
  if (!slice.size || !isMerged(nodeAfter!) || (isSelected && selection.ranges.length > 1)) return false
  const cells = pastedCells(slice)?.rows.flatMap(row => row.content)
  // Text goes to the caret.
  if (cells ? cells.length > 1 : !isSelected) return false
  const { attrs, content } = cells?.[0] ?? cellWith(schema, slice)
  const { id, colspan, rowspan, colwidth } = own
  const filled = type.create({ ...attrs, id, colspan, rowspan, colwidth }, content)
  tr.replaceWith(pos, pos + nodeSize, filled)
  dispatch(writeOnBehind(tr, pos + filled.nodeSize - 1))
  return true
}

/** The rectangle that pasted cells will cover; null when the slice holds no cells. */
function targetOf({ state }: EditorView, slice: Slice) {
  const { map, tableStart, ...selected } = selectedRect(state)
  if (state.selection instanceof CellSelection) return { ...selected, map, tableStart }
  const cells = pastedCells(slice)
  if (!cells) return null
  const { top, left } = selected
  return { map, tableStart, top, left, bottom: top + cells.height, right: left + cells.width }
}

/** More cells than are selected go on beside and below them. prosemirror-tables would leave out what doesn't fit. */
function makeRoom(view: EditorView, slice: Slice) {
  const { selection, tr } = view.state
  const cells = pastedCells(slice)
  if (!cells || !(selection instanceof CellSelection)) return
  const { top, left, bottom, right, map, tableStart } = selectedRect(view.state)
  if (cells.height <= bottom - top && cells.width <= right - left) return
  const first = tableStart + map.map[top * map.width + left]
  view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(first + 1))))
}

/**
 * Splits merged cells that reach over the border of the target: prosemirror-tables inserts their other half at a wrong
 * position.
 */
function separateTargetCells(view: EditorView, slice: Slice) {
  const target = targetOf(view, slice)
  if (!target) return
  const { tr, selection } = view.state
  const { tableStart, ...rect } = target
  while (true) {
    const { map } = tableAt(tr.doc, tableStart - 1)!
    const inside = {
      ...rect,
      bottom: Math.min(rect.bottom, map.height),
      right: Math.min(rect.right, map.width),
    }
    if (!rectCutsMergedCell(map, inside)) break
    const cut = [...new Set(map.map)].find(cell => {
      const { top, left, bottom, right } = map.findCell(cell)
      const overlaps =
        top < inside.bottom && bottom > inside.top && left < inside.right && right > inside.left
      const isWithin =
        top >= inside.top && bottom <= inside.bottom && left >= inside.left && right <= inside.right
      return overlaps && !isWithin
    })
    if (cut === undefined || !splitCellAt(tr, tableStart - 1, tableStart + cut)) break
  }
  if (!tr.docChanged) return
  const { map } = tableAt(tr.doc, tableStart - 1)!
  const cellAt = (row: number, column: number) => tableStart + map.map[row * map.width + column]
  if (selection instanceof CellSelection) {
    const { top, left, bottom, right } = rect
    tr.setSelection(CellSelection.create(tr.doc, cellAt(top, left), cellAt(bottom - 1, right - 1)))
  } else tr.setSelection(selection.map(tr.doc, tr.mapping))
  view.dispatch(tr)
}
