import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridField } from '../model/field.ts'
import { hasSpec, specOf } from '../model/fieldTypes.ts'
import type {
  Direction,
  FullViewWrite,
  PartialViewWrite,
  ServerView,
  SharedViewConfig,
  ViewColumn,
  ViewGroup,
  ViewQuery,
  ViewSetting,
  ViewSort,
  WireFilter,
  WireGrouping,
  WireSort,
} from '../model/view.ts'
import { mergeColumns, reorderColumns } from './columns.ts'
import { decodeFilterTree, decodeServerFilters, encodeFilters } from './filterForms.ts'

/** A view write in the form with a mask, whatever form an old journal kept it in. */
export function partialViewWrite(write: PartialViewWrite | FullViewWrite): PartialViewWrite {
  if (write.updateMask) return write
  const { viewId, opId, clientId, columns = [] } = write
  const changed = columns.flatMap(({ fieldId, width, show }) =>
    width === undefined && show === undefined
      ? []
      : { fieldId, ...(width !== undefined && { width }), ...(show !== undefined && { show }) },
  )
  return {
    viewId,
    opId,
    clientId,
    updateMask: changed.length ? ['columnOrder', 'columns'] : ['columnOrder'],
    columnOrder: inOrder(columns).map(column => column.fieldId),
    ...(changed.length && { columns: changed }),
  }
}

/** Whether two writes set the same thing of one view, so that their order matters. */
export function viewWritesOverlap(
  one: PartialViewWrite | FullViewWrite,
  other: PartialViewWrite | FullViewWrite,
): boolean {
  const [a, b] = [partialViewWrite(one), partialViewWrite(other)]
  if (a.viewId !== b.viewId) return false
  return a.updateMask.some(
    setting =>
      b.updateMask.includes(setting) && (setting !== 'columns' || columnsOverlap(a.columns, b.columns)),
  )
}

function columnsOverlap(a: PartialViewWrite['columns'], b: PartialViewWrite['columns']): boolean {
  if (!a || !b) return true
  return a.some(one =>
    b.some(
      other =>
        one.fieldId === other.fieldId &&
        ((one.width !== undefined && other.width !== undefined) ||
          (one.show !== undefined && other.show !== undefined)),
    ),
  )
}

/** The write without a field that is gone. What loses its last entry isn't changed any more; null when nothing is left. */
export function dropFieldFromViewWrite(
  write: PartialViewWrite | FullViewWrite,
  fieldId: string,
): PartialViewWrite | null {
  const { updateMask, columnOrder, columns, sorts, grouping, filters, ...identity } = partialViewWrite(write)
  const others = <Entry extends { fieldId: string }>(entries: readonly Entry[] = []) =>
    entries.filter(entry => entry.fieldId !== fieldId)
  const isKept = (before: readonly unknown[] | undefined, after: readonly unknown[]) =>
    after.length > 0 || !before?.length

  const left: Omit<PartialViewWrite, keyof typeof identity | 'updateMask'> = {}
  const mask = updateMask.filter(setting => {
    switch (setting) {
      case 'columnOrder':
        left.columnOrder = columnOrder?.filter(id => id !== fieldId) ?? []
        return isKept(columnOrder, left.columnOrder)
      case 'columns':
        left.columns = columns && others(columns)
        return !columns || isKept(columns, others(columns))
      case 'sorts':
        left.sorts = others(sorts)
        return isKept(sorts, left.sorts)
      case 'grouping':
        left.grouping = grouping
        return grouping?.fieldId !== fieldId
      case 'filters':
        left.filters = filters && pruneFilter(filters, fieldId)
        return !filters || left.filters !== null
      default:
        return true
    }
  })
  if (!mask.length) return null
  for (const setting of Object.keys(left) as ViewSetting[]) if (!mask.includes(setting)) delete left[setting]
  return { ...identity, updateMask: mask, ...left }
}

function pruneFilter(node: WireFilter, fieldId: string): WireFilter | null {
  if (!('children' in node)) return node.fieldId === fieldId ? null : node
  const children = node.children.flatMap(child => pruneFilter(child, fieldId) ?? [])
  return children.length ? { ...node, children } : null
}

/** Types whose groups the server can form. A grouping by another type stays on the device that made it. */
export function supportsSharedGroup(uidt: string | undefined): boolean {
  return uidt !== undefined && hasSpec(uidt) && specOf(uidt).group !== null && !specOf(uidt).readonly
}

export type ViewConfigPatch = Omit<PartialViewWrite, 'opId' | 'clientId'>

