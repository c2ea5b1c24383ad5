import { type Editor, Extension, type Range } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey, type Selection, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { type ActionName, runAction } from '../../editing/actions.ts'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { stacksColumns } from '../../shell/config/viewScene.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { getSlashCommandItems } from './slashItems.ts'
import {
  closeSlashMenu,
  moveSlashSelection,
  openSlashMenu,
  setSlashQuery,
  useSlashMenuStore,
} from './slashMenuStore.ts'
import slashTextStyles from './slashText.css?inline'

addStyles(slashTextStyles, 'document')

/** The slash and what was typed behind it, up to the caret. */
interface SlashText {
  range: Range
  query: string
}

const key = new PluginKey<SlashText | null>('slashCommand')

/** Typing "/" at the start of a paragraph opens the menu of what can be inserted. */
export const SlashCommand = Extension.create({
  name: 'slashCommand',
  // While the menu is open, its keys come before those of lists and tables.
  priority: 1000,
  addProseMirrorPlugins() {
    return [createSlashCommandPlugin(this.editor)]
  },
})

function createSlashCommandPlugin(editor: Editor): Plugin<SlashText | null> {
  return new Plugin<SlashText | null>({
    key,
    state: {
      init: () => null,
      apply(transaction, before) {
        if (!transaction.docChanged && !transaction.selectionSet) return before
        const isOpen = before !== null
        if (!isOpen && !isTyping(editor, transaction)) return null
        // Pinyin holds blanks while it is composed.
        return findSlashText(transaction.selection, isOpen && editor.view.composing)
      },
    },
    props: {
      decorations(state) {
        const slash = key.getState(state)
        if (!slash || isCompact()) return null
        const { from, to } = slash.range
        const look = {
          class: 'slash-command-active',
          'data-slash-command': 'true',
          // Drawn by the style sheet: a widget beside the caret would disturb input methods.
          ...(!slash.query && { 'data-placeholder': translate('editor.slash.command.search.placeholder') }),
        }
        return DecorationSet.create(state.doc, [Decoration.inline(from, to, look)])
      },
      // ProseMirror doesn't call this for keys that belong to an input method.
      handleKeyDown: (_view, event) => isOpenFor(editor) && handleMenuKey(editor, event.key),
      handleDOMEvents: {
        blur(view) {
          setTimeout(() => {
            if (!view.hasFocus()) closeSlashMenu(editor)
          }, 150)
        },
      },
    },
    view: () => ({
      update: (_view, before) => followSlashText(editor, before),
      destroy: () => closeSlashMenu(editor),
    }),
  })
}

/** Only the user's own typing opens the menu, not a paste, an undo, or a colleague's edit around a resting caret. */
function isTyping({ view }: Editor, transaction: Transaction): boolean {
  return (
    transaction.docChanged &&
    transaction.getMeta('uiEvent') === undefined &&
    !comesFromSharedDocument(transaction) &&
    view.hasFocus()
  )
}

function findSlashText({ $from, empty }: Selection, allowsBlanks: boolean): SlashText | null {
  const { parent, parentOffset, pos } = $from
  if (!empty || parent.type.name !== 'paragraph' || isListItem($from.node(-1).type.name)) return null
  const text = parent.textBetween(0, parentOffset, undefined, '\ufffc')
  if (!text.startsWith('/') || (!allowsBlanks && /\s/.test(text))) return null
  return { range: { from: pos - parentOffset, to: pos }, query: text.slice(1) }
}

function followSlashText(editor: Editor, before: EditorState) {
  const slash = key.getState(editor.state)
  if (!slash) return closeSlashMenu(editor)
  if (isCompact() || slash === key.getState(before)) return
  if (!isOpenFor(editor)) openSlashMenu(editor, getSlashCommandItems(editor))
  else if (slash.query === key.getState(before)?.query) return
  setSlashQuery(slash.query)
}

function handleMenuKey(editor: Editor, pressed: string): boolean {
  const { filteredList, selectedIndex } = useSlashMenuStore.getState()
  if (pressed === 'ArrowDown') moveSlashSelection(1)
  else if (pressed === 'ArrowUp') moveSlashSelection(-1)
  else if (pressed === 'Enter' && filteredList.length) runSlashItem(editor, selectedIndex)
  else if (pressed === 'Escape') editor.commands.deleteRange(slashRange(editor)!)
  else {
    if (pressed === 'Enter') closeSlashMenu(editor)
    return false
  }
  return true
}

/** Does what the row says, in place of the slash text. */
export function runSlashItem(editor: Editor, index: number) {
  const item = useSlashMenuStore.getState().filteredList[index]
  const range = slashRange(editor)
  closeSlashMenu(editor)
  if (!item || !range) return
  // Out of the history: undo takes the new block away and doesn't bring the slash text back.
  editor.chain().setMeta('addToHistory', false).deleteRange(range).run()
  runAction(editor, item.key as ActionName, item.value as never)
}

/** Where the slash text is now. */
export function slashRange(editor: Editor): Range | undefined {
  return key.getState(editor.state)?.range
}

function isOpenFor(editor: Editor): boolean {
  return useSlashMenuStore.getState().editor === editor
}

/** On a phone, the app's own toolbar offers the same. */
function isCompact(): boolean {
  return stacksColumns(getHostProps())
}
