import { Extension } from '@tiptap/core'
import type { Selection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { type ActionName, runAction } from '../../editing/actions.ts'
import { isListItem } from '../../editing/commands/listItemAround.ts'
import { isCompactLayout } from '../../shell/config/modes.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { createTypedMenu, type TypedText } from '../typedMenu/typedMenu.ts'
import { filterSlashCommandItems, getSlashCommandItems } from './slashItems.ts'
import slashTextStyles from './slashText.css?inline'

addStyles(slashTextStyles, 'document')

export const slashMenu = createTypedMenu({
  name: 'slashCommand',
  find: findSlashText,
  itemsFor: (editor, query) => filterSlashCommandItems(getSlashCommandItems(editor), query),
  run: (editor, { key, value }) => void runAction(editor, key as ActionName, value as never),
  idOf: ({ key }) => key,
  removesText: true,
  // On a phone, the app's own toolbar offers the same.
  isOff: isCompactLayout,
  decorations(state, { range, query }) {
    const look = {
      class: 'slash-command-active',
      'data-slash-command': 'true',
      // Drawn by the style sheet: a widget beside the caret would disturb input methods.
      ...(!query && { 'data-placeholder': translate('editor.slash.command.search.placeholder') }),
    }
    return DecorationSet.create(state.doc, [Decoration.inline(range.from, range.to, look)])
  },
})

/** Typing "/" at the start of a paragraph opens the menu of what can be inserted. */
export const SlashCommand = Extension.create({
  name: 'slashCommand',
  // While the menu is open, its keys come before those of lists and tables.
  priority: 1000,
  addProseMirrorPlugins() {
    return [slashMenu.createPlugin(this.editor)]
  },
})

function findSlashText({ $from, empty }: Selection, isComposing: boolean): TypedText | null {
  const { parent, parentOffset, pos } = $from
  if (!empty || parent.type.name !== 'paragraph' || isListItem($from.node(-1).type.name)) return null
  const text = parent.textBetween(0, parentOffset, undefined, '\ufffc')
  if (!text.startsWith('/') || (!isComposing && /\s/.test(text))) return null
  return { range: { from: pos - parentOffset, to: pos }, query: text.slice(1) }
}
