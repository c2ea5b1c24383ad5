import { Table } from '@tiptap/extension-table'
import { Plugin } from '@tiptap/pm/state'
import { fixTables, tableEditingKey } from '@tiptap/pm/tables'
import { comesFromSharedDocument, repairDocument } from '../editing/repairDocument.ts'
import { fillShortRows } from './fillShortRows.ts'

/** The framework's table, kept in shape while several people change it. */
export const SharedTable = Table.extend({
  addProseMirrorPlugins() {
    const plugins = this.parent?.() ?? []
    return [
      ...plugins.map(plugin => (plugin.spec.key === tableEditingKey ? keepFromRepairing(plugin) : plugin)),
      fillShortRows(),
      repairDocument('fixTables', state => fixTables(state)),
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
