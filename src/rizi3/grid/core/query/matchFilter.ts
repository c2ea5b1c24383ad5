import { dayOf } from '../model/dates.ts'
import { isDateType, OPERATOR_NEEDS_VALUE, specOf } from '../model/fieldTypes.ts'
import { readNumber } from '../model/readNumber.ts'
import type { CellValue, GridRecord, GridRow } from '../model/row.ts'
import type { Filter, FilterCondition } from '../model/view.ts'
import { isFilterGroup } from './filterForms.ts'

/** Reads a cell of whatever form rows have. */
export type CellReader<Row> = (row: Row, fieldId: string) => CellValue

export const cellOfRow: CellReader<GridRow> = (row, fieldId) => row.data[fieldId]
export const cellOfRecord: CellReader<GridRecord> = (record, fieldId) => record[fieldId]

/** What comparing cells may ask about their fields. */
export interface FieldContext {
  uidtOf?(fieldId: string): string | undefined
  /** The text that orders cells whose stored value means nothing to people. */
  textOf?(fieldId: string, value: CellValue): string | undefined
}

export function isEmptyCell(value: CellValue): boolean {
  return value === undefined || value === null || value === '' || (Array.isArray(value) && !value.length)
}

/** Whether a condition is complete. One that is still being filled in doesn't hide anything. */
export function isActiveCondition({ fieldId, operator, value }: FilterCondition): boolean {
  return Boolean(fieldId && operator) && (!OPERATOR_NEEDS_VALUE(operator) || !isEmptyCell(value))
}

export function matchCondition<Row>(
  row: Row,
  condition: FilterCondition,
  readCell: CellReader<Row>,
  context: FieldContext = {},
): boolean {
  if (!isActiveCondition(condition)) return true
  return cellTest(condition, context.uidtOf?.(condition.fieldId))(readCell(row, condition.fieldId))
}

export function matchFilter<Row>(
  row: Row,
  filter: Filter | null | undefined,
  readCell: CellReader<Row>,
  context: FieldContext = {},
): boolean {
  return filterTest(filter, readCell, context)?.(row) ?? true
}

/** The test that a filter puts rows to; null when it lets every row pass. */
export function filterTest<Row>(
  filter: Filter | null | undefined,
  readCell: CellReader<Row>,
  context: FieldContext,
): ((row: Row) => boolean) | null {
  if (!filter) return null
  if (isFilterGroup(filter)) {
    const tests = filter.conditions.flatMap(condition => filterTest(condition, readCell, context) ?? [])
    if (!tests.length) return null
    return filter.conjunction === 'or'
      ? row => tests.some(test => test(row))
      : row => tests.every(test => test(row))
  }
  if (!isActiveCondition(filter)) return null
  const { fieldId } = filter
  const test = cellTest(filter, context.uidtOf?.(fieldId))
  return row => test(readCell(row, fieldId))
}

function cellTest({ operator, value }: FilterCondition, uidt?: string): (cell: CellValue) => boolean {
  switch (operator) {
    case 'empty':
      return isEmptyCell
    case 'notEmpty':
      return cell => !isEmptyCell(cell)
    case 'checked':
      return cell => cell === true
    case 'unchecked':
      return cell => cell !== true
    case 'contains':
      return containsTest(value, uidt)
    case 'notContains':
      return not(containsTest(value, uidt))
    case 'eq':
      return equalTest(value, uidt)
    case 'neq':
      return not(equalTest(value, uidt))
    case 'in':
      return memberTest(value)
    case 'notIn':
      return not(memberTest(value))
    case 'gt':
      return orderTest(value, uidt, difference => difference > 0)
    case 'gte':
      return orderTest(value, uidt, difference => difference >= 0)
    case 'lt':
      return orderTest(value, uidt, difference => difference < 0)
    case 'lte':
      return orderTest(value, uidt, difference => difference <= 0)
    default:
      return () => true
  }
}

function not(test: (cell: CellValue) => boolean): (cell: CellValue) => boolean {
  return cell => !test(cell)
}

function containsTest(value: unknown, uidt?: string) {
  const wanted = textForm(value, uidt)
  return (cell: CellValue) => textForm(cell, uidt).includes(wanted)
}

function memberTest(value: unknown) {
  const wanted = new Set(listForm(value))
  return (cell: CellValue) => listForm(cell).some(item => wanted.has(item))
}

function equalTest(value: unknown, uidt?: string) {
  if (Array.isArray(value)) return memberTest(value)
  const day = isDateType(uidt) ? dayOf(value) : null
  const number = numberForm(value, uidt)
  const text = textForm(value, uidt)
  return (cell: CellValue) => {
    const cellDay = day && dayOf(cell, uidt)
    if (cellDay) return cellDay === day
    const cellNumber = number === null ? null : numberForm(cell, uidt)
    return cellNumber === null ? textForm(cell, uidt) === text : cellNumber === number
  }
}

/** Orders days and numbers, never texts. */
function orderTest(value: unknown, uidt: string | undefined, holds: (difference: number) => boolean) {
  const day = isDateType(uidt) ? dayOf(value) : null
  const number = numberForm(value, uidt)
  return (cell: CellValue) => {
    const cellDay = day && dayOf(cell, uidt)
    if (day && cellDay) return holds(cellDay < day ? -1 : cellDay > day ? 1 : 0)
    const cellNumber = numberForm(cell, uidt)
    return number !== null && cellNumber !== null && holds(cellNumber - number)
  }
}

export function listForm(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return value
  return isEmptyCell(value) ? [] : [value]
}

/** A text counts as a number only where people type numbers: "007" and "7" are two different names. */
export function numberForm(value: unknown, uidt: string | undefined): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value !== 'string') return null
  if (uidt !== undefined && specOf(uidt).input !== 'number') return null
  return readNumber(value) ?? null
}

/** Texts match whatever their capitals; ids of options and persons match exactly. */
function textForm(value: unknown, uidt: string | undefined): string {
  if (isEmptyCell(value)) return ''
  const input = uidt === undefined ? undefined : specOf(uidt).input
  const isId = input === 'select' || input === 'person'
  return isId ? String(value) : String(value).toLowerCase()
}
