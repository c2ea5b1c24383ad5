import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { comesFromSharedDocument, rangesOnce } from '../../editing/yjs/repairDocument.ts'
import { knownIn } from './fillRows.ts'
import { putBackLater } from './keepTextOfNewColumn.ts'

/** How far back undo finds the places of what it restores. */
const MAX_STEPS = 100

/**
 * Undo brings deleted rows and columns back as they were. Colleagues may have changed the table since: a row's cells go
 * below the titles that they stood below before, and a column gets its text back in rows that were moved meanwhile, which
 * are written anew.
 */
export function placeRestoredCells(): Plugin {
  const key = new PluginKey<object>('restoredCells')
  /** Tables as they were before this user took cells from them, the latest last. */
  const earlier: Node[] = []
  const remember = (table: Node) => {
    earlier.push(table)
    if (earlier.length > MAX_STEPS) earlier.shift()
  }

  function place(view: EditorView, last: Node, now: Node) {
    const rows = without(idsOf(now), idsOf(last))
    const cells = without(cellIds(now), cellIds(last))
    const old = earlier.findLast(
      table => table.attrs.id === now.attrs.id && cellIds(table).some(id => cells.has(id)),
    )
    remember(last)
    if (!old) return
    // An update must not cause another one.
    if (rows.size) setTimeout(() => view.isDestroyed || placeRows(view, old, rows))
    else putBackLater(ySyncPluginKey.getState(view.state)!.doc, notRestored(old, now, cells))
  }

  return new Plugin<object>({
    key,
    state: {
      init: () => ({}),
      // A new object for each undo and redo.
      apply: (tr, latest) => (tr.getMeta(ySyncPluginKey)?.isUndoRedoOperation ? {} : latest),
    },
    appendTransaction(transactions, { doc }) {
      const changes = transactions.filter(transaction => transaction.docChanged)
      if (!changes.length || changes.some(comesFromSharedDocument)) return null
      for (const { oldRange } of rangesOnce(doc, changes)) {
        const { from, to } = oldRange
        let table: Node | undefined
        doc.nodesBetween(from, to, (node, pos) => {
          const { tableRole } = node.type.spec
          if (tableRole === 'table') table = node
          const isGone = /cell/.test(tableRole) && pos >= from && pos + node.nodeSize <= to
          if (isGone && table && earlier.at(-1) !== table) remember(table)
          return !node.isTextblock && !/cell/.test(tableRole)
        })
      }
      return null
    },
    view: () => ({
      update(view, before) {
        if (key.getState(view.state) === key.getState(before)) return
        for (const id of new Set(earlier.map(({ attrs }) => attrs.id))) {
          const [last, now] = [before.doc, view.state.doc].map(doc => findBlock(doc, id)?.node)
          if (last && now && last !== now) place(view, last, now)
        }
      },
    }),
  })
}

const idsOf = ({ children }: Node): string[] => children.map(({ attrs }) => attrs.id)
const cellIds = ({ children }: Node): string[] => children.flatMap(idsOf)

function without(ids: string[], others: string[]): ReadonlySet<string> {
  const known = new Set(others)
  return new Set(ids.filter(id => !known.has(id)))
}

/**
 * What stood in restored columns and didn't come back with them. Where only a few cells of a column came back, as with a
 * row that returns to its place, a colleague has deleted the others.
 */
function notRestored(old: Node, now: Node, restored: ReadonlySet<string>) {
  const present = new Set(cellIds(now))
  const isRestored = (column: number) =>
    old.children.filter(row => restored.has(row.maybeChild(column)?.attrs.id)).length * 2 >= old.childCount
  const columns = new Set([...old.firstChild!.children.keys()].filter(isRestored))
  return old.children.flatMap(row =>
    row.children
      .filter((cell, at) => columns.has(at) && !present.has(cell.attrs.id) && cell.textContent)
      .map(cell => ({ cell, row, isRestored: true })),
  )
}

function placeRows(view: EditorView, old: Node, restored: ReadonlySet<string>) {
  const { doc, tr } = view.state
  const table = findBlock(doc, old.attrs.id)
  if (!table || [...old.children, ...table.node.children].some(hasMergedCells)) return
  const columns = new Map(old.children.flatMap(row => idsOf(row).map((id, at) => [id, at] as const)))
  const columnOf = ({ attrs }: Node) => columns.get(attrs.id)
  const isRestored = ({ attrs }: Node) => restored.has(attrs.id)
  const others = table.node.children.filter(row => !isRestored(row))
  const order = others
    .map(({ children }) => children.map(columnOf))
    .reduce((best, row) => (knownIn(row) > knownIn(best) ? row : best), [])
  if (!knownIn(order) || others.some(({ childCount }) => childCount !== order.length)) return

  // A column that a colleague has deleted since comes back where the rows hold text in it, empty in all others.
  const added: number[] = []
  const cells = table.node.children.filter(isRestored).flatMap(({ children }) => children)
  for (const column of old.firstChild!.children.keys()) {
    if (order.includes(column) || !cells.some(cell => columnOf(cell) === column && cell.textContent)) continue
    const at = column && order.indexOf(column - 1) + 1
    order.splice(at, 0, column)
    added.push(at)
  }
  table.node.forEach((row, offset) => {
    const placed = [...row.children]
    const empty = () => (row.lastChild?.type ?? row.type.schema.nodes.tableCell).createAndFill()!
    if (isRestored(row)) {
      const take = (column?: number) => {
        const at = placed.findIndex(cell => columnOf(cell) === column)
        return at < 0 ? empty() : placed.splice(at, 1)[0]
      }
      // Cells without text whose columns are gone stay away.
      placed.splice(0, placed.length, ...order.map(take))
    } else for (const at of added) placed.splice(at, 0, empty())
    if (placed.length === row.childCount && placed.every((cell, at) => cell === row.child(at))) return
    const start = tr.mapping.map(table.position + offset + 2)
    tr.replaceWith(start, start + row.content.size, placed)
  })
  if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false))
}

function hasMergedCells({ children }: Node): boolean {
  return children.some(({ attrs }) => attrs.colspan > 1 || attrs.rowspan > 1)
}
