import type { Editor } from '@tiptap/core'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getTableActionState, type TableActionState } from './tableActionState.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.table.actions': TableActionState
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