/** The writes that turn one query of a view into another, and whether its grouping has to stay on this device. */
export function diffViewQuery(
  viewId: string,
  previous: ViewQuery,
  next: ViewQuery,
  fields: readonly GridField[],
): { patches: ViewConfigPatch[]; deferredGrouping: boolean } {
  const patches: ViewConfigPatch[] = []
  const filters = encodeFilters(next.filter)
  if (!isEqualJson(encodeFilters(previous.filter), filters)) {
    patches.push({ viewId, updateMask: ['filters'], filters })
  }
  if (!isEqualJson(previous.sorts ?? [], next.sorts ?? [])) {
    patches.push({ viewId, updateMask: ['sorts'], sorts: wireSorts(next.sorts) })
  }

  const isShared = (group: ViewGroup) =>
    supportsSharedGroup(fields.find(field => field.fieldId === group.fieldId)?.uidt)
  const [before, after] = [previous.groups?.[0], next.groups?.[0]]
  const deferredGrouping = after !== undefined && !isShared(after)
  const neverReachedServer = !after && before !== undefined && !isShared(before)
  if (!deferredGrouping && !neverReachedServer && !isEqualJson(groupParts(before), groupParts(after))) {
    patches.push({ viewId, updateMask: ['grouping'], grouping: wireGrouping(after) })
  }
  return { patches, deferredGrouping }
}

export function wireSorts(sorts: readonly ViewSort[] = []): WireSort[] {
  return sorts.map((sort, priority) => ({ ...sort, priority }))
}

export function wireGrouping(group: ViewGroup | undefined): WireGrouping | null {
  if (!group) return null
  const { fieldId, direction, manualOrder, dateGranularity } = group
  return {
    fieldId,
    order: manualOrder ? 'MANUAL' : direction.toUpperCase(),
    ...(manualOrder && { manualOrder }),
    ...(dateGranularity !== undefined && { dateGranularity }),
  }
}

/** The configuration after a write; `stored` may hold more members, which stay. */
export function applyViewPatch<Stored extends Partial<SharedViewConfig>>(
  stored: Stored | null | undefined,
  write: ViewConfigPatch,
): Stored & SharedViewConfig {
  const config = { ...stored?.config }
  let columns = stored?.columns ?? []
  for (const setting of write.updateMask) {
    if (setting === 'filters') config.filter = decodeFilterTree(write.filters)
    else if (setting === 'sorts') config.sorts = (write.sorts ?? []).map(readSort)
    else if (setting === 'grouping') config.groups = groupsFromWire(write.grouping)
    else if (setting === 'columnOrder') columns = reorderColumns(columns, write.columnOrder ?? [])
    else if (setting === 'columns') {
      columns = write.columns ? mergeColumns(columns, write.columns) : columns.map(bareColumn)
    }
  }
  return structuredClone({ ...stored, config, columns }) as Stored & SharedViewConfig
}

/** Reads the server's answer about a view. */
export function viewConfigFromServer(answer: ServerView): SharedViewConfig {
  const sorts = [...(answer.sorts ?? [])].sort((a, b) => (a.priority ?? 0) - (b.priority ?? 0))
  return {
    columns: answer.columns ?? [],
    config: {
      filter: decodeServerFilters(answer.filters),
      sorts: sorts.map(readSort),
      groups: groupsFromWire(answer.view.grouping),
    },
  }
}

function readSort({ fieldId, direction }: WireSort): ViewSort {
  return { fieldId, direction: readDirection(direction) }
}

/** The grouping of a view in the form that its queries have. */
export function groupsFromWire(grouping: WireGrouping | null | undefined): ViewGroup[] {
  if (!grouping) return []
  const { fieldId, order, manualOrder, dateGranularity } = grouping
  return [
    {
      fieldId,
      direction: readDirection(order),
      ...(manualOrder && { manualOrder }),
      ...(dateGranularity !== undefined && { dateGranularity }),
    },
  ]
}

/** A manual order reads as ascending: its direction says nothing. */
function readDirection(direction: string): Direction {
  return direction.toUpperCase() === 'DESC' ? 'desc' : 'asc'
}

function bareColumn({ fieldId, order }: ViewColumn): ViewColumn {
  return { fieldId, ...(order !== undefined && { order }) }
}

function inOrder(columns: readonly ViewColumn[]): ViewColumn[] {
  return [...columns].sort((a, b) => (a.order ?? 0) - (b.order ?? 0))
}

function groupParts(group: ViewGroup | undefined) {
  return group && [group.fieldId, group.direction, group.manualOrder, group.dateGranularity]
}
