import { type Editor, Extension, type KeyboardShortcutCommand } from '@tiptap/core'
import { AllSelection, NodeSelection, Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'
import { type ActionName, runAction } from '../actions.ts'
import { listItemAround } from '../commands/listItemAround.ts'
import { enterAfterComposition } from './enterAfterComposition.ts'
import { enterAtLineEnd } from './enterAtLineEnd.ts'
import { handleBackspace } from './handleBackspace.ts'
import { handleIndentedEnter } from './handleIndentedEnter.ts'
import { joinLineBelow, joinListAbove } from './joinLines.ts'
import { listItemBackspace } from './listItemBackspace.ts'
import { softKeyboardKeys } from './softKeyboardKeys.ts'
import { stopHeldKeys } from './stopHeldKeys.ts'
import { typeBehindBlocks } from './typeBehindBlocks.ts'
import { keepInputRule, undoInputRule } from './undoInputRule.ts'

/** Shortcuts that change the type of the block at the caret. They replace Tiptap's shortcuts for headings 4 to 6. */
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

/** Tiptap's own block shortcuts run our actions, which also handle tables and mixed selections. */
const TIPTAP_SHORTCUTS: Readonly<Record<string, ActionName>> = {
  'Mod-Shift-7': 'orderedList',
  'Mod-Shift-8': 'bulletList',
  'Mod-Shift-9': 'taskList',
  'Mod-Shift-b': 'blockquote',
  'Mod-Alt-c': 'codeBlock',
}

const ESCAPE = 27

const backspace: KeyboardShortcutCommand = ({ editor }) =>
  // What typing turned into something else comes back as it was typed.
  undoInputRule(editor) || handleBackspace(editor) || listItemBackspace(editor) || joinListAbove(editor)

const deleteKey: KeyboardShortcutCommand = ({ editor }) =>
  handleBackspace(editor, { isDeleteKey: true }) || joinLineBelow(editor)

/** Runs before the keys of columns, lists and code blocks. Shift and deleting by words make no difference here. */
const EarlyKeys = Extension.create({
  name: 'earlyKeys',
  priority: 400,
  addKeyboardShortcuts: () => ({
    Backspace: backspace,
    'Shift-Backspace': backspace,
    'Mod-Backspace': backspace,
    Delete: deleteKey,
    'Mod-Delete': deleteKey,
  }),
  addProseMirrorPlugins: () => [enterAtLineEnd()],
})

/** The keys that work differently than in Tiptap. */
export const EditorKeys = Extension.create({
  name: 'editorKeys',

  addExtensions: () => [EarlyKeys],

  addKeyboardShortcuts() {
    const shortcuts = Object.entries({ ...BLOCK_FORMAT_SHORTCUTS, ...TIPTAP_SHORTCUTS }).map(
      ([keys, action]) => [keys, ({ editor }: { editor: Editor }) => runAction(editor, action)],
    )
    return {
      ...Object.fromEntries(shortcuts),
      Enter: ({ editor }) => replaceAll(editor) || splitSelectedLines(editor) || handleIndentedEnter(editor),
      Tab: ({ editor }) => enterSelectedBlock(editor),
    }
  },

  addProseMirrorPlugins: () => [
    stopHeldKeys(),
    softKeyboardKeys(),
    enterAfterComposition(),
    keepInputRule(),
    typeBehindBlocks(),
    new Plugin({
      key: new PluginKey('escapeIsNoText'),
      props: {
        // WebKit sends a keypress for Escape, and ProseMirror would write that character below a selected block.
        handleKeyPress: (_view, event) => event.charCode === ESCAPE,
      },
    }),
  ],
})

/** Enter on an AllSelection. Tiptap's commands find no textblock to split there. */
function replaceAll({ state, commands }: Editor): boolean {
  return state.selection instanceof AllSelection && commands.deleteSelection()
}

/**
 * Enter on text that reaches over several lines: joins them, and parts them there. Where whole lines go, Tiptap finds none to
 * split, and in a list it would part the line within its item.
 */
function splitSelectedLines(editor: Editor): boolean {
  const { selection } = editor.state
  const { $from, $to, ranges } = selection
  const isInOnePart = selection instanceof TextSelection && ranges.length === 1
  if (!isInOnePart || $from.sameParent($to)) return false
  return editor
    .chain()
    .deleteSelection()
    .command(({ tr, commands }) => {
      const $caret = tr.selection.$from
      const item = listItemAround($caret)
      if (!item) return commands.splitBlock()
      const isEmpty = !$caret.parent.content.size
      return isEmpty || commands.splitListItem(item) || commands.splitBlock()
    })
    .run()
}

/** Goes to the first control in a selected card or database. The browser would go to the first one of the memo. */
function enterSelectedBlock(editor: Editor): boolean {
  const { selection } = editor.state
  const isBlock = selection instanceof NodeSelection && selection.node.isBlock && selection.node.isAtom
  // In a table, the key goes on to the next cell.
  if (!isBlock || editor.isActive('table')) return false
  const block = editor.view.nodeDOM(selection.from) as HTMLElement
  return [...block.querySelectorAll<HTMLElement>('button, input, textarea')].some(control => {
    if (control.tabIndex >= 0) control.focus()
    return control.matches(':focus')
  })
}
