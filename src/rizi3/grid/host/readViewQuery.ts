import { isRecord } from '../../../common/isRecord.ts'
import type { Filter, ViewGroup, ViewSort } from '../core/index.ts'

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** A filter as a host sends it; null clears the filter, undefined means that it can't be read. */
export function readFilter(value: unknown): Filter | null | undefined {
  if (value === null || value === undefined) return null
  if (!isRecord(value)) return undefined
  const { fieldId, operator, conjunction, conditions } = value
  if (isText(fieldId) && isText(operator)) {
    return { fieldId, operator, ...('value' in value && { value: value.value }) }
  }
  if (!Array.isArray(conditions) || (conjunction !== 'and' && conjunction !== 'or')) return undefined
  const read = conditions.map(readFilter)
  return read.every(condition => condition) ? { conjunction, conditions: read as Filter[] } : undefined
}

/** The sorts that can be read; anything but a list means none. */
export function readSorts(value: unknown): ViewSort[] | undefined {
  if (!Array.isArray(value)) return []
  const sorts = value.flatMap(each => readSort(each) ?? [])
  return sorts.length === value.length ? sorts : undefined
}

export function readGroups(value: unknown): ViewGroup[] | undefined {
  if (value === null || value === undefined) return []
  const sort = readSort(value)
  if (!sort || !isRecord(value)) return undefined
  const { manualOrder, dateGranularity } = value
  return [
    {
      ...sort,
      ...(Array.isArray(manualOrder) && { manualOrder: manualOrder.filter(isText) }),
      ...(isText(dateGranularity) && { dateGranularity }),
    },
  ]
}

function readSort(value: unknown): ViewSort | undefined {
  if (!isRecord(value) || !isText(value.fieldId)) return undefined
  const { fieldId } = value
  const direction = value.direction ?? 'asc'
  return direction === 'asc' || direction === 'desc' ? { fieldId, direction } : undefined
}
