import { Plugin } from '@tiptap/pm/state'
import { tableEditingKey } from '@tiptap/pm/tables'
import { repairDocument } from '../../editing/yjs/repairDocument.ts'
import { widenForBlocks } from '../view/widenForBlocks.ts'
import { alignOwnRows, evenTables } from './evenTables.ts'
import { fillColumnWidths } from './fillColumnWidths.ts'
import { fillEmptyCells } from './fillEmptyCells.ts'

/** Keeps tables rectangular while several people change them. `editingPlugins` are those of the table extension. */
export function withIntegrity(editingPlugins: readonly Plugin[], fillerWidth: number): Plugin[] {
  return [
    repairDocument('tableColumns', alignOwnRows, { isUrgent: true }),
    repairDocument('tableGhostCellTrim', evenTables, { waitsAfterUndo: true, looksAtText: true }),
    ...editingPlugins.map(plugin => (plugin.spec.key === tableEditingKey ? adaptEditing(plugin) : plugin)),
    repairDocument('colwidthFiller', (state, change) => fillColumnWidths(state, fillerWidth, change)),
    repairDocument('tableEmptyCellGuard', fillEmptyCells),
    repairDocument('widenForBlocks', widenForBlocks),
  ]
}

/** The plugin `tableEditing` of prosemirror-tables, as it fits in here. */
function adaptEditing(tableEditing: Plugin): Plugin {
  const { spec } = tableEditing
  return new Plugin({
    ...spec,
    // It would select the whole cell. Without it, a triple click selects a line, as everywhere.
    props: { ...spec.props, handleTripleClick: undefined },
    // `evenTables` makes its repairs, which would fill rows that wait for their writers.
    appendTransaction(transactions, _before, state) {
      // It repairs what differs between the two states; with one state it only normalizes the selection.
      return spec.appendTransaction?.call(this, transactions, state, state)
    },
  })
}
