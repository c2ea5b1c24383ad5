import { isRecord } from './isRecord.ts'

/** Whether two JSON values are the same, whatever the order of their fields. An undefined field counts as missing. */
export function isEqualJson(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((value, index) => isEqualJson(value, other[index]))
  if (!isRecord(one) || !isRecord(other)) return false
  const names = new Set([...Object.keys(one), ...Object.keys(other)])
  return [...names].every(name => isEqualJson(one[name], other[name]))
}
