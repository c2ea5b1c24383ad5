import { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { isUneven } from '../operations/resolveTable.ts'

interface LostCell {
  cell: Node
  row: Node
  /** It came back by undo, not by what the user does now. */
  isRestored?: boolean
}

/** For each Y.Doc, the user's cells that went with their rows, as last seen. */
const lostCells = new WeakMap<Y.Doc, LostCell[]>()

/** Puts the content of cells back once their rows have empty ones in their places. */
export function putBackLater(yDoc: Y.Doc, cells: readonly LostCell[]) {
  lostCells.set(yDoc, [...(lostCells.get(yDoc) ?? []), ...cells])
}

/**
 * A row that a colleague moves before hearing of a new column is written anew without it, and gets an empty cell there later
 * (`repeatCellChanges`). What stood in the cell that this user had added is put back then.
 */
export function keepTextOfNewColumn(): Plugin {
  return new Plugin({
    view(view) {
      const binding: ProsemirrorBinding | undefined = ySyncPluginKey.getState(view.state)?.binding
      if (!binding) return {}
      const { doc: yDoc, mapping } = binding

      const collect = (transaction: Y.Transaction) => {
        if (transaction.local) return
        Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
          const type = item instanceof Y.Item && item.content instanceof Y.ContentType && item.content.type
          const parent = type && item.id.client === yDoc.clientID ? type.parent : null
          if (!parent?._item?.deleted) return
          const [cell, row] = [type, parent].map(each => mapping.get(each as Y.XmlElement))
          if (!(cell instanceof Node && row instanceof Node) || row.type.spec.tableRole !== 'row') return
          if (row.attrs.id && cell.textContent) putBackLater(yDoc, [{ cell, row }])
        })
      }
      const putBack = (_yDoc: Y.Doc, transactions: Y.Transaction[]) => {
        // While the editor writes a change of its own, y-tiptap misses further ones.
        const lost = lostCells.get(yDoc)
        if (!lost?.length || transactions.every(({ local }) => local)) return
        const { tr } = view.state
        const waiting = lost.filter(({ cell, row, isRestored }) => {
          const moved = findBlock(tr.doc, row.attrs.id)
          if (!moved) return false
          if (isUneven(TableMap.get(tr.doc.resolve(moved.position).parent))) return true
          const index = placeIn(moved.node, row, cell)
          const added = moved.node.maybeChild(index)
          const isNew = added && row.children.every(({ attrs }) => attrs.id !== added.attrs.id)
          if (!isNew || added.textContent) return false
          const before = moved.node.children.slice(0, index)
          const start = before.reduce((end, { nodeSize }) => end + nodeSize, moved.position + 1)
          tr.replaceWith(start, start + added.nodeSize, cell)
          if (isRestored) tr.setMeta('addToHistory', false)
          return false
        })
        lostCells.set(yDoc, waiting)
        if (tr.docChanged) view.dispatch(tr)
      }

      yDoc.on('beforeObserverCalls', collect)
      yDoc.on('afterAllTransactions', putBack)
      return {
        destroy() {
          yDoc.off('beforeObserverCalls', collect)
          yDoc.off('afterAllTransactions', putBack)
        },
      }
    },
  })
}

/** Where a cell belongs in the copy of its row: as far behind a cell that came along as it was before. */
function placeIn(copy: Node, row: Node, cell: Node): number {
  const ids = copy.children.map(({ attrs }) => attrs.id)
  const index = row.children.indexOf(cell)
  const left = row.children.findLastIndex(({ attrs }, at) => at <= index && ids.includes(attrs.id))
  return left < 0 ? index : ids.indexOf(row.child(left).attrs.id) + index - left
}
