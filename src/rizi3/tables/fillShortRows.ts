import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { sharedElement } from '../collab/binding/refitSharedContent.ts'
import { writeAsEveryone } from '../collab/binding/writeAsEveryone.ts'

/**
 * Fills rows that lack cells after several people changed a table at once, as when one adds a row and another a column.
 * Every client does so by itself and at once, yet the cells are there only once. Written as anybody's edit they would
 * be there once for each client, and every other row would then lack as many.
 */
export function fillShortRows(): Plugin {
  return new Plugin({
    view(view) {
      const shared = ySyncPluginKey.getState(view.state)?.doc
      const look = (_document: Y.Doc, transactions: Y.Transaction[]) => {
        if (view.editable && transactions.some(reshapesTables)) fill(view.state)
      }
      shared?.on('afterAllTransactions', look)
      return { destroy: () => shared?.off('afterAllTransactions', look) }
    },
  })
}

/** Whether rows or cells came or went otherwise than by an edit in this editor. */
function reshapesTables({ origin, changed }: Y.Transaction): boolean {
  if (origin === ySyncPluginKey) return false
  return [...changed.keys()].some(
    type => type instanceof Y.XmlElement && ['table', 'tableRow'].includes(type.nodeName),
  )
}

function fill(state: EditorState) {
  const missing = missingCells(state.doc)
  if (!missing.size) return
  const { doc, binding } = ySyncPluginKey.getState(state)!
  const rows = [...binding.mapping].filter(([, node]) => missing.has(node as Node)) as [Y.XmlElement, Node][]
  doc.transact(() => {
    for (const [shared, row] of rows) {
      const type = row.firstChild?.type ?? state.schema.nodes.tableCell
      const cells = Array.from({ length: missing.get(row)! }, () => sharedElement(type.createAndFill()!))
      writeAsEveryone(shared, () => shared.push(cells))
    }
  })
}

/** How many cells each short row lacks. A table whose merged cells are out of order as well needs more than cells. */
function missingCells(doc: Node): Map<Node, number> {
  const missing = new Map<Node, number>()
  doc.descendants(table => {
    if (table.type.spec.tableRole !== 'table') return !table.isTextblock
    const problems = TableMap.get(table).problems ?? []
    if (problems.every(problem => problem.type === 'missing')) {
      for (const { row, n } of problems)
        missing.set(table.child(row), (missing.get(table.child(row)) ?? 0) + n)
    }
    return true
  })
  return missing
}
