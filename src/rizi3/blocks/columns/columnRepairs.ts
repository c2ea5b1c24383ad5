import type { Node } from '@tiptap/pm/model'
import { Fragment } from '@tiptap/pm/model'
import { Plugin, Selection, type Transaction } from '@tiptap/pm/state'
import { writeInOwnLine } from '../../editing/commands/writeOnBehind.ts'
import { createNodeDropGuard } from '../../editing/createNodeDropGuard.ts'
import {
  comesFromSharedDocument,
  inHistoryWith,
  rangesOnce,
  repairDocument,
} from '../../editing/yjs/repairDocument.ts'
import {
  blocksOf,
  isInColumn,
  isSelectionInColumns,
  unwrapNestedColumns,
  withoutOpenColumns,
} from './columnSlices.ts'
import { columnsIn, isEmptyColumn, removeColumnAt, replaceBlocks } from './columnSteps.ts'

/**
 * Removes a column when the user has emptied it. One that was made empty stays, and so does one that loses what isn't the
 * user's text: the typed text of a menu or the placeholder of an upload. Their removal is kept out of the history.
 */
export function columnsAutoClean(): Plugin {
  return new Plugin({
    appendTransaction(transactions, { doc: before, selection: old }, state) {
      const changes = transactions.filter(({ docChanged }) => docChanged)
      // WebKit empties a line before it inserts the word of an input method.
      const isOwn = changes.every(
        change =>
          !comesFromSharedDocument(change) &&
          !change.getMeta('composition') &&
          change.getMeta('addToHistory') !== false,
      )
      if (!changes.length || !isOwn) return null
      if (rangesOnce(before, changes).every(({ oldRange }) => oldRange.from === oldRange.to)) return null
      const { selection, tr: transaction } = state
      const isDrop = changes.some(change => change.getMeta('uiEvent') === 'drop')
      for (const { node, position } of allColumns(before).reverse()) {
        if (node.children.every(isBlank)) continue
        let now = position
        let isDeleted = false
        for (const { mapping } of changes) {
          const result = mapping.mapResult(now)
          now = result.pos
          isDeleted ||= result.deletedAfter
        }
        const column = isDeleted ? null : state.doc.nodeAt(now)
        if (column?.type.name !== 'column' || !isEmptyColumn(column)) continue
        const removed = removeColumnAt(transaction, transaction.mapping.map(now))
        const hasCaret = selection.from > now && selection.to < now + column.nodeSize
        // ProseMirror takes the caret from a deleted card to the next column. What is dropped takes it along.
        const hadCaret = !isDrop && old.from > position && old.to < position + node.nodeSize
        if (removed && (hasCaret || hadCaret)) writeInOwnLine(transaction, removed.caret)
      }
      return transaction.docChanged ? inHistoryWith(changes[0], transaction) : null
    },
  })
}

/** Whether a block holds nothing that could be deleted: an empty heading or list is a matter of form. */
function isBlank(block: Node): boolean {
  if (block.isTextblock) return block.content.size === 0
  return !block.isAtom && !block.type.spec.isolating && block.children.every(isBlank)
}

function allColumns(doc: Node) {
  const columns: ReturnType<typeof columnsIn> = []
  doc.forEach((node, position) => {
    if (node.type.name === 'columns') columns.push(...columnsIn(node, position))
  })
  return columns
}

/**
 * Puts containers right that pastes or colleagues have left with a single column, without a divider, or within a column.
 */
export function repairColumns(): Plugin {
  return repairDocument('repairColumns', ({ doc, tr: transaction }, change) => {
    const containers = new Set<number>()
    const collect = (node: Node, position: number) => {
      if (node.type.name === 'columns') containers.add(position)
      return !node.isTextblock
    }
    if (!change) doc.descendants(collect)
    else for (const { newRange } of change.ranges) doc.nodesBetween(newRange.from, newRange.to, collect)
    // From the last one up, so that the positions hold: what stands in a container is repaired before it.
    for (const position of [...containers].sort((one, other) => other - one))
      repairContainer(transaction, position, isInColumn(doc.resolve(position)))
    return transaction
  })
}

function repairContainer(transaction: Transaction, position: number, isNested: boolean) {
  const container = transaction.doc.nodeAt(position)!
  const columns = columnsIn(container, position)
  if (isNested || columns.length < 2) {
    const blocks = Fragment.from(blocksOf(container))
    replaceBlocks(transaction, position, position + container.nodeSize, blocks)
    return
  }
  const children: { node: Node; at: number }[] = []
  container.forEach((node, offset) => void children.push({ node, at: position + 1 + offset }))
  for (let index = children.length - 1; index >= 0; index--) {
    const { node, at } = children[index]
    const isTool = node.type.name === 'columnTool'
    const next = children[index + 1]?.node.type.name
    const previous = children[index - 1]?.node.type.name
    if (isTool && previous !== 'column') transaction.delete(at, at + node.nodeSize)
    if (!isTool && next !== 'columnTool')
      transaction.insert(at + node.nodeSize, node.type.schema.nodes.columnTool.create())
  }
}

/** Keeps the caret out of dividers. */
export function columnCaretGuard(): Plugin {
  return new Plugin({
    appendTransaction(_transactions, _before, { selection, doc, tr: transaction }) {
      const { $head } = selection
      let depth = $head.depth
      while (depth > 0 && $head.node(depth).type.name !== 'columnTool') depth--
      if (!depth) return null
      const before = doc.resolve($head.before(depth))
      const place = before.nodeBefore
        ? Selection.near(doc.resolve(before.pos - 1), -1)
        : Selection.near(doc.resolve($head.after(depth)), 1)
      return place.$head.parent.type.name === 'columnTool' ? null : transaction.setSelection(place)
    },
  })
}

/** Keeps pasted and dropped columns out of columns. */
export function columnsNestingGuard(): Plugin {
  return new Plugin({
    props: {
      transformPasted(slice, view) {
        const content = withoutOpenColumns(slice)
        return view.dragging ? content : unwrapNestedColumns(content, isSelectionInColumns(view.state))
      },
      handleDrop: (view, event, slice) =>
        createNodeDropGuard('columns', isInColumn)(view, event as DragEvent, slice),
    },
  })
}
