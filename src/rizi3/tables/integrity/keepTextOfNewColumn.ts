import { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { isUneven } from '../operations/resolveTable.ts'

interface LostCell {
  cell: Node
  tableId: string
  rowId: string
  /** The other cells of its column. */
  columnIds: string[]
}

/**
 * A row that a colleague moves before hearing of a new column is written anew without it, and gets an empty cell there later
 * (`repeatCellChanges`). What this user has written in that cell is put back then.
 */
export function keepTextOfNewColumn(): Plugin {
  return new Plugin({
    view(view) {
      const binding: ProsemirrorBinding | undefined = ySyncPluginKey.getState(view.state)?.binding
      if (!binding) return {}
      const { doc: yDoc, mapping } = binding
      let lost: LostCell[] = []

      const collect = (transaction: Y.Transaction) => {
        if (transaction.local) return
        Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
          const type = item instanceof Y.Item && item.content instanceof Y.ContentType && item.content.type
          if (!(type instanceof Y.XmlElement) || item.id.client !== yDoc.clientID) return
          const cell = mapping.get(type)
          if (!(cell instanceof Node) || !/cell/.test(cell.type.spec.tableRole) || !cell.textContent) return
          const place = (type.parent as Y.XmlElement)._item!.deleted ? placeOf(view.state.doc, cell) : null
          if (place) lost.push(place)
        })
      }
      const putBack = (_yDoc: Y.Doc, transactions: Y.Transaction[]) => {
        // While the editor writes a change of its own, y-tiptap misses further ones.
        if (!lost.length || !view.editable || transactions.every(({ local }) => local)) return
        const { tr } = view.state
        lost = lost.filter(each => {
          const table = findBlock(tr.doc, each.tableId)
          if (!table || findBlock(tr.doc, each.cell.attrs.id)) return false
          const map = TableMap.get(table.node)
          if (isUneven(map)) return true
          const idAt = (cell: number) => table.node.nodeAt(cell)!.attrs.id
          const row = table.node.children.findIndex(({ attrs }) => attrs.id === each.rowId)
          const beside = map.map.find(cell => each.columnIds.includes(idAt(cell)))
          if (row < 0 || beside === undefined) return false
          const from = map.map[row * map.width + map.colCount(beside)]
          const target = table.node.nodeAt(from)!
          const start = table.position + 1 + from + 1
          if (!target.textContent) tr.replaceWith(start, start + target.content.size, each.cell.content)
          return false
        })
        if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false))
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

function placeOf(doc: Node, cell: Node): LostCell | null {
  const found = findBlock(doc, cell.attrs.id)
  if (!found) return null
  const $cell = doc.resolve(found.position)
  const table = $cell.node(-1)
  const map = TableMap.get(table)
  const column = map.colCount(found.position - $cell.start(-1))
  const ids = table.children.map((_, row) => table.nodeAt(map.map[row * map.width + column])?.attrs.id)
  return {
    cell,
    tableId: table.attrs.id,
    rowId: $cell.parent.attrs.id,
    columnIds: ids.filter(id => id && id !== cell.attrs.id),
  }
}
