import type { Editor } from '@tiptap/core'
import { getLineCells } from '../operations/lineCells.ts'
import type { LineOrientation } from '../operations/resolveTable.ts'

const ATTRIBUTES = { text: 'nodeTextAlign', vertical: 'nodeVerticalAlign' }

/** Aligns a row or column of the table with the caret: its text to a side, or its content up or down. */
export function alignTableCells(
  editor: Editor,
  alignmentType: keyof typeof ATTRIBUTES,
  alignment: string,
  index: number,
  orientation: LineOrientation,
): boolean {
  const { tr } = editor.state
  for (const { pos, node } of editor.isEditable ? getLineCells(editor, index, orientation).cells : []) {
    const attribute = ATTRIBUTES[alignmentType]
    if (node.attrs[attribute] !== alignment) tr.setNodeAttribute(pos, attribute, alignment)
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}
