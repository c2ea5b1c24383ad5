import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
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
  let view: EditorView | undefined
  return new Plugin({
    view(created) {
      view = created
      return {}
    },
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
      // A line that is appended to a remote change would stay out of the Y.Doc.
      queueMicrotask(() => view && goOnBelow(view, card))
      return null
    },
  })
}

function goOnBelow(view: EditorView, card: Node) {
  const { doc, schema, tr: transaction } = view.state
  const last = doc.lastChild!
  if (view.isDestroyed || !view.editable) return
  if (last !== card && doc.maybeChild(doc.childCount - 2) !== card) return
  if (last === card) transaction.insert(doc.content.size, schema.nodes.paragraph.create())
  const end = transaction.doc.content.size - 1
  transaction.setSelection(TextSelection.create(transaction.doc, end)).setMeta('addToHistory', false)
  view.dispatch(transaction.scrollIntoView())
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
