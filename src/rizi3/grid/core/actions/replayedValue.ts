import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { isRecord } from '../../../../common/isRecord.ts'

/**
 * A value after undo or redo of a change that led from `target` to `left`. What still is as the change left it becomes the
 * target; what somebody has changed since stays. Objects are compared member by member, lists of options option by option.
 */
export function replayedValue(now: unknown, left: unknown, target: unknown): unknown {
  if (isSameValue(now, left)) return target
  if (isOptionList(now) && isOptionList(left) && isOptionList(target)) {
    const find = (list: readonly Option[], id: string) => list.find(option => option.optionId === id)
    const ids = new Set([...now, ...target].map(option => option.optionId))
    return [...ids].flatMap(id => replayedValue(find(now, id), find(left, id), find(target, id)) ?? [])
  }
  if (!isRecord(now) || !isRecord(left) || !isRecord(target)) return now
  const names = Object.keys({ ...now, ...target })
  return Object.fromEntries(
    names.map(name => [name, replayedValue(now[name], left[name], target[name])] as const),
  )
}

/** Whether two cells or settings are the same. A missing one is empty. */
export function isSameValue(a: unknown, b: unknown): boolean {
  return isEqualJson(a ?? null, b ?? null)
}

type Option = { optionId: string }

function isOptionList(value: unknown): value is readonly Option[] {
  return Array.isArray(value) && value.every(each => isRecord(each) && typeof each.optionId === 'string')
}
