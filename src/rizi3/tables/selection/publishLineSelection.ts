import { Plugin } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { buildTableLineSelection, type TableLineSelectionState } from '../../collab/carets/tableSelections.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { selectedLines } from './lineSelection.ts'

/** Shows the others the selected rows or columns, also while a menu or toolbar has the focus. */
export function publishLineSelection(): Plugin {
  return new Plugin({
    view(view) {
      const yDoc = ySyncPluginKey.getState(view.state)?.doc
      if (!yDoc) return {}
      const awareness = awarenessOf(yDoc)
      const publish = (selection: TableLineSelectionState | null) => {
        if (!isEqualJson(awareness.getLocalState()?.tableLineSelection ?? null, selection))
          awareness.setLocalStateField('tableLineSelection', selection)
      }
      return {
        update({ state }) {
          const lines = selectedLines(state)
          publish(
            lines && buildTableLineSelection(state.doc, lines.tablePos, lines.orientation, lines.indices),
          )
        },
        destroy: () => publish(null),
      }
    },
  })
}
