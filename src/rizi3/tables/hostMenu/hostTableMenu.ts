import type { Editor } from '@tiptap/core'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { executeTableAction, parseTableAction, type TableAction } from './executeTableAction.ts'
import { getTableActionState, type TableActionState } from './tableActionState.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.table.actions': TableActionState
  }
  interface ToPage {
    /** What the user chose in the app's menu. The anchors are those of the page's own event; "close" ends the menu. */
    'editor.table.actions': TableAction
  }
}

/** Has the native app draw its menu for a row or column. */
export function openHostTableMenu(
  editor: Editor,
  place: { tablePos: number; rowIndex?: number; colIndex?: number },
): boolean {
  const state = getTableActionState(editor, place)
  if (state) hostBus.emit('editor.table.actions', state)
  return state !== null
}

/** Lets the app's table menu act on an editor, until the returned function is called. */
export function listenToHostTableMenu(editor: Editor): () => void {
  return hostBus.on('editor.table.actions', message => {
    const action = parseTableAction(message)
    if (action && !editor.isDestroyed) executeTableAction(editor, action)
  })
}
