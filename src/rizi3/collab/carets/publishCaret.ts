import type { EditorView } from '@tiptap/pm/view'
import type { Awareness } from 'y-protocols/awareness'
import * as Y from 'yjs'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import type { CaretState } from './caretDecorations.ts'
import { getLocalTableCellSelection } from './tableSelections.ts'

/** Tells the others where this person is, for as long as the memo has the focus. */
export function publishCaret(view: EditorView, awareness: Awareness) {
  const publish = () => {
    const state: CaretState | null = awareness.getLocalState()
    // An input method's text isn't in the shared document yet.
    if (!state || view.composing) return
    const { cursor = null, tableCellSelection = null } = state
    const next = view.hasFocus() ? whereabouts(view) : { cursor: null, tableCellSelection: null }
    if (!isEqualJson({ cursor, tableCellSelection }, next)) awareness.setLocalState({ ...state, ...next })
  }
  const { dom } = view
  const events = ['focusin', 'focusout', 'compositionend'] as const
  for (const event of events) dom.addEventListener(event, publish)
  return {
    publish,
    end() {
      for (const event of events) dom.removeEventListener(event, publish)
      const state: CaretState | null = awareness.getLocalState()
      if (state) awareness.setLocalState({ ...state, cursor: null, tableCellSelection: null })
    },
  }
}

function whereabouts({ state }: EditorView): Pick<CaretState, 'cursor' | 'tableCellSelection'> {
  const { anchor, head } = state.selection
  const at = relativePositionAt(state, anchor)
  const to = head === anchor ? at : relativePositionAt(state, head)
  return {
    cursor: at && to && { anchor: Y.relativePositionToJSON(at), head: Y.relativePositionToJSON(to) },
    tableCellSelection: getLocalTableCellSelection(state.doc, state.selection),
  }
}
