import { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { TableMap, tableNodeTypes } from '@tiptap/pm/tables'
import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { sharedElement } from '../../collab/binding/refitSharedContent.ts'
import { isOwnCopy } from '../../collab/binding/removeTwins.ts'
import { childrenOf, idOf, itemsOf } from '../../collab/binding/sharedItems.ts'
import { isUneven } from '../operations/resolveTable.ts'

type Delta = readonly { retain?: number; insert?: unknown[] | string | object; delete?: number }[]

interface ChangedRow {
  row: Y.XmlElement
  delta: Delta
  /** How many cells it had. */
  countBefore: number
  growth: number
  /** The ids of the deleted cells. */
  deletedIds: unknown[]
  /** Inserted cells that stood elsewhere in the row, with their place there: Yjs can't move, so they were written anew. */
  moved: Map<Y.XmlElement, number>
}

/**
 * When somebody adds, deletes or moves a column while this user adds a row, that row lacks the change. This client
 * repeats it there. It touches only rows that the remote transaction left alone, that had as many cells as the changed
 * ones, and that this client wrote, and repeats no repetitions: otherwise clients answer each other's changes for ever. It does the same after its own
 * undo, which knows nothing of a later row that stays because a colleague has written in it.
 */
export function repeatCellChanges(): Plugin {
  return new Plugin({
    view(view) {
      const binding: ProsemirrorBinding | undefined = ySyncPluginKey.getState(view.state)?.binding
      if (!binding) return {}
      const { type: shared, doc: document } = binding
      let changed: ChangedRow[] = []
      let touched = new Set<unknown>()

      // A delta can only be read while Yjs calls the observers.
      const collect = (events: Y.YEvent<Y.AbstractType<unknown>>[], transaction: Y.Transaction) => {
        const isUndo = transaction.origin instanceof Y.UndoManager
        if ((transaction.local && !isUndo) || !view.editable) return
        const merged = new Set<unknown>(events.filter(isMerge).map(({ target }) => rowAround(target)?.parent))
        // Of cells that this page has deleted, Yjs tells the observers nothing.
        const isNew = ({ id }: Y.Item | Y.GC) => id.clock >= (transaction.beforeState.get(id.client) ?? 0)
        Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
          if (!(item instanceof Y.Item) || !/^(col|row)span$/.test(item.parentSub ?? '')) return
          const cell = item.parent as Y.AbstractType<unknown>
          if (isNew(item) && !isNew(cell._item!)) merged.add(rowAround(cell)?.parent)
        })
        changed.push(...events.flatMap(changedRow).filter(({ row }) => !merged.has(row.parent)))
        for (const { target } of events) touched.add(rowAround(target))
      }
      const repeat = (_document: Y.Doc, transactions: Y.Transaction[]) => {
        // While the editor writes a change of its own, y-tiptap misses further ones. This is called again after that.
        if (transactions.every(({ origin }) => origin === ySyncPluginKey)) return
        const tables = new Map<Y.XmlElement, ChangedRow[]>()
        for (const each of changed) getOrAdd(tables, each.row.parent as Y.XmlElement, () => []).push(each)
        changed = []
        // Without an origin, the change stays out of the undo history.
        if (tables.size) document.transact(() => tables.forEach(repeatInOwnRows))
        touched = new Set()
      }
      const repeatInOwnRows = (rows: ChangedRow[], table: Y.XmlElement) => {
        const shown = binding.mapping.get(table)
        if (!(shown instanceof Node)) return
        // What another client repeated in rows of its own leaves the oldest row alone.
        const oldest = oldestRow(table)
        // Sorting a row moves cells in that row only.
        const isSorted = rows.length === 1 && rows[0].moved.size > 0
        if (rows.every(({ row }) => row !== oldest) || isSorted) return
        // Merging and splitting change the number of cells too, and leave the table even.
        const isEven = !isUneven(TableMap.get(shown))
        const known = isEven ? rows.filter(({ moved, growth }) => moved.size || !growth) : rows
        const followed = new Set(rows.map(({ row }) => row))
        const own = table
          .toArray()
          .filter((row): row is Y.XmlElement => row instanceof Y.XmlElement && !followed.has(row))
          .filter(row => row._item?.id.client === document.clientID && !(isEven && touched.has(row)))
          .map(row => ({ row, like: known.findLast(({ countBefore }) => countBefore === row.length) }))
          .filter((pair): pair is { row: Y.XmlElement; like: ChangedRow } => pair.like !== undefined)
        const emptyCell = (like?: Y.XmlElement) => {
          const types = tableNodeTypes(view.state.schema)
          return sharedElement(
            (like?.nodeName === types.header_cell.name ? types.header_cell : types.cell).createAndFill()!,
          )
        }
        const keepsDeleted = own.some(({ row, like }) => deletesText(row, like))
        if (keepsDeleted && own.some(({ like }) => like.moved.size)) return
        for (const { row, like } of own) applyToRow(row, like, keepsDeleted, emptyCell)
        if (keepsDeleted) for (const change of rows) giveBackDeleted(change, emptyCell)
      }

      shared.observeDeep(collect)
      document.on('afterAllTransactions', repeat)
      return {
        destroy() {
          shared.unobserveDeep(collect)
          document.off('afterAllTransactions', repeat)
        },
      }
    },
  })
}

