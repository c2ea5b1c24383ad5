import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'

const MEMO_URL = /^https?:\/\/[^\s/]+(?:\/\S*)?\/(?:docs|memo)\/([\da-f]{24})(?:[/?#]\S*)?$/i

/** What stood before the address that is to become a card, and the memo that it names. */
interface Pending {
  prefix: Node[]
  memoId: string
}

/**
 * The server turns the address of a memo into a card, with the caret still behind the address. It then goes on below the
 * card. Any edit of the user's own ends the waiting.
 */
export function memoLinkTailSelection(): Plugin {
  let pending: Pending | null = null
  return new Plugin({
    appendTransaction(transactions, before, state) {
      if (!transactions.some(isRemote)) {
        if (transactions.some(({ docChanged, selectionSet }) => docChanged || selectionSet)) pending = null
        return null
      }
      if (transactions.some(({ docChanged }) => docChanged)) pending = addressAtEnd(before) ?? pending
      if (!pending) return null

      const { prefix, memoId } = pending
      if (!prefix.every((block, at) => state.doc.maybeChild(at)?.eq(block))) {
        pending = null
        return null
      }
      const card = state.doc.maybeChild(prefix.length)
      const after = state.doc.maybeChild(prefix.length + 1)
      if (!card || (isEmptyLine(card) && !after)) return null
      pending = null
      const isLast = state.doc.childCount <= prefix.length + 2 && (!after || isEmptyLine(after))
      if (card.type.name !== 'memoLinkBlot' || card.attrs.memoId !== memoId || !isLast) return null
      const end = state.doc.content.size
      const transaction = state.tr.setMeta('addToHistory', false)
      if (!after) transaction.insert(end, state.schema.nodes.paragraph.create())
      const last = transaction.doc.content.size - 1
      return transaction.setSelection(TextSelection.create(transaction.doc, last)).scrollIntoView()
    },
  })
}

function isRemote(transaction: Transaction): boolean {
  const sync = transaction.getMeta(ySyncPluginKey)
  return sync?.isChangeOrigin === true && !sync.isUndoRedoOperation
}

/** The memo whose address is all that the last line holds, with the caret at its end. */
function addressAtEnd({ doc, selection }: EditorState): Pending | null {
  const line = doc.lastChild
  if (!selection.empty || line?.type.name !== 'paragraph' || selection.from !== doc.content.size - 1)
    return null
  const memoId = MEMO_URL.exec(line.textContent)?.[1]
  return memoId ? { prefix: doc.children.slice(0, -1), memoId } : null
}

function isEmptyLine(node: Node): boolean {
  return node.type.name === 'paragraph' && node.content.size === 0
}
