import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { translate } from '../shell/i18n.ts'
import { showToast } from '../ui/overlays/showToast.ts'

/**
 * Refuses what would make a text too long, and says so. Tiptap's CharacterCount cuts off the end of what is pasted without
 * a word. A text that is too long already stays whole: it can only become shorter.
 */
export const CharLimit = Extension.create({
  name: 'charLimit',
  addOptions: () => ({ limit: 0 }),

  addProseMirrorPlugins() {
    const { limit } = this.options
    return [
      new Plugin({
        filterTransaction({ docChanged, doc }, state) {
          if (!docChanged || lengthOf(doc) <= Math.max(limit, lengthOf(state.doc))) return true
          showToast(translate('memo.comment.too.long', { limit }), 'error')
          return false
        },
      }),
    ]
  },
})

const lengthOf = (doc: Node) => doc.textBetween(0, doc.content.size, undefined, ' ').length
