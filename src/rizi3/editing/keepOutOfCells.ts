import type { Editor } from '@tiptap/core'
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Selection } from '@tiptap/pm/state'
import { createNodeDropGuard } from './createNodeDropGuard.ts'
import { type LocalChange, repairDocument } from './yjs/repairDocument.ts'

/** Keeps blocks of a type out of the cells of document tables, whether pasted, dropped or brought along by a change. */
export function keepOutOfCells(typeName: string, repairName: string): Plugin[] {
  return [
    new Plugin({
      props: {
        transformPasted: (slice, { state }) =>
          isInCell(state.selection.$from)
            ? new Slice(removeNodesOfType(slice.content, typeName), slice.openStart, slice.openEnd)
            : slice,
        handleDrop: (view, event, slice) => createNodeDropGuard(typeName, isInCell)(view, event, slice),
      },
    }),
    repairDocument(repairName, (state, change) => removeFromCells(state, typeName, change)),
  ]
}

export function isInCell($pos: ResolvedPos): boolean {
  for (let depth = $pos.depth; depth > 0; depth--) {
    if (/cell$/.test($pos.node(depth).type.spec.tableRole ?? '')) return true
  }
  return false
}

/** Diagrams and databases have no room in cells. */
export function canInsertCodeDiagram(
  editor: Editor | null | undefined,
  selection: Selection | undefined = editor?.state.selection,
): boolean {
  return Boolean(editor?.isEditable && selection && !isInCell(selection.$to))
}

export const canInsertGridTable = canInsertCodeDiagram

/**
 * The content without the blocks of a type, at any depth; the very same one when it holds none. What held nothing else
 * gets an empty line: it couldn't be inserted without one.
 */
export function removeNodesOfType(content: Fragment, typeName: string): Fragment {
  const nodes: Node[] = []
  let isSame = true
  content.forEach(node => {
    const inner = removeNodesOfType(node.content, typeName)
    const isRemoved = node.type.name === typeName
    const kept = inner === node.content ? node : node.type.createAndFill(node.attrs, inner, node.marks)
    if (!isRemoved && kept) nodes.push(kept)
    isSame &&= !isRemoved && inner === node.content
  })
  return isSame ? content : Fragment.fromArray(nodes)
}

function removeFromCells(state: EditorState, typeName: string, change?: LocalChange) {
  const { doc, tr } = state
  const found = new Map<number, number>()
  const ranges = change?.ranges.map(range => range.newRange) ?? [{ from: 0, to: doc.content.size }]
  for (const { from, to } of ranges) {
    doc.nodesBetween(Math.max(0, from - 1), Math.min(doc.content.size, to + 1), (node, pos) => {
      if (node.type.name === typeName && isInCell(doc.resolve(pos))) found.set(pos, node.nodeSize)
    })
  }
  for (const [pos, size] of [...found].sort(([a], [b]) => b - a)) tr.delete(pos, pos + size)
  return found.size ? tr : null
}
