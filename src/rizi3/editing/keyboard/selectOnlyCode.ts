import { Extension } from '@tiptap/core'
import { Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'

/** Selecting all in a code block selects the code. It works where nothing can be written, too. */
export const SelectOnlyCode = Extension.create({
  name: 'selectOnlyCode',

  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('selectOnlyCode'),
      props: {
        handleDOMEvents: {
          keydown({ state, dispatch }, event) {
            const isSelectAll = event.key.toLowerCase() === 'a' && (event.ctrlKey || event.metaKey)
            const { $from } = state.selection
            if (!isSelectAll || $from.parent.type.name !== 'codeBlock') return false
            event.preventDefault()
            const code = TextSelection.create(state.doc, $from.start(), $from.end())
            dispatch(state.tr.setSelection(code))
            return true
          },
        },
      },
    }),
  ],
})
