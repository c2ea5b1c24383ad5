import { generateObjectId } from '../model/ids.ts'
import type { Filter, FilterCondition, FilterGroup, ServerFilterRow, WireFilter } from '../model/view.ts'

/** The server's name of each comparison. A checkbox is compared with true or false there. */
const COMPARISONS: Readonly<Record<string, string>> = {
  eq: 'EQ',
  neq: 'NEQ',
  gt: 'GT',
  gte: 'GTE',
  lt: 'LT',
  lte: 'LTE',
  in: 'IN',
  notIn: 'NOT_IN',
  contains: 'CONTAINS',
  notContains: 'NOT_CONTAINS',
  empty: 'EMPTY',
  notEmpty: 'NOT_EMPTY',
}
const OPERATORS = new Map(Object.entries(COMPARISONS).map(([operator, comparison]) => [comparison, operator]))

export function isFilterGroup(filter: Filter): filter is FilterGroup {
  return 'conditions' in filter
}

/** The tree in which a view write carries a filter. Conditions that the server has no word for are left out, and groups without any. */
export function encodeFilters(filter: Filter | null | undefined): WireFilter | null {
  if (!filter) return null
  if (!isFilterGroup(filter)) return encodeCondition(filter)
  const children = filter.conditions.flatMap(condition => encodeFilters(condition) ?? [])
  return children.length ? { logicalOp: filter.conjunction === 'or' ? 'OR' : 'AND', children } : null
}

/** Reads the tree of a view write back. */
export function decodeFilterTree(tree: WireFilter | null | undefined): Filter | null {
  if (!tree) return null
  if (!('children' in tree)) return decodeCondition(tree)
  return {
    conjunction: tree.logicalOp === 'OR' ? 'or' : 'and',
    conditions: tree.children.flatMap(child => decodeFilterTree(child) ?? []),
  }
}

/** The flat rows in which the server answers a filter. */
export function encodeFilterRows(filter: Filter | null | undefined): ServerFilterRow[] {
  const rows: ServerFilterRow[] = []
  function add(node: WireFilter, parentId: string | null, order: number) {
    const filterId = generateObjectId()
    if ('children' in node) {
      rows.push({ filterId, parentId, isGroup: true, logicalOp: node.logicalOp, order })
      node.children.forEach((child, place) => {
        add(child, filterId, place)
      })
    } else {
      rows.push({ filterId, parentId, isGroup: false, ...node, order })
    }
  }
  const tree = encodeFilters(filter)
  if (tree) add(tree, null, 0)
  return rows
}

/** Reads the server's flat rows. A row that this build can't read disappears, and so does a group that loses all. */
export function decodeServerFilters(rows: readonly ServerFilterRow[] | null | undefined): Filter | null {
  if (!rows?.length) return null
  const ids = new Set(rows.map(row => row.filterId))
  const children = new Map<string | null, ServerFilterRow[]>()
  for (const row of rows) {
    const parent = row.parentId != null && ids.has(row.parentId) ? row.parentId : null
    children.set(parent, [...(children.get(parent) ?? []), row])
  }

  function decodeChildren(parent: string | null): Filter[] {
    const siblings = children.get(parent) ?? []
    // Each parent is read once: rows that name each other as parent would never end.
    children.delete(parent)
    return siblings.sort((a, b) => (a.order ?? 0) - (b.order ?? 0)).flatMap(row => decodeRow(row) ?? [])
  }
  function decodeRow(row: ServerFilterRow): Filter | null {
    if (!row.isGroup) return decodeCondition(row)
    const conditions = decodeChildren(row.filterId)
    if (!conditions.length) return null
    return { conjunction: row.logicalOp?.toUpperCase() === 'OR' ? 'or' : 'and', conditions }
  }

  const top = decodeChildren(null)
  if (!top.length) return null
  return top.length === 1 && isFilterGroup(top[0]) ? top[0] : { conjunction: 'and', conditions: top }
}

function encodeCondition({ fieldId, operator, value }: FilterCondition): WireFilter | null {
  if (operator === 'checked' || operator === 'unchecked') {
    return { fieldId, comparisonOp: COMPARISONS.eq, value: operator === 'checked' }
  }
  const comparisonOp = COMPARISONS[operator]
  return comparisonOp ? { fieldId, comparisonOp, ...(value !== undefined && { value }) } : null
}

function decodeCondition({ fieldId, comparisonOp, value }: Partial<ServerFilterRow>): FilterCondition | null {
  const operator = comparisonOp && OPERATORS.get(comparisonOp.toUpperCase())
  if (!fieldId || !operator) return null
  if (operator === 'eq' && typeof value === 'boolean') {
    return { fieldId, operator: value ? 'checked' : 'unchecked' }
  }
  return { fieldId, operator, ...(value !== undefined && { value }) }
}
