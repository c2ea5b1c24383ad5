import type { Editor } from '@tiptap/core'
import { updateColumns } from '@tiptap/extension-table'
import type { Transaction } from '@tiptap/pm/state'
import { blockType } from '../../editing/blockTypes.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { MIN_COLUMN_WIDTH } from '../commands/evenTableColumns.ts'
import { captureLineIdentity, resolveLineIdentity } from '../operations/lineIdentity.ts'
import { slotsOfLine, type TableInfo, tableAt } from '../operations/resolveTable.ts'

/** The least width in px that a block needs in a cell. */
export function minCellWidthForNode(type: string): number {
  return blockType(type)?.minCellWidth ?? 0
}

/** Writes the width of a column into all cells that cover it. */
export function setColumnWidth(transaction: Transaction, table: TableInfo, column: number, width: number) {
  const { node, start, map } = table
  for (const cell of new Set(slotsOfLine(table, { orientation: 'column', index: column }))) {
    const { colspan, colwidth } = node.nodeAt(cell)!.attrs
    const widths: number[] = colwidth ? [...colwidth] : Array.from({ length: colspan }, () => 0)
    const at = column - map.colCount(cell)
    if (widths[at] === width) continue
    widths[at] = width
    transaction.setNodeAttribute(start + cell, 'colwidth', widths)
  }
}

function minWidthOf(table: TableInfo, column: number): number {
  let width = MIN_COLUMN_WIDTH
  for (const cell of new Set(slotsOfLine(table, { orientation: 'column', index: column }))) {
    const node = table.node.nodeAt(cell)!
    if (node.attrs.colspan > 1) continue
    node.descendants(({ type }) => {
      width = Math.max(width, minCellWidthForNode(type.name))
    })
  }
  return width
}

export interface ColumnResize {
  /** Shows the width for a border at this place. The document changes only at the end. */
  move(borderX: number): void
  end(): void
}

/** Begins to resize a column whose right border stands at `startX`. */
export function startColumnResize(
  editor: Editor,
  tablePos: number,
  column: number,
  startX: number,
): ColumnResize | null {
  const table = editor.isEditable ? tableAt(editor.state.doc, tablePos) : null
  const identity = captureLineIdentity(table?.node, 'column', [column])
  const frame = table && editor.view.nodeDOM(tablePos)
  if (!table || !identity || !(frame instanceof HTMLElement)) return null
  const element = frame.querySelector('table')!
  const columns = element.querySelector('colgroup')!
  const startWidth = widthOf(columns.children[column])
  const least = minWidthOf(table, column)
  let width = startWidth
  let pending = 0

  function show() {
    pending = 0
    const now = editor.isDestroyed ? null : findBlock(editor.state.doc, identity!.tableId)
    if (now) updateColumns(now.node, columns, element, MIN_COLUMN_WIDTH, column, width)
  }
  return {
    move(borderX) {
      width = Math.max(least, Math.round(startWidth + borderX - startX))
      pending ||= requestAnimationFrame(show)
    },
    end() {
      cancelAnimationFrame(pending)
      if (editor.isDestroyed) return
      // Others may have moved the table or its columns.
      const found = findBlock(editor.state.doc, identity.tableId)
      const index = resolveLineIdentity(found?.node, identity)?.[0]
      const target = found && tableAt(editor.state.doc, found.position)
      const { tr } = editor.state
      if (target && index !== undefined && width !== startWidth) setColumnWidth(tr, target, index, width)
      if (tr.docChanged) editor.view.dispatch(tr)
      else show()
    },
  }
}

function widthOf(column: Element | undefined): number {
  // WebKit gives `col` elements no box.
  const width = column?.getBoundingClientRect().width
  return (
    width || Number.parseFloat((column as HTMLElement | undefined)?.style.width ?? '') || MIN_COLUMN_WIDTH
  )
}
