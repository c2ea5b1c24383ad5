import { type Attrs, Fragment, type Node, type Schema, type Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import {
  CellSelection,
  __clipCells as clipCells,
  findTable,
  isInTable,
  __pastedCells as pastedCells,
  type Rect,
  selectedRect,
  selectionCell,
  TableMap,
  tableNodeTypes,
} from '@tiptap/pm/tables'
import { dropPoint, Transform } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { createNodeDropGuard } from '../../editing/createNodeDropGuard.ts'
import { isInCell } from '../../editing/keepOutOfCells.ts'
import { restoreHeaderCellsInRect } from '../operations/cellAttrs.ts'
import { insertEmptyLine } from '../operations/changeLines.ts'
import { isMerged, rectCutsMergedCell } from '../operations/lineCells.ts'
import { hasHeaderLine, resolveTable, type TableInfo, tableAt } from '../operations/resolveTable.ts'
import { splitCellAt } from '../operations/unmergeCellsInLine.ts'
import { flattenTablesInSlice } from './flattenTablesInSlice.ts'

/**
 * Pastes cells over cells. Header lines stay what they are, the table grows for what doesn't fit, and tables never nest.
 */
export function pasteIntoTable(): Plugin {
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
      // Only a paste takes a whole table for its cells.
      handleDrop: (view, event, slice) =>
        createNodeDropGuard('table', isInCell)(view, event, slice) ||
        wouldPartCells(view.state.doc, dropTarget, slice),
      handlePaste(view, _event, slice) {
        if (!isInTable(view.state)) return false
        if (!resolveTable({ state: view.state })) return pasteAsText(view, slice)
        const placed = placeCells(view.state, slice)
        // Text goes to the caret.
        if (!placed) return false
        const transaction = replaceCells(view.state.tr, placed)
        view.dispatch(
          transaction.setMeta('paste', true).setMeta('uiEvent', 'pasteSlice').setMeta('keepsCaret', true),
        )
        return true
      },
    },
  })
}

/** Where words are dropped between cells, on the edge of a table, ProseMirror would tear it apart. */
function wouldPartCells(doc: Node, place: number | null, slice: Slice): boolean {
  const role = place !== null && doc.resolve(place).parent.type.spec.tableRole
  return (role === 'table' || role === 'row') && dropPoint(doc, place!, slice) === null
}

type CellArea = NonNullable<ReturnType<typeof pastedCells>>

interface PlacedCells {
  tablePos: number
  rect: Rect
  rows: readonly Fragment[]
}

/** The pasted cells, and which ones they replace; null for text at the caret. */
function placeCells(state: EditorState, slice: Slice): PlacedCells | null {
  const { selection, schema } = state
  const isSelected = selection instanceof CellSelection
  const pasted = pastedCells(slice) ?? (isSelected ? areaOf(cellWith(schema, slice)) : null)
  if (!pasted) return null
  const { map, tableStart, ...selected } = selectedRect(state)
  const [width, height] = [selected.right - selected.left, selected.bottom - selected.top]
  // More cells than are selected go on beside and below them.
  const fits = isSelected && pasted.width <= width && pasted.height <= height
  const first = map.map[selected.top * map.width + selected.left]
  const { top, left } = fits ? selected : map.findCell(first)
  const area = fillMerged(pasted, state) ?? (fits ? clipCells(pasted, width, height) : pasted)
  const rect = { top, left, bottom: top + area.height, right: left + area.width }
  return { tablePos: tableStart - 1, rect, rows: area.rows }
}

/** One cell takes the whole place of a merged one: prosemirror-tables would split that, and repeat the cell in each part. */
function fillMerged({ rows }: CellArea, state: EditorState): CellArea | null {
  const { selection } = state
  const target = selectionCell(state).nodeAfter!
  const [cell, ...others] = rows.flatMap(row => row.content)
  const isAlone = !others.length && !(selection instanceof CellSelection && selection.ranges.length > 1)
  if (!isAlone || !isMerged(target)) return null
  const { colspan, rowspan, colwidth } = target.attrs
  return areaOf(cell.type.create({ ...cell.attrs, colspan, rowspan, colwidth }, cell.content))
}

