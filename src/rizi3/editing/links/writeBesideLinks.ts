import type { Mark, Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/**
 * What is written right beside a link is plain text, such as the full stop behind a pasted address, and so is what is written
 * once all words of a link are deleted. Whoever is changing the words of the link still writes in it.
 */
export function writeBesideLinks(): Plugin {
  return new Plugin({
    appendTransaction(transactions, before, { schema, selection, storedMarks, tr }) {
      const { $head, empty } = selection
      // ProseMirror stores the marks of deleted text.
      const link = schema.marks.link.isInSet(storedMarks ?? $head.marks())
      if (!link || !empty) return null
      const [isBefore, isAfter] = [hasMark($head.nodeBefore, link), hasMark($head.nodeAfter, link)]
      // An input method has deleted the words, and is about to replace them.
      const isComposing = transactions.some(transaction => transaction.getMeta('composition'))
      if (!isBefore && !isAfter) return isComposing ? null : tr.removeStoredMark(link)
      if (storedMarks || (isBefore && isAfter)) return null
      const hasMoved = transactions.some(({ selectionSet, docChanged }) => selectionSet && !docChanged)
      const { $from, $to, empty: wasEmpty } = before.selection
      const marks = wasEmpty ? $from.marks() : ($from.marksAcross($to) ?? [])
      const wasInLink = link.isInSet([...(before.storedMarks ?? []), ...marks])
      return wasInLink && !hasMoved ? null : tr.removeStoredMark(link)
    },
  })
}

function hasMark(node: Node | null, mark: Mark): boolean {
  return node !== null && mark.isInSet(node.marks)
}
