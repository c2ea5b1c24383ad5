import { type Editor, Extension } from '@tiptap/core'
import { AllSelection } from '@tiptap/pm/state'
import { type ActionName, runAction } from '../actions.ts'
import { handleBackspace } from './handleBackspace.ts'
import { handleIndentedEnter } from './handleIndentedEnter.ts'
import { listItemBackspace } from './listItemBackspace.ts'

/** What turns the caret's line into something else, by key. The framework's own keys for more levels of headings give way. */
export const BLOCK_FORMAT_SHORTCUTS: Readonly<Record<string, ActionName>> = {
  'Mod-Alt-0': 'text',
  'Mod-Alt-1': 'heading1',
  'Mod-Alt-2': 'heading2',
  'Mod-Alt-3': 'heading3',
  'Mod-Alt-4': 'taskList',
  'Mod-Alt-5': 'bulletList',
  'Mod-Alt-6': 'orderedList',
  'Mod-Alt-8': 'codeBlock',
  'Mod-Alt-t': 'table',
  'Mod-Alt--': 'divider',
}

/** The keys of a memo that differ from what the editing framework makes of them. */
export const EditorKeys = Extension.create({
  name: 'editorKeys',

  addKeyboardShortcuts() {
    const shortcuts = Object.entries(BLOCK_FORMAT_SHORTCUTS).map(([keys, action]) => [
      keys,
      ({ editor }: { editor: Editor }) => runAction(editor, action),
    ])
    return {
      ...Object.fromEntries(shortcuts),
      // What typing turned into something else comes back as it was typed.
      Backspace: ({ editor }) =>
        editor.commands.undoInputRule() || handleBackspace(editor) || listItemBackspace(editor),
      Delete: ({ editor }) => handleBackspace(editor, { isDeleteKey: true }),
      Enter: ({ editor }) => replaceAll(editor) || handleIndentedEnter(editor),
    }
  },
})

/** With everything selected, the framework finds no line that a new one could follow. */
function replaceAll({ state, commands }: Editor): boolean {
  return state.selection instanceof AllSelection && commands.deleteSelection()
}
