import { mergeText, mergeWords, textChange } from '../../../../common/mergeText.ts'
import type { GridField } from '../model/field.ts'
import { isMultiValue, specOf } from '../model/fieldTypes.ts'
import type { CellValue } from '../model/row.ts'
import { listForm } from '../query/matchFilter.ts'
import { isSameValue } from './replayedValue.ts'

/**
 * A cell after somebody's change from `before` to `mine`, where others have made `theirs` of it meanwhile: lists are merged
 * entry by entry, texts as captions are. Anything else becomes `mine`.
 */
export function mergeCell(
  field: GridField,
  before: CellValue,
  mine: CellValue,
  theirs: CellValue,
): CellValue {
  if (isSameValue(before, theirs)) return mine
  if (isMultiValue(field)) return mergeLists(listForm(before), listForm(mine), listForm(theirs))
  return isText(field) ? mergeWords(textOf(before), textOf(mine), textOf(theirs)) || null : mine
}

/**
 * A cell after undo or redo of a change that led from `target` to `left`, where others have made `now` of it since. What they
 * chose or wrote stays, and all of it where both have changed the same words.
 */
export function replayedCell(
  field: GridField,
  now: CellValue,
  left: CellValue,
  target: CellValue,
): CellValue {
  if (isSameValue(now, left)) return target
  if (isMultiValue(field)) return mergeLists(listForm(left), listForm(target), listForm(now))
  const [before, mine, theirs] = [left, target, now].map(textOf)
  const isApart = isText(field) && before !== '' && changeOtherWords(before, mine, theirs)
  return isApart ? mergeText(before, mine, theirs).trim() || null : now
}

function changeOtherWords(before: string, mine: string, theirs: string): boolean {
  const [own, other] = [textChange(before, mine), textChange(before, theirs)]
  return !own || !other || own.from + own.length <= other.from || other.from + other.length <= own.from
}

const isText = ({ uidt }: GridField) => ['text', 'longText'].includes(specOf(uidt).input ?? '')

const textOf = (value: CellValue) => String(value ?? '')

type List = readonly unknown[]

function mergeLists(before: List, mine: List, theirs: List): List | null {
  const kept = theirs.filter(entry => mine.includes(entry) || !before.includes(entry))
  const added = mine.filter(entry => !before.includes(entry) && !kept.includes(entry))
  return kept.length + added.length ? [...kept, ...added] : null
}
