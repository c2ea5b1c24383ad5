import { Extension, isNodeEmpty } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * Tiptap makes plain lines of a memo that is empty once all of it was selected. Where it was empty before, only its lines have
 * been changed: they keep their new format. Else Tiptap and the ids of blocks would also take turns for ever.
 */
export const EmptiedMemo = Extension.create({
  name: 'emptiedMemo',
  addProseMirrorPlugins: () => [
    new Plugin({
      filterTransaction(transaction, { doc }) {
        if (transaction.docChanged && isNodeEmpty(doc)) transaction.setMeta('preventClearDocument', true)
        return true
      },
    }),
  ],
})
