import { Extension } from '@tiptap/core'
import { type EditorState, NodeSelection, Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { Platform } from '../../shell/platform.ts'
import { pageSelection } from './pageSelection.ts'

const key = new PluginKey<boolean>('drawnSelection')

/**
 * Draws what is selected while the editor has no focus. The drawing stays until something happens after the focus has come
 * back, and only the style sheet hides it: when decorations change, ProseMirror writes its selection into the page. After a tap
 * that is still the old one, and the next letter would take its place.
 */
export const DrawnSelection = Extension.create({
  name: 'drawnSelection',
  addProseMirrorPlugins() {
    const { editor } = this
    const hasText = ({ selection }: EditorState) =>
      editor.isEditable && !selection.empty && !(selection instanceof NodeSelection)
    return [
      new Plugin({
        key,
        state: {
          init: () => false,
          apply: (transaction, isDrawn) => (transaction.getMeta('focus') ? isDrawn : !editor.isFocused),
        },
        props: {
          decorations(state) {
            if (!key.getState(state) || !hasText(state) || editor.view.dragging) return null
            const { from, to } = state.selection
            return DecorationSet.create(state.doc, [Decoration.inline(from, to, { class: 'selection' })])
          },
          handleDOMEvents: {
            // The browser's own drawing would lie above.
            blur: ({ state }) => void (hasText(state) && window.getSelection()?.removeAllRanges()),
            // A panel that closes gives the focus back, and the browser puts the caret at the start: WebKit does so after this
            // event, unless there is a selection. ProseMirror takes that caret for the user's when it hears of it late.
            focus(view, { relatedTarget }) {
              const isPressed = view.dom.matches(':active')
              // Arrow keys lead from the notes in a card to the line beside it.
              const isFromCard = (relatedTarget as Element | null)?.matches('.ProseMirror .ProseMirror')
              if (!isPressed && !isFromCard && !hasFoundWords(view) && !Platform.isIOS()) view.focus()
            },
          },
        },
      }),
    ]
  },
})

/** Whether something in the text is selected in the page, as when the browser's own search ends. The next letters go there. */
function hasFoundWords(view: EditorView): boolean {
  const found = pageSelection(view)
  if (!found || !view.dom.contains(found.anchorNode)) return false
  return found.anchorNode !== found.focusNode || found.anchorOffset !== found.focusOffset
}
