import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridField } from '../model/field.ts'
import type { Cells, CellValue } from '../model/row.ts'
import type { ActionContext } from './actionContext.ts'
import type { FieldActions } from './fieldActions.ts'
import type { ColumnImage, HistoryStep, ReplayDirection, ReplayResult } from './historyStep.ts'
import type { RowActions } from './rowActions.ts'

const APPLIED: ReplayResult = { applied: 1, skipped: 0 }
const SKIPPED: ReplayResult = { applied: 0, skipped: 1 }

/**
 * Takes a step back or does it again, as new writes. Only what still is as the step left it is changed: what somebody else
 * did since stays.
 */
export async function replayStep(
  step: HistoryStep,
  direction: ReplayDirection,
  { store, onTrace }: ActionContext,
  rows: RowActions,
  fields: FieldActions,
): Promise<ReplayResult> {
  const expectedSide = direction === 'before' ? 'after' : 'before'
  switch (step.kind) {
    case 'cells':
      return replayCells(step.rowId, step[direction], step[expectedSide])
    case 'row': {
      const target = step[direction]
      if ((rows.recordOf(step.rowId) === undefined) !== (step[expectedSide] === null)) return SKIPPED
      if (target) await rows.restoreRow(target)
      else await rows.removeRow(step.rowId)
      return APPLIED
    }
    case 'field': {
      const isPresent = store.getField(step.fieldId) !== undefined
      if (isPresent !== (step[expectedSide] === 'present')) return SKIPPED
      if (step[direction] === 'present') await fields.restoreField(step.field, step.index, step.values)
      else await fields.writeDeletion(step.field)
      return APPLIED
    }
    case 'field-meta': {
      const field = store.getField(step.fieldId)
      const isAsLeft = Object.entries(step[expectedSide]).every(([key, value]) =>
        isSame(field?.[key as 'name'], value),
      )
      if (!field || !isAsLeft) return SKIPPED
      await fields.writeUpdate(field, step[direction])
      return APPLIED
    }
    case 'field-type': {
      const field = store.getField(step.fieldId)
      if (field?.uidt !== step[expectedSide].uidt) return SKIPPED
      const column = columnAfterReplay(field, step[direction], step[expectedSide])
      await fields.writeConversion(field, column, step.convertId, direction === 'before' ? 'UNDO' : 'REDO')
      return APPLIED
    }
    case 'rank': {
      const target = step[direction]
      if (target === undefined) return { applied: 0, skipped: 0 }
      if (rows.recordOf(step.rowId)?.sortKey !== step[expectedSide]) return SKIPPED
      await rows.placeRow(step.rowId, target)
      return APPLIED
    }
  }

  /** Cells that somebody has written since the step, and those of new rows, are converted as they are now. */
  function columnAfterReplay(field: GridField, target: ColumnImage, expected: ColumnImage): ColumnImage {
    const column = fields.converted(field, target)
    const asLeft = Object.entries(target.values).filter(([rowId]) => {
      const record = rows.recordOf(rowId)
      return record && isSame(record[field.fieldId], expected.values[rowId])
    })
    return { ...column, values: { ...column.values, ...Object.fromEntries(asLeft) } }
  }

  async function replayCells(rowId: string, target: Cells, expected: Cells): Promise<ReplayResult> {
    const record = rows.recordOf(rowId)
    const fieldIds = Object.keys(target)
    if (!record) {
      onTrace?.('replay:行不在', { 行: rowId })
      return { applied: 0, skipped: fieldIds.length }
    }
    const kept = fieldIds.filter(fieldId => isSame(record[fieldId], expected[fieldId]))
    const skipped = fieldIds.filter(fieldId => !kept.includes(fieldId))
    for (const id of skipped) {
      const values = { 现值: record[id], 预期: expected[id], 目标: target[id] }
      onTrace?.('replay:跳过', { 行: rowId, 字段: id, ...values })
    }
    if (kept.length) {
      await rows.writeCells(rowId, Object.fromEntries(kept.map(id => [id, target[id]])))
      const values = { 目标: target[kept[0]], 回读: rows.recordOf(rowId)?.[kept[0]] }
      onTrace?.('replay:写回', { 行: rowId, 字段: kept.join(), ...values, 跳过: skipped.length })
    }
    return { applied: kept.length, skipped: skipped.length }
  }
}

function isSame(a: CellValue, b: CellValue): boolean {
  return isEqualJson(a ?? null, b ?? null)
}
