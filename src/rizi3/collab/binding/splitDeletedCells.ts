import { Node, type ResolvedPos } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { deletedByServer } from './receiveUpdate.ts'
import { addIds, attributesOf, elementOf, elementsIn, idOf } from './sharedItems.ts'
import { undoManagerOf } from './undoManager.ts'

interface LostCell {
  node: Node
  /** The deleted cell in whose place it belongs. */
  old: Y.XmlElement
}

/**
 * Splits a cell that this user merged when a colleague, who hasn't heard of it, deletes the row or column in which it begins:
 * what stood in other rows and columns returns there.
 */
export function splitDeletedCells(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc, mapping } = binding
  let lost: LostCell[] = []
  let $caret: ResolvedPos | undefined

  function collect(transaction: Y.Transaction) {
    if (transaction.local) return
    Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
      const element = item instanceof Y.Item ? elementOf(item) : null
      const cell = element && mapping.get(element)
      if (!(cell instanceof Node) || !(cell.attrs.colspan > 1 || cell.attrs.rowspan > 1)) return
      lost.push(...lostCells(binding, element!, cell))
      $caret = binding.prosemirrorView?.state.selection.$head
    })
  }

  function putBack(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    const view = binding.prosemirrorView
    if (!view || !lost.length || transactions.every(({ local }) => local)) return
    const cells = lost
    const { parent: line, parentOffset } = $caret!
    lost = []
    $caret = undefined
    yDoc.transact(() => {
      for (const { node, old } of cells) {
        const cell = new Y.XmlElement(node.type.name)
        ;(old.parent as Y.XmlElement).insertAfter(old, [cell])
        updateYFragment(yDoc, cell, node, binding)
      }
    })
    const present =
      cells.some(({ node }) => node.children.includes(line)) && findBlock(view.state.doc, line.attrs.id)
    if (!present) return
    const { doc, tr } = view.state
    view.dispatch(tr.setSelection(TextSelection.near(doc.resolve(present.position + 1 + parentOffset))))
  }

  yDoc.on('beforeObserverCalls', collect)
  yDoc.on('afterAllTransactions', putBack)
  return () => {
    yDoc.off('beforeObserverCalls', collect)
    yDoc.off('afterAllTransactions', putBack)
  }
}

/** The cells that this user merged into a deleted one, as far as their rows and columns are left. */
function lostCells({ doc: yDoc, type, mapping }: ProsemirrorBinding, element: Y.XmlElement, merged: Node) {
  const { undoStack } = undoManagerOf(yDoc)
  const spans = ['rowspan', 'colspan'].flatMap(name => element._map.get(name) ?? [])
  const merge = undoStack.find(({ insertions }) => spans.some(({ id }) => Y.isDeleted(insertions, id)))
  const present = new Set<unknown>()
  addIds(type, present)
  const isPresent = ({ attrs }: Node) => present.has(attrs.id)
  if (!merge || [merged, ...merged.children].some(isPresent)) return []

  const table = element.parent!.parent as Y.XmlElement
  const cells = elementsIn(table)
    .flatMap(elementsIn)
    .filter(({ _item }) => Y.isDeleted(merge.deletions, _item!.id))
  if (!cells.length) return []
  // Undoing the merge would bring them back once more.
  undoStack.splice(undoStack.indexOf(merge), 1)
  // `bringToCopies` would look for a place for the others, too.
  for (const block of elementsIn(element)) mapping.delete(block)

  const contents = new Map(cells.map(cell => [cell, [] as Node[]]))
  let owner: Y.XmlElement | undefined
  for (const block of merged.children) {
    // What was written since belongs to the block before it.
    owner = cells.find(cell => elementsIn(cell).some(({ _item }) => idOf(_item) === block.attrs.id)) ?? owner
    if (owner) contents.get(owner)!.push(block)
  }

  const shown = mapping.get(table) as Node
  const map = TableMap.get(shown)
  const { top, bottom, right } = map.findCell(map.map.find(at => shown.nodeAt(at) === merged)!)
  const others = [...shown.children.keys()].filter(
    row => (row < top || row >= bottom) && isPresent(shown.child(row)),
  )
  const deleted = deletedByServer(yDoc)
  const isDeletedToo = ({ _item }: Y.XmlElement) => !deleted || Y.isDeleted(deleted, _item!.id)
  /** Whether the column of a cell is left. Cells of other rows tell it, unless the merged one took all rows. */
  const isLeft = (column: number, cell: Y.XmlElement) =>
    others.length
      ? others.some(row => isPresent(shown.nodeAt(map.map[row * map.width + column])!))
      : !isPresent(shown.child(top)) || (cells.some(isDeletedToo) && !isDeletedToo(cell))

  const lost: LostCell[] = []
  let column = right
  for (const [at, old] of [...cells.entries()].reverse()) {
    if (old.parent !== cells[at + 1]?.parent) column = right
    const node = shown.type.schema.nodes[old.nodeName].create(attributesOf(old._map), contents.get(old))
    column -= node.attrs.colspan
    if (!old.parent!._item!.deleted && node.childCount && isLeft(column, old)) lost.push({ node, old })
  }
  return lost
}
