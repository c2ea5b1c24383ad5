import type { Attrs, Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey, Selection, type Transaction } from '@tiptap/pm/state'
import {
  CellSelection,
  findTable,
  isInTable,
  __pastedCells as pastedCells,
  handlePaste as pasteIntoCells,
  type Rect,
  selectedRect,
} from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { restoreHeaderCellsInRect } from '../operations/cellAttrs.ts'
import { rectCutsMergedCell } from '../operations/lineCells.ts'
import {
  hasHeaderLine,
  resolveTable,
  selectedCells,
  type TableInfo,
  tableAt,
} from '../operations/resolveTable.ts'
import { splitCellAt } from '../operations/unmergeCellsInLine.ts'
import { flattenTablesInSlice } from './flattenTablesInSlice.ts'

/**
 * Pastes cells over cells. Header lines stay what they are, the table grows for what doesn't fit, and tables never nest.
 */
export function pasteCells(): Plugin {
  let headers: { row: boolean; column: boolean } | undefined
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
      handlePaste(view, event, slice) {
        if (!isInTable(view.state)) return false
        const table = resolveTable({ state: view.state })
        if (!table) return pasteAsText(view, slice)
        makeRoom(view, slice)
        headers = { row: hasHeaderLine(table, 'row'), column: hasHeaderLine(table, 'column') }
        try {
          return asOneUndoStep(view, () => {
            separateTargetCells(view, slice)
            return pasteIntoCells(view, event, slice)
          })
        } finally {
          headers = undefined
        }
      },
    },
    appendTransaction(transactions, before, state) {
      const { selection, tr } = state
      if (!headers || !(selection instanceof CellSelection)) return null
      if (!transactions.some(({ docChanged }) => docChanged)) return null
      const tablePos = selection.$anchorCell.start(-1) - 1
      const rect = selectedCells(selection)
      restoreHeaderCellsInRect(tr, tablePos, rect, headers)
      keepIdsInRect(tr, tableAt(before.doc, tablePos), tablePos, rect)
      // The next letter would replace all that has been pasted, were it selected.
      const { pos, nodeAfter } = selection.$headCell
      return writeOnBehind(tr, pos + nodeAfter!.nodeSize - 1)
    },
  })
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
    const old = before.node.nodeAt(before.map.map[top * before.map.width + left])!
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
