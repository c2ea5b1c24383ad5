import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { LocalChange } from '../../editing/yjs/repairDocument.ts'

/** Gives a paragraph to cells without any content, in which nobody could write. */
export function fillEmptyCells({ doc, schema, tr }: EditorState, change?: LocalChange): Transaction {
  const { paragraph } = schema.nodes
  const empty: number[] = []
  const { from, to } = change ? spanOf(change) : { from: 0, to: doc.content.size }
  doc.nodesBetween(from, to, (node, pos) => {
    const isCell = ['cell', 'header_cell'].includes(node.type.spec.tableRole)
    if (isCell && !node.childCount && paragraph) empty.push(pos + 1)
    return !node.isTextblock
  })
  for (const pos of empty.reverse()) tr.insert(pos, paragraph.create())
  return tr
}

function spanOf({ ranges }: LocalChange) {
  return {
    from: Math.min(...ranges.map(({ newRange }) => newRange.from)),
    to: Math.max(...ranges.map(({ newRange }) => newRange.to)),
  }
}
