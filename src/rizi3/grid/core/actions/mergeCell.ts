import { mergeWords } from '../../../../common/mergeText.ts'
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
  const { input } = specOf(field.uidt)
  if (input !== 'text' && input !== 'longText') return mine
  return mergeWords(String(before ?? ''), String(mine ?? ''), String(theirs ?? '')) || null
}

type List = readonly unknown[]

function mergeLists(before: List, mine: List, theirs: List): List | null {
  const kept = theirs.filter(entry => mine.includes(entry) || !before.includes(entry))
  const added = mine.filter(entry => !before.includes(entry) && !kept.includes(entry))
  return kept.length + added.length ? [...kept, ...added] : null
}
