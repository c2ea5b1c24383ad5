import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'

const TYPING: readonly string[] = ['insertText', 'insertCompositionText', 'insertReplacementText']
/** How long after the key its change may come, in ms. */
const CHANGE_DELAY = 1000

/** Keeps text centred or at the right that is typed over. Browsers begin a new paragraph for an input method. */
export const KeepAlignment = Extension.create({
  name: 'keepAlignment',
  addProseMirrorPlugins() {
    let typed: { doc: Node; alignment: string; at: number } | null = null
    /** While an input method composes, the paragraph must not be drawn anew. */
    let composed: string | null = null
    const drop = () => {
      typed = null
      composed = null
    }
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            beforeinput(view, { inputType }) {
              if (!TYPING.includes(inputType)) return drop()
              const alignment = view.editable && selectedAlignment(view.state)
              if (alignment) typed = { doc: view.state.doc, alignment, at: Date.now() }
            },
            compositionstart(view) {
              // ProseMirror deletes a selection over several blocks right after this event.
              composed = view.editable ? selectedAlignment(view.state) : null
            },
            compositionend(view) {
              const alignment = composed
              drop()
              if (!alignment) return
              // ProseMirror reads the last change after this event.
              setTimeout(() => {
                const aligned = !view.isDestroyed && view.editable && align(view.state, alignment)
                if (aligned) view.dispatch(aligned.setMeta('addToHistory', false))
              })
            },
            blur: drop,
          },
        },
        appendTransaction: (transactions, before, state) => {
          if (!typed || !transactions.some(({ docChanged }) => docChanged)) return null
          const { doc, alignment, at } = typed
          typed = null
          if (before.doc !== doc || Date.now() - at > CHANGE_DELAY || !isTyping(transactions)) return null
          if (!this.editor.view.composing) return align(state, alignment)
          composed = alignment
          return null
        },
      }),
    ]
  },
})

/** The alignment that all selected blocks share, unless it is the usual one. */
function selectedAlignment({ doc, selection }: EditorState): string | null {
  const { $from, $to, empty } = selection
  if (empty || !(selection instanceof TextSelection) || $from.depth !== 1 || $to.depth !== 1) return null
  const blocks = doc.children.slice($from.index(0), $to.index(0) + 1)
  const { textAlign } = blocks[0].attrs
  const isShared = blocks.every(block => block.isTextblock && block.attrs.textAlign === textAlign)
  return isShared && (textAlign === 'center' || textAlign === 'right') ? textAlign : null
}

function isTyping(transactions: readonly Transaction[]): boolean {
  return transactions.every(
    transaction => !comesFromSharedDocument(transaction) && transaction.getMeta('uiEvent') === undefined,
  )
}

function align({ selection, tr: transaction }: EditorState, alignment: string): Transaction | null {
  const { $from, empty } = selection
  const canTake = $from.depth === 1 && 'textAlign' in $from.parent.attrs && !$from.parent.attrs.textAlign
  return empty && canTake ? transaction.setNodeAttribute($from.before(), 'textAlign', alignment) : null
}
