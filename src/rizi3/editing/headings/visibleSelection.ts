import { type EditorState, NodeSelection, Selection, TextSelection } from '@tiptap/pm/state'
import { type HiddenRanges, idsHiding, positionOfBlock } from './foldState.ts'
import { buildHeadingOutline } from './headingOutline.ts'

/**
 * Where a caret in a hidden block has to go: on to what follows the section, or back to the end of its heading. Null
 * when it can be seen.
 */
export function visibleSelection(
  state: EditorState,
  hidden: HiddenRanges,
  cameFrom: number,
): Selection | null {
  const { selection, doc } = state
  if (!selection.empty && !(selection instanceof NodeSelection)) return null
  const [id] = idsHiding(doc, hidden, selection.from, selection.to)
  if (id === undefined) return null
  const heading = buildHeadingOutline(doc).find(each => each.id === id)!
  const [, last] = hidden.get(id)!
  const afterSection =
    selection.from > cameFrom && Selection.findFrom(doc.resolve(positionOfBlock(doc, last + 1)), 1)
  return afterSection || TextSelection.create(doc, heading.pos + heading.node.nodeSize - 1)
}
