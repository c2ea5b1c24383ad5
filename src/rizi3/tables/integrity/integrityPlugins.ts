import { Plugin } from '@tiptap/pm/state'
import { fixTables, tableEditingKey } from '@tiptap/pm/tables'
import { comesFromSharedDocument, repairDocument } from '../../editing/yjs/repairDocument.ts'
import { widenForBlocks } from '../view/widenForBlocks.ts'
import { fillColumnWidths } from './fillColumnWidths.ts'
import { fillEmptyCells } from './fillEmptyCells.ts'
import { fillShortRows } from './fillShortRows.ts'
import { repeatCellChanges } from './repeatCellChanges.ts'
import { trimGhostCells } from './trimGhostCells.ts'

/**
 * Keeps tables rectangular while several people change them. `editingPlugins` are those of the table extension:
 * trimming comes before prosemirror-tables fills rows up.
 */
export function withIntegrity(editingPlugins: readonly Plugin[], fillerWidth: number): Plugin[] {
  return [
    repeatCellChanges(),
    repairDocument('tableGhostCellTrim', (state, change) => {
      if (change) return trimGhostCells(state, change)
      const evened = fillShortRows(trimGhostCells(state) ?? state.tr)
      return evened.docChanged ? evened : fixTables(state)
    }),
    ...editingPlugins.map(plugin =>
      plugin.spec.key === tableEditingKey ? repairOnlyLocalChanges(plugin) : plugin,
    ),
    repairDocument('colwidthFiller', (state, change) => fillColumnWidths(state, fillerWidth, change)),
    repairDocument('tableEmptyCellGuard', fillEmptyCells),
    repairDocument('widenForBlocks', widenForBlocks),
  ]
}

/** After a remote change, prosemirror-tables would repair in every client at once: see `repairDocument`. */
function repairOnlyLocalChanges(tableEditing: Plugin): Plugin {
  const { spec } = tableEditing
  return new Plugin({
    ...spec,
    appendTransaction(transactions, before, state) {
      // It repairs what differs between the two states; with one state it only normalizes the selection.
      const compared = transactions.some(comesFromSharedDocument) ? state : before
      return spec.appendTransaction?.call(this, transactions, compared, state)
    },
  })
}
