import type { Editor } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { GRID_BLOCK_DELETE_META, GRID_GUARD_BYPASS_META } from '../../../blocks/actions/gridBlocks.ts'
import { comesFromSharedDocument } from '../../../editing/yjs/repairDocument.ts'
import { focusedElement } from '../../../ui/controls/focusedElement.ts'
import type { GridBlockController } from './blockController.ts'
import { findRemovedTableIds } from './removedTables.ts'

/**
 * Holds a deletion of databases back until the server has deleted their tables. Only delete keys and marked deletions count:
 * typing or pasting over a database leaves its table on the server, and undo brings the block back.
 */
export function deleteGuard(editor: Editor, isEnabled: boolean, controller: GridBlockController): Plugin {
  let isDeleteKey = false
  function noteDeleteKey() {
    isDeleteKey = true
    setTimeout(() => {
      isDeleteKey = false
    })
  }

  return new Plugin({
    filterTransaction(transaction, state) {
      const isFree =
        !transaction.docChanged ||
        transaction.getMeta(GRID_GUARD_BYPASS_META) ||
        comesFromSharedDocument(transaction) ||
        controller.isApplying()
      if (isFree) return true
      if (controller.isHistoryPending()) return false
      if (!isEnabled || !(isDeleteKey || transaction.getMeta(GRID_BLOCK_DELETE_META))) return true
      const removed = findRemovedTableIds(state.doc, transaction.doc)
      if (!removed.length) return true
      isDeleteKey = false
      void controller.remove(removed, transaction)
      return false
    },
    props: {
      handleDOMEvents: {
        keydown(_view, { key }) {
          if (key === 'Backspace' || key === 'Delete') noteDeleteKey()
        },
        beforeinput(view, event) {
          const { inputType } = event
          if (inputType.startsWith('delete') && inputType !== 'deleteByCut') noteDeleteKey()
          if (!isEnabled || (inputType !== 'historyUndo' && inputType !== 'historyRedo')) return false
          event.preventDefault()
          // Browsers also send it to a memo that has become read-only.
          if (!view.editable) return true
          // Chromium also undoes here when the field that has the focus has nothing to undo, and from a panel or dialog.
          const focused = focusedElement()
          const isInField = focused !== view.dom && focused?.matches(':read-write')
          const root = view.root as Document
          if (isInField || root.querySelector('.grid-popover, [aria-modal=true]')) return true
          return inputType === 'historyUndo' ? editor.commands.undo() : editor.commands.redo()
        },
      },
    },
  })
}
