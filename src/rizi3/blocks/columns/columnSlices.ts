import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'

const COLUMNS = { cells: ['column'], frame: ['columns', 'columnTool'] }

/**
 * What was selected inside a column carries the column and its container, open on both sides. Without them, it is what
 * the user selected.
 */
export function withoutOpenColumns(slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  const container = content.firstChild
  const isOfOneColumn =
    content.childCount === 1 && container!.type.name === 'columns' && container!.childCount === 1
  if (!isOfOneColumn || openStart < 2 || openEnd < 2) return slice
  return new Slice(container!.firstChild!.content, openStart - 2, openEnd - 2)
}

/** Columns never stand in columns: their blocks do. `isInside` says whether the content goes into a column. */
export function unwrapNestedColumns(slice: Slice, isInside: boolean): Slice {
  return unwrapNested(slice, isInside, COLUMNS)
}

/** The blocks in the columns of a container, in order. */
export function blocksOf(container: Node): readonly Node[] {
  return unwrapNestedColumns(new Slice(Fragment.from(container), 0, 0), true).content.content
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
