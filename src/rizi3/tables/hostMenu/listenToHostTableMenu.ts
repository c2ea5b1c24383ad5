import type { Editor } from '@tiptap/core'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { TableAction } from './executeTableAction.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** What the user chose in the app's menu. The anchors are those of the page's own event; "close" ends the menu. */
    'editor.table.actions': TableAction
  }
}

/** Lets the app's table menu act on an editor, until the returned function is called. */
export function listenToHostTableMenu(editor: Editor): () => void {
  return hostBus.on('editor.table.actions', async message => {
    // The table's handles, which open the menu, have loaded it.
    const { executeTableAction, parseTableAction } = await import('./executeTableAction.ts')
    const action = parseTableAction(message)
    if (action && !editor.isDestroyed) executeTableAction(editor, action)
  })
}
