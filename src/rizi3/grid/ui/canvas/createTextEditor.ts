import { history, redo, undo } from '@tiptap/pm/history'
import { keymap } from '@tiptap/pm/keymap'
import { type Node, Schema } from '@tiptap/pm/model'
import { type Command, EditorState, Selection } from '@tiptap/pm/state'
import { Decoration, DecorationSet, EditorView } from '@tiptap/pm/view'
import { getRuntime } from '../../core/index.ts'
import { findLinkSpans } from '../cells/links.ts'
import type { ChoiceKey } from '../pickers/PickerSearch.tsx'
import { keepCaretAtDoubleClick } from './cellInput.ts'

const schema = new Schema({
  nodes: {
    doc: { content: 'cellText' },
    cellText: { content: 'text*', whitespace: 'pre', toDOM: () => ['div', 0] },
    text: {},
  },
})

/** The key with which somebody leaves a text. Escape discards what was typed. */
export type LeaveKey = ChoiceKey | 'Escape'

interface TextEditorOptions {
  text: string
  /** For screen readers. */
  label: string
  onChange(text: string): void
  /** The user is done: with a key, or by going elsewhere. */
  onLeave(key?: LeaveKey): void
}

/** An editor for plain text whose links can be seen and opened, as a text field can't show them. */
export function createTextEditor(place: HTMLElement, options: TextEditorOptions): EditorView {
  const { text, label, onChange, onLeave } = options
  const leave =
    (key: LeaveKey): Command =>
    () => {
      onLeave(key)
      return true
    }
  const keys: Record<string, Command> = {
    Enter: addLine,
    'Shift-Enter': addLine,
    'Alt-Enter': addLine,
    'Mod-Enter': leave('Enter'),
    Escape: leave('Escape'),
    Tab: leave('Tab'),
    'Shift-Tab': leave('Shift+Tab'),
    'Mod-z': undo,
    // Otherwise Caps Lock makes it an undo where nothing is left to redo.
    'Mod-Shift-z': (state, dispatch) => redo(state, dispatch) || true,
    'Mod-y': redo,
  }
  const doc = schema.node('doc', null, schema.node('cellText', null, text ? schema.text(text) : undefined))
  const view = new EditorView(place, {
    state: EditorState.create({
      doc,
      selection: Selection.atEnd(doc),
      plugins: [history(), keymap(keys)],
    }),
    attributes: { role: 'textbox', 'aria-label': label, 'aria-multiline': 'true' },
    decorations: ({ doc }) => DecorationSet.create(doc, linksIn(doc)),
    dispatchTransaction(transaction) {
      view.updateState(view.state.apply(transaction))
      if (transaction.docChanged) onChange(view.state.doc.textContent)
    },
    handlePaste(_view, event) {
      const pasted = event.clipboardData?.getData('text/plain') ?? ''
      view.dispatch(view.state.tr.insertText(pasted.replace(/\r\n?/g, '\n')).scrollIntoView())
      return true
    },
    handleDOMEvents: {
      mousedown(_view, event) {
        const isOpening = (event.metaKey || event.ctrlKey) && linkOf(event) !== undefined
        if (isOpening) event.preventDefault()
        return isOpening
      },
      click(_view, event) {
        const href = linkOf(event)
        if (href === undefined) return false
        event.preventDefault()
        const isSelecting = !event.metaKey && !event.ctrlKey && !view.state.selection.empty
        if (!isSelecting) getRuntime().openLink?.(href)
        return true
      },
      blur() {
        // Another window may have taken the focus for a moment.
        if (document.hasFocus()) onLeave()
        return false
      },
    },
  })
  keepCaretAtDoubleClick(view.dom)
  view.focus()
  return view
}

const addLine: Command = (state, dispatch) => {
  dispatch?.(state.tr.insertText('\n').scrollIntoView())
  return true
}

function linksIn(doc: Node): Decoration[] {
  return findLinkSpans(doc.textContent).map(({ start, end, href }) =>
    // The text begins inside its block.
    Decoration.inline(start + 1, end + 1, { nodeName: 'a', href }),
  )
}

const linkOf = ({ target }: Event) => (target as Element).closest('a')?.getAttribute('href') ?? undefined
