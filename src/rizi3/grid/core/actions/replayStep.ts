import type { FieldConfig, GridField } from '../model/field.ts'
import { fieldOptions, isReadonlyField } from '../model/fieldTypes.ts'
import type { FieldChanges } from '../model/request.ts'
import type { Cells, CellValue } from '../model/row.ts'
import { isEmptyCell } from '../query/matchFilter.ts'
import type { ActionContext } from './actionContext.ts'
import { type FieldActions, settingOf } from './fieldActions.ts'
import type { ColumnImage, HistoryStep, ReplayDirection, ReplayResult } from './historyStep.ts'
import { replayedCell } from './mergeCell.ts'
import { isSameValue, replayedValue } from './replayedValue.ts'
import type { RowActions } from './rowActions.ts'

type ColumnStep = Extract<HistoryStep, { kind: 'field' }>
type SettingsStep = Extract<HistoryStep, { kind: 'field-meta' }>

const APPLIED: ReplayResult = { applied: 1, skipped: 0 }
const SKIPPED: ReplayResult = { applied: 0, skipped: 1 }

/**
 * Takes a step back or does it again, as new writes. Only what still is as the step left it is changed: what somebody else
 * did since stays. So a row, column or option that others have filled or use by now isn't removed.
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
      const left = step[expectedSide]
      const record = rows.recordOf(step.rowId)
      if ((record === undefined) !== (left === null)) return SKIPPED
      const { fields: columns } = store.snapshot()
      if (left && columns.some(field => isWritten(field, record?.[field.fieldId], left.data[field.fieldId])))
        return SKIPPED
      if (target) await rows.restoreRow(target)
      else await rows.removeRow(step.rowId)
      return APPLIED
    }
    case 'field': {
      const field = store.getField(step.fieldId)
      if ((field !== undefined) !== (step[expectedSide] === 'present')) return SKIPPED
      const { allRecords } = store.snapshot()
      if (field && allRecords.some(row => isWritten(field, row[field.fieldId], step.values?.[row.rowId])))
        return SKIPPED
      if (step[direction] === 'absent') await fields.writeDeletion(step.field)
      else {
        await fields.restoreField(step.field, step.index, step.values)
        await fillRemadeRows(step)
      }
      return APPLIED
    }
    case 'field-meta': {
      const field = store.getField(step.fieldId)
      if (!field) return SKIPPED
      const target = direction === 'before' ? withUsedOptions(field, step) : step.after
      const changes = Object.entries(target).flatMap(([name, value]) => {
        const key = name as keyof FieldChanges
        const now = settingOf(field, key)
        const next = replayedValue(now, step[expectedSide][key], value)
        return isSameValue(next, now) ? [] : [[key, next]]
      })
      if (!changes.length) return SKIPPED
      await fields.writeUpdate(field, Object.fromEntries(changes))
      return APPLIED
    }
    case 'field-type': {
      const field = store.getField(step.fieldId)
      if (field?.uidt !== step[expectedSide].uidt) return SKIPPED
      const column = columnAfterReplay(field, step[direction], step[expectedSide])
      if (losesWork(field, column, step[expectedSide])) return SKIPPED
      await fields.writeConversion(field, column, step.convertId, direction === 'before' ? 'UNDO' : 'REDO')
      return APPLIED
    }
    case 'rank': {
      const [target, left] = [step[direction], step[expectedSide]]
      if (target === undefined) return { applied: 0, skipped: 0 }
      // The server may have given it another key for the same place.
      if (left === undefined || !rows.standsAt(step.rowId, left)) return SKIPPED
      await rows.placeRow(step.rowId, target)
      return APPLIED
    }
  }

  /** The server has a restored column's cells for the rows that it knew, not for those that undo has made anew since. */
  async function fillRemadeRows({ fieldId, values = {}, renamedRows = [] }: ColumnStep) {
    for (const { rowId, rev } of store.snapshot().allRecords) {
      const isRemade = rev === 0 || renamedRows.includes(rowId)
      if (isRemade && !isEmptyCell(values[rowId])) await rows.writeCells(rowId, { [fieldId]: values[rowId] })
    }
  }

  /** A column's settings before the step, with the options that the step made and that cells have by now. */
  function withUsedOptions(field: GridField, { before, after }: SettingsStep): FieldChanges {
    const [old, made] = [before, after].map(({ colConfig }) => fieldOptions({ ...field, colConfig }))
    const used = new Set(store.snapshot().allRecords.flatMap(record => record[field.fieldId] ?? []))
    const kept = made.filter(
      ({ optionId }) => used.has(optionId) && !old.some(option => option.optionId === optionId),
    )
    return kept.length
      ? { ...before, colConfig: { ...before.colConfig, options: [...old, ...kept] } }
      : before
  }

  /**
   * Cells that somebody has written since the step, and those of new rows, are converted as they are now. Options that
   * both types share stay as they are, too.
   */
  function columnAfterReplay(field: GridField, target: ColumnImage, expected: ColumnImage): ColumnImage {
    const colConfig = target.colConfig && replayedValue(field.colConfig, expected.colConfig, target.colConfig)
    const column = fields.converted(field, { ...target, colConfig: colConfig as FieldConfig | undefined })
    const asLeft = Object.entries(target.values).filter(([rowId]) => {
      const record = rows.recordOf(rowId)
      return record && isSameValue(record[field.fieldId], expected.values[rowId])
    })
    return { ...column, values: { ...column.values, ...Object.fromEntries(asLeft) } }
  }

  /** Whether a cell that somebody has written since the step would become empty. */
  function losesWork(field: GridField, { values }: ColumnImage, left: ColumnImage): boolean {
    return store.snapshot().allRecords.some(({ rowId, [field.fieldId]: now }) => {
      const isEmptied = !isEmptyCell(now) && isEmptyCell(values[rowId])
      return isEmptied && !isSameValue(now, left.values[rowId])
    })
  }

  async function replayCells(rowId: string, target: Cells, expected: Cells): Promise<ReplayResult> {
    const record = rows.recordOf(rowId)
    const fieldIds = Object.keys(target)
    if (!record) {
      onTrace?.('replay:行不在', { 行: rowId })
      return { applied: 0, skipped: fieldIds.length }
    }
    const cells = fieldIds.flatMap(fieldId => {
      const field = store.getField(fieldId)
      const now = record[fieldId]
      const value = field ? replayedCell(field, now, expected[fieldId], target[fieldId]) : now
      return isSameValue(value, now) ? [] : [[fieldId, value]]
    })
    const values: Cells = Object.fromEntries(cells)
    const kept = Object.keys(values)
    const skipped = fieldIds.filter(fieldId => !kept.includes(fieldId))
    for (const id of skipped) {
      const details = { 现值: record[id], 预期: expected[id], 目标: target[id] }
      onTrace?.('replay:跳过', { 行: rowId, 字段: id, ...details })
    }
    if (kept.length) {
      await rows.writeCells(rowId, values)
      const details = { 目标: values[kept[0]], 回读: rows.recordOf(rowId)?.[kept[0]] }
      onTrace?.('replay:写回', { 行: rowId, 字段: kept.join(), ...details, 跳过: skipped.length })
    }
    return { applied: kept.length, skipped: skipped.length }
  }
}

/** Whether a cell isn't as a step left it. What the server computes doesn't count. */
function isWritten(field: GridField, now: CellValue, left: CellValue): boolean {
  return !isReadonlyField(field) && !isSameValue(now, left)
}
