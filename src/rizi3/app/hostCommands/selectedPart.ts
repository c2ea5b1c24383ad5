import type { Editor, Range } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { getRangeTexts } from '../../collab/anchors/anchorText.ts'
import { getUngrantedSelectionRange } from '../../editing/editGrant.ts'

/** What the person has selected, as far as a question of the host is about it. */
export interface SelectedPart extends Range {
  /** One whole block without text of its own, such as a picture. */
  isAtom: boolean
  /** As people read it, with labels for what is no text. */
  text: string
  plainText: string
}

/** What is selected in the page now, whoever may write there. Null for nothing but a caret. */
export function selectedPart(editor: Editor): SelectedPart | null {
  const { selection, doc } = editor.state
  const ungranted = getUngrantedSelectionRange(editor)
  if (ungranted === undefined || (!ungranted && selection.empty)) return null
  const { from, to } = ungranted ?? selection
  const isAtom = !ungranted && selection instanceof NodeSelection && selection.node.isAtom
  const { text, plainText } = getRangeTexts(doc, from, to, '\n')
  return { from, to, isAtom, text, plainText: plainText.trim() }
}
