import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceAroundStep } from '@tiptap/pm/transform'

export const MIN_COLUMN_COUNT = 2
export const MAX_COLUMN_COUNT = 5
/** The least share of the row that a new column gets, and that it leaves to the others, in per cent. */
const MIN_SHARE = 10

/** How a new column gets its width: all equal, or a share in per cent while the others keep their proportions. */
type NewWidth = { mode: 'equal' } | { mode: 'pct'; pct: number }

const round = (share: number) => Math.round(share * 100) / 100

interface PlacedColumn {
  node: Node
  position: number
}

/** The columns of a container, without the dividers between them. */
export function columnsIn(container: Node, position: number): PlacedColumn[] {
  const columns: PlacedColumn[] = []
  container.forEach((node, offset) => {
    if (node.type.name === 'column') columns.push({ node, position: position + 1 + offset })
  })
  return columns
}

/** What each column takes of the row, in per cent. */
export function sharesOf(columns: readonly PlacedColumn[]): number[] {
  return columns.map(({ node }) => node.attrs.width ?? 100 / columns.length)
}

export function isEmptyColumn({ childCount, firstChild }: Node): boolean {
  return childCount === 1 && firstChild!.type.name === 'paragraph' && firstChild!.content.size === 0
}

/** The container around a column, with its place. */
function containerOf(transaction: Transaction, columnPosition: number) {
  const column = transaction.doc.nodeAt(columnPosition)
  if (column?.type.name !== 'column') return null
  const $column = transaction.doc.resolve(columnPosition)
  const container = $column.parent
  return container.type.name === 'columns' ? { container, position: $column.before(), column } : null
}

/** Puts a column right after another one. Answers where its content begins, or null where there is no column. */
export function addColumn(
  transaction: Transaction,
  columnPosition: number,
  content?: Fragment,
  width: NewWidth = { mode: 'equal' },
): number | null {
  const found = containerOf(transaction, columnPosition)
  if (!found || columnsIn(found.container, 0).length >= MAX_COLUMN_COUNT) return null
  const { column, columnTool } = transaction.doc.type.schema.nodes
  const added = column.createAndFill(null, content)
  if (!added) return null
  let after = columnPosition + found.column.nodeSize
  const next = transaction.doc.nodeAt(after)
  if (next?.type === columnTool) after += next.nodeSize
  transaction.insert(after, [added, columnTool.create()])
  redistributeColumnWidths(transaction, found.position, after, width)
  return after + 1
}

function redistributeColumnWidths(
  transaction: Transaction,
  position: number,
  newPosition: number,
  width: NewWidth,
) {
  const columns = columnsIn(transaction.doc.nodeAt(position)!, position)
  if (width.mode === 'equal') return setWidths(transaction, columns, () => null)
  const old = columns.filter(column => column.position !== newPosition)
  if (!old.length) return
  const share = Math.min(Math.max(width.pct, MIN_SHARE), 100 - MIN_SHARE * old.length)
  const shares = sharesOf(old)
  const sum = shares.reduce((total, each) => total + each, 0) || 1
  setWidths(transaction, columns, column =>
    column.position === newPosition ? share : (shares[old.indexOf(column)] / sum) * (100 - share),
  )
}

/** Brings the widths that are known to a sum of 100. */
function normalizeColumnWidths(transaction: Transaction, position: number) {
  const columns = columnsIn(transaction.doc.nodeAt(position)!, position)
  const shares = sharesOf(columns)
  const sum = shares.reduce((total, each) => total + each, 0)
  if (sum > 0 && columns.some(({ node }) => node.attrs.width !== null))
    setWidths(transaction, columns, column => (shares[columns.indexOf(column)] / sum) * 100)
}

export function setWidths(
  transaction: Transaction,
  columns: readonly PlacedColumn[],
  widthOf: (column: PlacedColumn) => number | null,
) {
  for (const column of columns) {
    const width = widthOf(column)
    const next = width === null ? null : round(width)
    if (next !== column.node.attrs.width) transaction.setNodeAttribute(column.position, 'width', next)
  }
}

/**
 * Takes a column out with its content. Of two, the other one's blocks take the container's place. Answers where the
 * caret goes and on which side it looks for a place, or null where there is no column.
 */
export function removeColumnAt(
  transaction: Transaction,
  columnPosition: number,
): { caret: number; bias: 1 | -1 } | null {
  const found = containerOf(transaction, columnPosition)
  if (!found) return null
  const { container, position, column } = found
  const columns = columnsIn(container, position)
  const isFirst = columns[0].position === columnPosition
  const end = position + container.nodeSize

  if (columns.length > 2) {
    let after = columnPosition + column.nodeSize
    const next = transaction.doc.nodeAt(after)
    if (next?.type.name === 'columnTool') after += next.nodeSize
    transaction.delete(columnPosition, after)
    normalizeColumnWidths(transaction, position)
    const previous = columns.findLast(each => each.position < columnPosition)
    return previous
      ? { caret: previous.position + previous.node.nodeSize - 1, bias: -1 }
      : { caret: position + 2, bias: 1 }
  }
  const other = columns.find(each => each.position !== columnPosition)
  if (!other || isEmptyColumn(other.node)) {
    replaceBlocks(transaction, position, end, Fragment.empty)
    return { caret: position, bias: 1 }
  }
  // Whoever writes in the other column keeps the caret.
  const [from, to] = [other.position + 1, other.position + other.node.nodeSize - 1]
  transaction.step(new ReplaceAroundStep(position, end, from, to, Slice.empty, 0))
  return isFirst ? { caret: position, bias: 1 } : { caret: position + other.node.content.size, bias: -1 }
}

/** Where nothing would be left, an empty line takes the place. */
export function replaceBlocks(transaction: Transaction, from: number, to: number, content: Fragment) {
  const { parent } = transaction.doc.resolve(from)
  const isOnly = parent.childCount === 1 && content.size === 0
  transaction.replaceWith(from, to, isOnly ? parent.type.schema.nodes.paragraph.create() : content)
}

/** Puts content beside a block, in two columns. Answers where the content begins, or null where it can't be done. */
export function wrapBlockInColumns(
  transaction: Transaction,
  position: number,
  content: Fragment,
  side: 'left' | 'right',
): number | null {
  const block = transaction.doc.nodeAt(position)
  const { columns, column, columnTool } = transaction.doc.type.schema.nodes
  const old = block && column.createAndFill(null, block)
  const added = column.createAndFill(null, content)
  if (!old || !added) return null
  // Not one node in both places: y-tiptap tells unchanged nodes by their identity, and would write a column anew with each letter.
  const tools = [columnTool.create(), columnTool.create()]
  const parts = side === 'left' ? [added, tools[0], old, tools[1]] : [old, tools[0], added, tools[1]]
  transaction.replaceWith(position, position + block.nodeSize, columns.create(null, parts))
  return side === 'left' ? position + 2 : position + 2 + old.nodeSize + tools[0].nodeSize
}
