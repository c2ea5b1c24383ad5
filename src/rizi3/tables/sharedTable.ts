import { Table, TableView } from '@tiptap/extension-table'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { fixTables, tableEditingKey } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { comesFromSharedDocument, repairDocument } from '../editing/yjs/repairDocument.ts'
import { fillShortRows } from './fillShortRows.ts'

/** The framework's table, kept in shape while several people change it. */
export const SharedTable = Table.extend({
  addOptions() {
    return { ...this.parent!(), View: FramedTableView }
  },

  addProseMirrorPlugins() {
    const plugins = this.parent?.() ?? []
    return [
      ...plugins.map(plugin => (plugin.spec.key === tableEditingKey ? keepFromRepairing(plugin) : plugin)),
      fillShortRows(),
      // What changes here, the framework mends by itself.
      repairDocument('fixTables', (state, change) => (change ? null : fixTables(state))),
    ]
  },
})

/** Lets the framework mend tables only after a local change; see `repairDocument`. */
function keepFromRepairing(tableEditing: Plugin): Plugin {
  const { spec } = tableEditing
  return new Plugin({
    ...spec,
    appendTransaction(transactions, before, state) {
      // It repairs what differs between the two states; with one state it only straightens the selection.
      const compared = transactions.some(comesFromSharedDocument) ? state : before
      return spec.appendTransaction?.call(this, transactions, compared, state)
    },
  })
}

/** A table in a frame that doesn't scroll with it, for what stands beside its cells. */
class FramedTableView extends TableView {
  constructor(node: Node, cellMinWidth: number, view?: EditorView, attributes?: Record<string, unknown>) {
    super(node, cellMinWidth, view, attributes)
    const frame = document.createElement('div')
    frame.dataset.contentType = 'table'
    frame.append(this.dom)
    this.dom = frame
  }
}
