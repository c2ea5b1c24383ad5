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
    ...editingPlugins.map(plugin => (plugin.spec.key === tableEditingKey ? withoutRepairs(plugin) : plugin)),
    repairDocument('colwidthFiller', (state, change) => fillColumnWidths(state, fillerWidth, change)),
    repairDocument('tableEmptyCellGuard', fillEmptyCells),
    repairDocument('widenForBlocks', widenForBlocks),
  ]
}

/** `evenTables` makes the repairs of prosemirror-tables, which would fill rows that wait for their writers. */
function withoutRepairs(tableEditing: Plugin): Plugin {
  const { spec } = tableEditing
  return new Plugin({
    ...spec,
    appendTransaction(transactions, _before, state) {
      // It repairs what differs between the two states; with one state it only normalizes the selection.
      return spec.appendTransaction?.call(this, transactions, state, state)
    },
  })
}
