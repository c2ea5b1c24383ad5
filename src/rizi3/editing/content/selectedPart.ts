import type { Editor, Range } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { NodeSelection, type Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { getUngrantedSelectionRange } from '../focus/editGrant.ts'

/** What the person has selected, for whoever gets it outside the editor. */
export interface SelectedPart extends Range {
  /** One whole block without text of its own, such as a picture. */
  isAtom: boolean
  /** A memo that holds nothing else. Of a table, only the selected cells. */
  content: Node
  /** Null for what a reader selected: the editor knows nothing of that. */
  selection: Selection | null
}

/** What is selected in the page now, whoever may write there. Null for nothing but a caret. */
export function selectedPart(editor: Editor): SelectedPart | null {
  const { selection, doc } = editor.state
  const ungranted = getUngrantedSelectionRange(editor)
  if (ungranted)
    return {
      ...ungranted,
      isAtom: false,
      content: doc.cut(ungranted.from, ungranted.to),
      selection: null,
    }
  if (ungranted === undefined || selection.empty) return null
  const from = Math.min(...selection.ranges.map(range => range.$from.pos))
  const to = Math.max(...selection.ranges.map(range => range.$to.pos))
  const isAtom = selection instanceof NodeSelection && selection.node.isAtom
  return { from, to, isAtom, content: selectedCells(selection, doc) ?? doc.cut(from, to), selection }
}

function selectedCells(selection: Selection, doc: Node): Node | null {
  if (!(selection instanceof CellSelection)) return null
  const table = selection.$anchorCell.node(-1)
  const { content } = selection.content()
  return doc.copy(content.firstChild!.type === table.type ? content : Fragment.from(table.copy(content)))
}
