import { Plugin } from '@tiptap/pm/state'
import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { without } from '../../collab/binding/leaveOutPresent.ts'
import { addedBlocks, elementOf, idOf, itemsOf } from '../../collab/binding/sharedItems.ts'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'

/** Two pages must not answer each other for ever. */
const MAX_RETURNS = 3

/**
 * A colleague who hasn't heard yet that this user deletes a column may move a row, or make it a header. Yjs can't move: the
 * row's cells are written anew, and one of them would stay without its column. This page deletes it, too, and undo brings it
 * back with the others.
 */
export function deleteReturnedCells(): Plugin {
  return new Plugin({
    view(view) {
      const binding: ProsemirrorBinding | undefined = ySyncPluginKey.getState(view.state)?.binding
      if (!binding) return {}
      const { doc: yDoc } = binding
      /** The cells of the columns that this user deleted, by id, each with those of its columns. */
      const deleted = new Map<
        string,
        { item: Y.Item; column: ReadonlyMap<string, Y.Item>; returns: number }
      >()

      const look = (transaction: Y.Transaction) => {
        if (transaction.local) {
          const column = deletedColumns(transaction)
          for (const [id, item] of column) deleted.set(id, { item, column, returns: 0 })
        }
        if (transaction.local || !deleted.size) return
        const returned = addedBlocks(transaction).filter(cell => {
          const known = deleted.get(idOf(cell)!)
          if (!known || known.item.redone || known.returns >= MAX_RETURNS) return false
          const present = new Set(rowsOf(cell).flatMap(row => row.toArray().map(each => idOf(each._item))))
          return [...known.column].some(([id, item]) => !rowOf(item)._item!.deleted && !present.has(id))
        })
        if (!returned.length) return
        yDoc.transact(deletion => {
          for (const cell of returned) {
            const known = deleted.get(idOf(cell)!)!
            known.returns++
            const { item } = known
            const step = undoManagerOf(yDoc).undoStack.find(({ deletions }) =>
              Y.isDeleted(deletions, item.id),
            )
            cell.delete(deletion)
            if (!step) continue
            step.deletions = Y.mergeDeleteSets([
              without(deletion, step.deletions, new Set([item])),
              deletion.deleteSet,
            ])
          }
        })
      }

      yDoc.on('afterTransaction', look)
      return { destroy: () => yDoc.off('afterTransaction', look) }
    },
  })
}

/**
 * The cells that a transaction deleted, by id, if it took some from each row. Those that it merged into others live on there.
 */
function deletedColumns(transaction: Y.Transaction): ReadonlyMap<string, Y.Item> {
  const moved = new Set(addedBlocks(transaction).map(idOf))
  const cells: Y.Item[] = []
  Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
    if (!(item instanceof Y.Item) || rowOf(item).nodeName !== 'tableRow' || rowOf(item)._item!.deleted) return
    const cell = idOf(item) && elementOf(item)
    if (cell && ![item, ...itemsOf(cell)].some(each => moved.has(idOf(each)))) cells.push(item)
  })
  const rows = new Set(cells.map(rowOf))
  const columns = cells.filter(cell => rowsOf(cell).every(row => rows.has(row)))
  return new Map(columns.map(cell => [idOf(cell)!, cell]))
}

function rowOf({ parent }: Y.Item): Y.XmlElement {
  return parent as Y.XmlElement
}

function rowsOf(cell: Y.Item): Y.XmlElement[] {
  return (rowOf(cell).parent as Y.XmlElement).toArray().filter(row => row instanceof Y.XmlElement)
}
