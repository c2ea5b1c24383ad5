import { Fragment, type Node, Slice } from '@tiptap/pm/model'

/** Tables don't nest: what is pasted into a table brings the content of its cells in place of its own tables. */
export function flattenTablesInSlice(slice: Slice, insideTable: boolean): Slice {
  if (!insideTable) return slice
  if (holdsCells(slice)) return flattenCells(slice)
  const content = flatten(slice.content)
  return content === slice.content ? slice : new Slice(content, 0, 0)
}

/** Whether rows or cells were copied, or one table alone: these are pasted as cells. */
function holdsCells({ content, openStart, openEnd }: Slice): boolean {
  while (
    content.childCount === 1 &&
    ((openStart > 0 && openEnd > 0) || roleOf(content.child(0)) === 'table')
  ) {
    content = content.child(0).content
    openStart--
    openEnd--
  }
  return ['row', 'cell', 'header_cell'].includes(roleOf(content.firstChild) ?? '')
}

/** Keeps the cells, and flattens the tables in them. */
function flattenCells(slice: Slice): Slice {
  let levels = 0
  const inCells = (content: Fragment, level: number): Fragment => {
    levels = Math.max(levels, level)
    const isRowsOrCells = roleOf(content.firstChild) !== undefined
    return isRowsOrCells ? mapChildren(content, node => inCells(node.content, level + 1)) : flatten(content)
  }
  const content = inCells(slice.content, 0)
  if (content === slice.content) return slice
  return new Slice(content, Math.min(slice.openStart, levels - 1), Math.min(slice.openEnd, levels - 1))
}

function flatten(content: Fragment): Fragment {
  const flat = mapChildren(content, node => (node.isTextblock ? node.content : flatten(node.content)))
  if (!flat.content.some(isTable)) return flat
  return Fragment.from(flat.content.flatMap(node => (isTable(node) ? blocksOfCells(node) : [node])))
}

function blocksOfCells(table: Node): Node[] {
  return table.content.content.flatMap(row => row.content.content.flatMap(cell => cell.content.content))
}

/** The same fragment when nothing changes in it. */
function mapChildren(content: Fragment, map: (node: Node) => Fragment): Fragment {
  const nodes = content.content.map(node => {
    const inner = map(node)
    return inner === node.content ? node : node.copy(inner)
  })
  return nodes.every((node, at) => node === content.child(at)) ? content : Fragment.from(nodes)
}

function isTable(node: Node): boolean {
  return roleOf(node) === 'table'
}

function roleOf(node: Node | null): string | undefined {
  return node?.type.spec.tableRole
}
