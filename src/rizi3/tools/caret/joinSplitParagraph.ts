import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'

interface Composition {
  /** The document when the composition began. */
  doc: Node
  /** Where the composed paragraph begins in it. */
  position: number
  /** What the input method showed last. */
  preedit: string
  isDeleted: boolean
}

/**
 * Joins the two paragraphs that WebKit leaves when an input method replaces the whole text of one, or writes into an empty
 * one in a positioned element, such as a sticky header cell: the first keeps the looks, and nothing or the composed
 * letters, the second gets the word.
 */
export const JoinSplitParagraph = Extension.create({
  name: 'joinSplitParagraph',
  addProseMirrorPlugins() {
    let composition: Composition | null = null
    const drop = () => {
      composition = null
    }
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            beforeinput(view, { inputType, data }) {
              if (inputType === 'insertCompositionText' && data !== null) {
                composition ??= view.editable ? beginComposition(view.state) : null
                if (composition) composition.preedit = data
              } else if (inputType === 'deleteCompositionText') {
                if (composition) composition.isDeleted = true
              } else if (inputType !== 'insertFromComposition') drop()
            },
            input(view, event) {
              if ((event as InputEvent).inputType !== 'insertFromComposition') return
              const ended = composition
              drop()
              if (!ended?.isDeleted) return
              // ProseMirror reads the change after this event.
              setTimeout(() => {
                const joined = !view.isDestroyed && view.editable && joinParagraphs(view.state, ended)
                if (joined) view.dispatch(joined)
              })
            },
            blur: drop,
            paste: drop,
            drop,
          },
        },
      }),
    ]
  },
})

/** Only a paragraph whose whole text is replaced gets split. */
function beginComposition({ doc, selection }: EditorState): Composition | null {
  const { $from, $to } = selection
  const isWhole =
    selection instanceof TextSelection &&
    $from.sameParent($to) &&
    $from.parent.type.name === 'paragraph' &&
    $from.parentOffset === 0 &&
    $to.parentOffset === $to.parent.content.size
  return isWhole ? { doc, position: $from.before(), preedit: '', isDeleted: false } : null
}

/** The transaction that joins them; null when anything else has changed since. */
function joinParagraphs(state: EditorState, composition: Composition): Transaction | null {
  const { position, preedit } = composition
  const { selection, tr: transaction } = state
  const { $from, empty } = selection
  const $before = composition.doc.resolve(position)
  const { parent: before, depth } = $before
  const index = $before.index()
  if (!empty || $from.depth !== depth + 1 || $from.index(depth) !== index + 1) return null
  const parent = $from.node(depth)
  if (parent.childCount !== before.childCount + 1) return null
  const isAround =
    parent.maybeChild(index - 1) === before.maybeChild(index - 1) &&
    parent.maybeChild(index + 2) === before.maybeChild(index + 1)
  const [first, second] = [parent.child(index), parent.child(index + 1)]
  const start = $from.before() - first.nodeSize
  const isSplit =
    first.type.name === 'paragraph' &&
    second.type === first.type &&
    first.attrs.textAlign === before.child(index).attrs.textAlign &&
    !second.attrs.textAlign &&
    second.content.size > 0 &&
    ['', preedit].includes(first.textContent)
  if (start !== position || !isAround || !isSplit) return null
  transaction.replaceWith(start, $from.after(), first.copy(second.content))
  return transaction
    .setSelection(TextSelection.create(transaction.doc, start + 1 + second.content.size))
    .setMeta('addToHistory', false)
}