/**
 * The first row that was written with the table: whoever has the table has this row, too. Rows in which this page has written
 * cells anew miss what others do with the old ones.
 */
function oldestRow(table: Y.XmlElement): unknown {
  const isLater = (row: Y.XmlElement) => Number(row._item!.id.client !== table._item!.id.client)
  const isKept = (row: unknown): row is Y.XmlElement =>
    row instanceof Y.XmlElement && !row.toArray().some(cell => isOwnCopy(table.doc!, cell as Y.XmlElement))
  const rows = table.toArray().filter(isKept)
  const [oldest] = rows.sort((one, other) => {
    const [a, b] = [one._item!.id, other._item!.id]
    return isLater(one) - isLater(other) || a.client - b.client || a.clock - b.clock
  })
  return oldest
}

/** Whether cells were merged into this one: that takes cells from some rows, and no column. */
function isMerge(event: Y.YEvent<Y.AbstractType<unknown>>): boolean {
  const { attributesChanged, changes } = event as Y.YXmlEvent
  return changes.added.size > 0 && ['colspan', 'rowspan'].some(name => attributesChanged?.has(name))
}

function changedRow(event: Y.YEvent<Y.AbstractType<unknown>>): ChangedRow[] {
  const { target: row, changes } = event
  if (!(row instanceof Y.XmlElement) || row.nodeName !== 'tableRow') return []
  const delta = withoutRenamed(changes.delta as Delta, event)
  const growthOf = (steps: Delta) =>
    steps.reduce((sum, step) => sum + insertedBy(step).length - (step.delete ?? 0), 0)
  const growth = growthOf(delta)
  const inserted = delta.flatMap(insertedBy)
  const moved = movedCells(event, inserted)
  const stayed = new Set(childrenOf(row).map(idOf))
  const deletedIds = itemsOf(row)
    .filter(item => event.deletes(item) && !stayed.has(idOf(item)))
    .map(idOf)
  const isChanged = growth || moved.size || shiftsCells(delta)
  return isChanged
    ? [{ row, delta, countBefore: row.length - growthOf(changes.delta as Delta), growth, moved, deletedIds }]
    : []
}

/**
 * A delta in which cells that became header cells, or plain ones, stay: each is written anew right behind its old one
 * (`keepCellPlaces`). An undo puts back cells in front of the old ones.
 */
function withoutRenamed(delta: Delta, event: Y.YEvent<Y.AbstractType<unknown>>): Delta {
  const steps: { retain?: number; insert?: Y.XmlElement[]; delete?: number }[] = []
  for (const step of delta) {
    if (!step.insert) steps.push({ ...step } as { retain?: number; delete?: number })
    for (const cell of insertedBy(step)) {
      // Faulty clients write other things among the cells.
      const old = cell instanceof Y.XmlElement ? oldCell(cell) : null
      const deletion = old && event.deletes(old) ? steps.findLast(each => each.delete) : null
      if (deletion) {
        deletion.delete!--
        steps.push({ retain: 1 })
      } else if (!old) steps.push({ insert: [cell] })
    }
  }
  return steps
}

/** The deleted cell that a cell took the place of. */
function oldCell({ _item }: Y.XmlElement): Y.Item | null {
  const id = _item ? idOf(_item) : undefined
  let before = _item?.left
  // Somebody else may have written the same cell there.
  while (before && !before.deleted && idOf(before) === id) before = before.left
  return before?.deleted && id !== undefined && idOf(before) === id ? before : null
}

