import { Fragment, type Node, type NodeType } from '@tiptap/pm/model'
import { isMerged } from '../operations/lineCells.ts'
import { TABLE_MAX_COLUMNS } from './limits.ts'

/**
 * Unmerges all cells of a table whose merged cells cover more places than its rows can have, wherever the schema builds one.
 * Its `TableMap` would have millions of places, and freeze the page before any repair. Nothing is written back before somebody
 * edits the table.
 */
export function limitSpans(table: NodeType) {
  const create = table.create.bind(table)
  const createChecked = table.createChecked.bind(table)
  table.create = (...content) => withinLimit(create(...content))
  table.createChecked = (...content) => withinLimit(createChecked(...content))
}

function withinLimit(table: Node): Node {
  const rows = table.childCount
  let covered = 0
  for (const { children } of table.children)
    for (const cell of children)
      if (isMerged(cell)) covered += cell.attrs.colspan * Math.min(cell.attrs.rowspan, rows)
  if (covered <= rows * TABLE_MAX_COLUMNS) return table
  const unmerged = ({ type, attrs, content, marks }: Node) =>
    type.create({ ...attrs, colspan: 1, rowspan: 1, colwidth: attrs.colwidth?.slice(0, 1) }, content, marks)
  return table.copy(
    Fragment.from(table.children.map(row => row.copy(Fragment.from(row.children.map(unmerged))))),
  )
}
