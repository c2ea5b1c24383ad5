import { isRecord } from '../../../../common/isRecord.ts'
import {
  type Filter,
  type GridField,
  groupsFromWire,
  isViewName,
  OPERATORS_BY_UIDT,
  type ViewConfigChanges,
  type ViewEntry,
  type ViewSort,
  type WireGrouping,
  wireGrouping,
} from '../../core/index.ts'
import type { GridPayload } from '../gridEvents.ts'

/** What the host asks for in its menu of views. */
export type ViewMenuAction = { sessionId: string; tableId: string; operationId: string } & (
  | { action: 'create'; name: string }
  | { action: 'getView' | 'delete'; viewId: string }
  | { action: 'rename'; viewId: string; name: string }
  | { action: 'duplicate'; viewId: string; name?: string }
  | { action: 'saveConfig'; viewId: string; changes: HostViewChanges }
)

interface HostViewChanges {
  filter?: Filter | null
  sorts?: readonly ViewSort[]
  grouping?: WireGrouping | null
  columns?: readonly { fieldId: string; show?: boolean; width?: number }[]
  columnOrder?: readonly string[]
}

const OPERATORS = new Set(Object.values(OPERATORS_BY_UIDT).flat())

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isUnique = (values: readonly unknown[]) => new Set(values).size === values.length
/** A record with these members only. */
const isMade = (value: unknown, ...members: string[]): value is Record<string, unknown> =>
  isRecord(value) && Object.keys(value).every(member => members.includes(member))

const MEMBERS: Readonly<Record<string, readonly string[]>> = {
  create: ['name'],
  getView: ['viewId'],
  delete: ['viewId'],
  rename: ['viewId', 'name'],
  duplicate: ['viewId', 'name'],
  saveConfig: ['viewId', 'changes'],
}

export function isViewMenuAction(payload: GridPayload | ViewMenuAction): payload is ViewMenuAction {
  const { sessionId, tableId, operationId, action, ...members } = payload as GridPayload
  const expected = typeof action === 'string' && Object.hasOwn(MEMBERS, action) ? MEMBERS[action] : undefined
  if (!expected || ![sessionId, tableId, operationId].every(isText) || !isMade(members, ...expected))
    return false
  const { viewId, name, changes } = members
  if (expected.includes('viewId') && !isText(viewId)) return false
  if (expected.includes('name') && !isViewName(name) && !(action === 'duplicate' && name === undefined))
    return false
  return action !== 'saveConfig' || isValidViewChanges(changes)
}

export function isValidViewChanges(changes: unknown): changes is HostViewChanges {
  if (!isMade(changes, 'filter', 'sorts', 'grouping', 'columns', 'columnOrder')) return false
  const { filter = null, sorts = [], grouping = null, columns, columnOrder = [] } = changes
  return (
    Object.keys(changes).length > 0 &&
    (filter === null || isValidHostFilter(filter)) &&
    Array.isArray(sorts) &&
    sorts.every(isSort) &&
    (grouping === null || isGrouping(grouping)) &&
    (columns === undefined || isColumns(columns)) &&
    Array.isArray(columnOrder) &&
    columnOrder.every(isText) &&
    isUnique(columnOrder)
  )
}

export function isValidHostFilter(filter: unknown): boolean {
  if (!isMade(filter, 'conjunction', 'conditions')) return false
  const { conjunction, conditions } = filter
  if ((conjunction !== 'and' && conjunction !== 'or') || !Array.isArray(conditions)) return false
  return conditions.every(condition => {
    if (isRecord(condition) && 'conditions' in condition) return isValidHostFilter(condition)
    if (!isMade(condition, 'fieldId', 'operator', 'value')) return false
    return (
      isText(condition.fieldId) && typeof condition.operator === 'string' && OPERATORS.has(condition.operator)
    )
  })
}

function isSort(sort: unknown): boolean {
  if (!isMade(sort, 'fieldId', 'direction')) return false
  return isText(sort.fieldId) && (sort.direction === 'asc' || sort.direction === 'desc')
}

function isGrouping(grouping: unknown): boolean {
  if (!isMade(grouping, 'fieldId', 'order', 'manualOrder', 'dateGranularity')) return false
  const { fieldId, order, manualOrder = [], dateGranularity = 'day' } = grouping
  return (
    isText(fieldId) &&
    (order === 'ASC' || order === 'DESC' || (order === 'MANUAL' && grouping.manualOrder !== undefined)) &&
    Array.isArray(manualOrder) &&
    manualOrder.every(isText) &&
    isText(dateGranularity)
  )
}

function isColumns(columns: unknown): boolean {
  if (!Array.isArray(columns) || !columns.length) return false
  const isColumn = (column: unknown) => {
    if (!isMade(column, 'fieldId', 'show', 'width') || !isText(column.fieldId)) return false
    const { show, width } = column
    const isWidth = width === undefined || (typeof width === 'number' && Number.isFinite(width) && width > 0)
    return (
      isWidth && ['boolean', 'undefined'].includes(typeof show) && (show !== undefined || width !== undefined)
    )
  }
  return columns.every(isColumn) && isUnique(columns.map(column => column.fieldId))
}

/** The changes as the page's own menus make them. */
export function toConfigChanges({ columns, columnOrder, ...changes }: HostViewChanges): ViewConfigChanges {
  const query = {
    ...('filter' in changes && { filter: changes.filter }),
    ...('sorts' in changes && { sorts: changes.sorts }),
    ...('grouping' in changes && { groups: groupsFromWire(changes.grouping) }),
  }
  return {
    ...(Object.keys(query).length > 0 && { query }),
    ...(columns && { columns }),
    ...(columnOrder && { columnOrder }),
  }
}

/** A view's configuration as the host reads it. */
export function toHostViewState({ config, columns }: ViewEntry, fields: readonly GridField[]) {
  const { filter = null, sorts = [], groups = [] } = config
  const placeOf = (fieldId: string, index: number) =>
    columns.find(column => column.fieldId === fieldId)?.order ?? index
  const ordered = fields
    .map(({ fieldId }, index) => ({ fieldId, place: placeOf(fieldId, index) }))
    .sort((one, other) => one.place - other.place)
  return {
    filter,
    sorts,
    grouping: wireGrouping(groups[0]),
    columns: ordered.map(({ fieldId }, order) => {
      const { show, width } = columns.find(column => column.fieldId === fieldId) ?? {}
      return { fieldId, order, show: show !== false, ...(width !== undefined && { width }) }
    }),
  }
}
