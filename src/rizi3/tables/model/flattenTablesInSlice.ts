import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { unwrapNested } from '../../editing/content/unwrapNested.ts'

const TABLE = { cells: ['tableCell', 'tableHeader'], frame: ['table', 'tableRow'] }

/**
 * Tables don't nest: what is pasted into a table brings the content of its cells in place of its own tables. So does what
 * was selected within one cell. Copied cells stay cells, and are a table of their own elsewhere: ProseMirror would leave an
 * empty line above it.
 */
export function flattenTablesInSlice(slice: Slice, insideTable: boolean): Slice {
  const isOfTable = slice.content.childCount === 1 && roleOf(slice.content.firstChild) === 'table'
  const flat = unwrapNested(slice, (insideTable || isOfTable) && !holdsCells(slice), TABLE)
  const { content, openStart, openEnd } = flat
  const row = content.firstChild
  if (insideTable || roleOf(row) !== 'row' || openStart !== 1 || openEnd !== 1) return flat
  return new Slice(Fragment.from(row!.type.schema.nodes.table.create(null, content)), 0, 0)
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

function roleOf(node: Node | null): string | undefined {
  return node?.type.spec.tableRole
}