function areaOf(cell: Node): CellArea {
  const { colspan: width, rowspan: height } = cell.attrs
  return { width, height, rows: Array.from({ length: height }, (_, row) => Fragment.from(row ? null : cell)) }
}

function cellWith(schema: Schema, slice: Slice): Node {
  const cell = tableNodeTypes(schema).cell.createAndFill()!
  return new Transform(cell).replace(0, cell.content.size, slice).doc
}

function replaceCells(tr: Transaction, { tablePos, rect, rows }: PlacedCells): Transaction {
  const { top, left, bottom, right } = rect
  separateCells(tr, tablePos, rect)
  const before = tableAt(tr.doc, tablePos)!
  const headers = { row: hasHeaderLine(before, 'row'), column: hasHeaderLine(before, 'column') }
  growTable(tr, tablePos, rect)
  const { node, map, start } = tableAt(tr.doc, tablePos)!
  // From the last, so that the places of the others hold.
  for (let row = bottom - 1; row >= top; row--) {
    const [from, to] = [left, right].map(column => start + map.positionAt(row, column, node))
    tr.replaceWith(from, to, rows[row - top])
  }
  restoreHeaderCellsInRect(tr, tablePos, rect, headers)
  keepIdsInRect(tr, before, tablePos, rect)
  const table = tr.doc.nodeAt(tablePos)!
  // Not those of `tableAt`: repeated cells that span others can leave the table uneven, until it is repaired.
  const after = TableMap.get(table)
  const last = after.map[(bottom - 1) * after.width + right - 1]
  // The next letter would replace all that has been pasted, were it selected.
  return writeOnBehind(tr, start + last + table.nodeAt(last)!.nodeSize - 1)
}

/** Splits merged cells that reach over the border of the rectangle. */
function separateCells(tr: Transaction, tablePos: number, rect: Rect) {
  for (;;) {
    const { map, start } = tableAt(tr.doc, tablePos)!
    const inside = {
      ...rect,
      bottom: Math.min(rect.bottom, map.height),
      right: Math.min(rect.right, map.width),
    }
    if (!rectCutsMergedCell(map, inside)) return
    const cut = [...new Set(map.map)].find(cell => {
      const { top, left, bottom, right } = map.findCell(cell)
      const overlaps =
        top < inside.bottom && bottom > inside.top && left < inside.right && right > inside.left
      const isWithin =
        top >= inside.top && bottom <= inside.bottom && left >= inside.left && right <= inside.right
      return overlaps && !isWithin
    })
    if (cut === undefined || !splitCellAt(tr, tablePos, start + cut)) return
  }
}

/** Adds empty cells until the table has the whole rectangle. */
function growTable(tr: Transaction, tablePos: number, { bottom, right }: Rect) {
  const { node, map, start } = tableAt(tr.doc, tablePos)!
  let end = start + node.content.size
  for (const { nodeSize, lastChild } of [...node.children].reverse()) {
    const type = lastChild?.type ?? tableNodeTypes(node.type.schema).cell
    const cells = Array.from({ length: right - map.width }, () => type.createAndFill()!)
    if (cells.length) tr.insert(end - 1, cells)
    end -= nodeSize
  }
  for (let index = map.height; index < bottom; index++)
    insertEmptyLine(tr, tableAt(tr.doc, tablePos)!, { orientation: 'row', index })
}

/**
 * Gives pasted cells and their lines the ids of those that they replace: by them, a colleague who moves the cells meanwhile
 * gets what was pasted.
 */
function keepIdsInRect(tr: Transaction, before: TableInfo, tablePos: number, rect: Rect) {
  const table = tableAt(tr.doc, tablePos)
  if (!table) return
  for (const cell of table.map.cellsInRect(rect)) {
    const { top, left } = table.map.findCell(cell)
    if (top >= before.map.height || left >= before.map.width) continue
    const offset = before.map.map[top * before.map.width + left]
    const place = before.map.findCell(offset)
    // Of the cells that replace a merged one, the first gets its ids: two blocks with one id are taken for copies, and one goes.
    if (place.top !== top || place.left !== left) continue
    const old = before.node.nodeAt(offset)!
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