/** Whether cells that stay have another place now, as when one column is deleted and another added. */
function shiftsCells(delta: Delta): boolean {
  let shift = 0
  return delta.some(step => {
    shift += insertedBy(step).length - (step.delete ?? 0)
    return step.retain && shift !== 0
  })
}

/** A cell that is written anew elsewhere keeps its id. */
function movedCells(event: Y.YEvent<Y.AbstractType<unknown>>, inserted: Y.XmlElement[]) {
  const before: unknown[] = []
  for (let item = event.target._start; item; item = item.right) {
    if (!event.adds(item) && (!item.deleted || event.deletes(item))) before.push(idOf(item))
  }
  const after = (event.target as Y.XmlElement).toArray()
  const cells = inserted.filter(cell => cell instanceof Y.XmlElement)
  const places = cells.map(cell => [cell, before.indexOf(cell.getAttribute('id'))] as const)
  return new Map(places.filter(([cell, place]) => place >= 0 && after.indexOf(cell) !== place))
}

function rowAround(type: Y.AbstractType<unknown> | null): Y.XmlElement | null {
  if (type instanceof Y.XmlElement && type.nodeName === 'tableRow') return type
  return type && rowAround(type.parent)
}

function insertedBy({ insert }: Delta[number]): Y.XmlElement[] {
  return Array.isArray(insert) ? (insert as Y.XmlElement[]) : []
}

function deletesText(row: Y.XmlElement, { delta, moved }: ChangedRow): boolean {
  const kept = new Set(moved.values())
  let at = 0
  return delta.some(step => {
    const from = at
    at += (step.retain ?? 0) + (step.delete ?? 0)
    const isLost = (cell: Y.XmlElement | Y.XmlText, index: number) =>
      !kept.has(from + index) && hasText(cell) && !isKnown(cell as Y.XmlElement)
    return step.delete && row.slice(from, at).some(isLost)
  })
}

/** Whoever deletes a column deletes what they knew of it in this row, too, where this page has written it anew. */
function isKnown(cell: Y.XmlElement): boolean {
  return hasText(cell) && isOwnCopy(cell.doc!, cell)
}

function hasText(shared: unknown): boolean {
  if (shared instanceof Y.XmlText) return shared.length > 0
  if (!(shared instanceof Y.XmlElement)) return false
  const children = shared.toArray()
  const isBlock = shared.nodeName !== 'paragraph' && !children.length
  return isBlock || children.some(hasText)
}

type EmptyCell = (like?: Y.XmlElement) => Y.XmlElement

function applyToRow(
  row: Y.XmlElement,
  { delta, moved }: ChangedRow,
  keepsDeleted: boolean,
  emptyCell: EmptyCell,
) {
  const cells = row.toArray() as Y.XmlElement[]
  const copies = new Map([...moved].map(([cell, place]) => [cell, cells[place].clone()]))
  const places = new Set(moved.values())
  const isKept = (cell: Y.XmlElement) => keepsDeleted || (isKnown(cell) && !places.has(cells.indexOf(cell)))
  let at = 0
  for (const step of delta) {
    const inserted = insertedBy(step)
    row.insert(
      at,
      inserted.map(cell => copies.get(cell) ?? emptyCell(cell)),
    )
    at += (step.retain ?? 0) + inserted.length
    for (const cell of row.slice(at, at + (step.delete ?? 0)) as Y.XmlElement[]) {
      if (isKept(cell)) at++
      else row.delete(at)
    }
  }
}

/** The cells keep their ids: when the deletion is undone, they give way to the old ones. */
function giveBackDeleted({ row, delta, deletedIds }: ChangedRow, emptyCell: EmptyCell) {
  const ids = [...deletedIds]
  let at = 0
  for (const step of delta) {
    if (step.delete) {
      const like = row.get(Math.max(0, at - 1)) as Y.XmlElement | undefined
      const cells = Array.from({ length: step.delete }, () => emptyCell(like))
      for (const cell of cells) cell.setAttribute('id', ids.shift() as string)
      row.insert(at, cells)
    }
    at += (step.retain ?? 0) + insertedBy(step).length + (step.delete ?? 0)
  }
}
