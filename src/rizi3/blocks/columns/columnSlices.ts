import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { holdsBlock } from '../../editing/content/holdsBlock.ts'

const WRAPPERS = ['columns', 'column']

/**
 * What was selected inside a column carries the column and its container, open on both sides. Without them, it is what
 * the user selected.
 */
export function withoutOpenColumns(slice: Slice): Slice {
  let { content, openStart, openEnd } = slice
  while (
    content.childCount === 1 &&
    WRAPPERS.includes(content.firstChild!.type.name) &&
    openStart > 0 &&
    openEnd > 0
  ) {
    content = content.firstChild!.content
    openStart--
    openEnd--
  }
  return content === slice.content ? slice : new Slice(content, openStart, openEnd)
}

/** Columns never stand in columns: their blocks do. `isInside` says whether the content goes into a column. */
export function unwrapNestedColumns(slice: Slice, isInside: boolean): Slice {
  if (!holdsBlock(slice.content, 'columns')) return slice
  const content = unwrapIn(slice.content, isInside)
  // The open sides may have been containers that are gone.
  const isOpen = isInside && [slice.content.firstChild, slice.content.lastChild].some(isContainer)
  return isOpen ? new Slice(content, 0, 0) : new Slice(content, slice.openStart, slice.openEnd)
}

const isContainer = (node: Node | null) => node?.type.name === 'columns'

function unwrapIn(content: Fragment, isInside: boolean): Fragment {
  const nodes: Node[] = []
  content.forEach(node => {
    if (isInside && isContainer(node)) nodes.push(...blocksOf(node))
    else if (node.isTextblock || node.isLeaf) nodes.push(node)
    else nodes.push(node.copy(unwrapIn(node.content, isInside || node.type.name === 'column')))
  })
  return Fragment.from(nodes)
}

/** The blocks in the columns of a container, in order. */
export function blocksOf(container: Node): Node[] {
  return container.children.flatMap(column =>
    column.type.name === 'column' ? unwrapIn(column.content, true).content : [],
  )
}

export function isInColumn($position: ResolvedPos): boolean {
  return columnDepth($position) > 0
}

/** How deep the column around a place is; 0 outside of columns. */
export function columnDepth($position: ResolvedPos): number {
  let depth = $position.depth
  while (depth > 0 && $position.node(depth).type.name !== 'column') depth--
  return depth
}

export function isSelectionInColumns({ selection }: EditorState): boolean {
  return isInColumn(selection.$from) || isInColumn(selection.$to)
}
