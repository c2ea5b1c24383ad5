import {
  type EditorState,
  NodeSelection,
  Plugin,
  PluginKey,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { writeOnBehind } from '../commands/writeOnBehind.ts'
import { pageSelection } from '../selection/pageSelection.ts'
import { placeGapCursorIfValid } from './gapCursor.ts'

/**
 * Letters never take the place of a selected card, table or formula, whatever keyboard they come from: they go behind it, as
 * anything new does. What phones and input methods write, the browser would put into the nearest line.
 */
export function typeBehindBlocks(): Plugin {
  return new Plugin({
    key: new PluginKey('typeBehindBlocks'),
    view: selectAgainInWebKit,
    // Where a memo has no lines, y-tiptap leaves the caret beside its cards, and nobody would hear the keys.
    appendTransaction(_transactions, _before, { selection, tr: transaction }) {
      const isOutside = selection instanceof TextSelection && !selection.$head.parent.inlineContent
      return isOutside && placeGapCursorIfValid(transaction, selection.head) ? transaction : null
    },
    props: {
      // Browsers take nothing from phones and input methods where no caret could stand, as in a lone picture or between two cards.
      decorations: ({ doc, selection }) =>
        selection instanceof TextSelection
          ? null
          : DecorationSet.create(doc, [Decoration.widget(selection.to, createCaretPlace)]),
      handleTextInput(view, from, _to, text) {
        // What the browser corrects elsewhere passes here, too.
        if (from !== view.state.selection.from || !mustReplaceSelection(view)) return false
        view.dispatch(write(view.state, text))
        return true
      },
      handleDOMEvents: {
        compositionstart(view) {
          if (!mustReplaceSelection(view)) return
          // A blank tells where a letter would go, and with which marks.
          const transaction = write(view.state, ' ')
          const { head, $head } = transaction.selection
          const marks = $head.marks()
          transaction.delete(head - 1, head).setStoredMarks(marks)
          // The word is still to come into an emptied column.
          view.dispatch(transaction.setMeta('composition', true))
          // Chromium has counted where the caret goes before the block changed. ProseMirror reads it after the first listener of
          // the event. Before a word with stored marks it puts a placeholder.
          const placeCaret = () => {
            const word = view.dom.querySelector('[mark-placeholder]')?.nextSibling
            if (word instanceof Text) document.getSelection()?.collapse(word, word.length)
          }
          window.addEventListener('input', placeCaret, { capture: true, once: true })
        },
        beforeinput(view, event) {
          if (event.inputType !== 'insertText' || !event.data || !mustReplaceSelection(view)) return false
          event.preventDefault()
          view.dispatch(write(view.state, event.data))
          return true
        },
      },
    },
  })
}

/**
 * ProseMirror makes a card editable while it selects it in WebKit, which takes nothing from input methods after that, until the
 * same is selected once more.
 */
function selectAgainInWebKit(view: EditorView) {
  const selectAgain = () => {
    if (!(view.state.selection instanceof NodeSelection) || !view.hasFocus()) return
    const { anchorNode, anchorOffset, focusNode, focusOffset } = pageSelection(view) ?? {}
    if (!anchorNode || !focusNode || document.queryCommandEnabled('insertText')) return
    document.getSelection()!.setBaseAndExtent(anchorNode, anchorOffset!, focusNode, focusOffset!)
  }
  document.addEventListener('selectionchange', selectAgain)
  return { destroy: () => document.removeEventListener('selectionchange', selectAgain) }
}

const createCaretPlace = () => document.createElement('span')

function write(state: EditorState, text: string): Transaction {
  const transaction = startTyping(state)
  const { $from } = transaction.selection
  transaction.insertText(text)
  // What can't join code stays in a line of its own, and ProseMirror would go on there.
  if ($from.parent.isTextblock)
    transaction.setSelection(TextSelection.create(transaction.doc, $from.pos + text.length))
  return transaction.scrollIntoView()
}

/**
 * A transaction with the selection that typed letters replace: none behind a selected block, and of several cells the one where
 * the selection began, as in a spreadsheet. A mouse that slips over the edge of a cell selects two.
 */
export function startTyping({ selection, tr }: EditorState): Transaction {
  if (selection instanceof CellSelection) tr.setSelection(new CellSelection(selection.$anchorCell))
  // What is left of several lines is what it is after Backspace.
  else if (!selection.$from.sameParent(selection.$to)) tr.deleteSelection()
  return selection instanceof NodeSelection ? writeOnBehind(tr, selection.to) : tr
}

/**
 * Whether the browser can't be left to replace the selection with letters. It can within one text. Else it would leave a formula
 * there, or the words behind a colleague's caret, take other marks than the first ones, or join several lines and take what is
 * behind them along.
 */
function mustReplaceSelection(view: EditorView): boolean {
  const { selection } = view.state
  // A selection from the end of one column to the next is "empty" for ProseMirror.
  if (!view.editable || selection.from === selection.to) return false
  const { anchorNode, focusNode } = pageSelection(view) ?? {}
  return !(selection instanceof TextSelection && anchorNode instanceof Text && anchorNode === focusNode)
}
