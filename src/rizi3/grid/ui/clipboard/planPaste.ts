import {
  type Cells,
  type CellValue,
  type FieldConfig,
  fieldOptions,
  type GridField,
  type GridOption,
  type GridRecord,
  generateObjectId,
  isDateType,
  isMomentType,
  isMultiValue,
  isReadonlyField,
  MAX_FIELDS,
  specOf,
  t,
  toEpochMs,
  valueToText,
} from '../../core/index.ts'
import type { DataRange } from '../canvas/gridCanvas.ts'
import { toTextList } from '../cells/persons.ts'
import { epochToPickerDate, pickerDateToEpoch } from '../pickers/DateInput.tsx'
import { createOptionMinter, type OptionMinter, type Parsed, parsePastedValue } from './pastedValue.ts'
import type { CopiedField, GridClipboardPayload } from './payload.ts'

export const PASTE_MAX_CELLS = 50_000

export type PasteRefusal = 'nothingToWrite' | 'notOurs' | 'tooLarge'

/** What a paste will change. Nothing is written before all of it is known. */
export interface PastePlan {
  updates: { rowId: string; values: Cells }[]
  /** New rows after the last one. */
  appends: Cells[]
  newFields: { fieldId: string; name: string; uidt: string; colConfig?: FieldConfig }[]
  newOptions: { fieldId: string; options: GridOption[] }[]
  /** Cells whose content their field can't hold. */
  unparsedCells: number
}

export type PasteResult = PastePlan | { refuse: PasteRefusal }

interface Target {
  fields: readonly GridField[]
  records: readonly GridRecord[]
  range: DataRange
  newId?: () => string
}

/** Turns the copied value of one cell into what its new field stores; undefined when that can't be. */
type Translate = (value: CellValue) => Parsed

/** Plans a paste of texts. One text fills the whole selection; several are put in from its first cell on. */
export function planPaste(matrix: readonly (readonly string[])[], target: Target): PasteResult {
  const { range, fields, records, newId = generateObjectId } = target
  const minter = createOptionMinter(newId)
  const width = Math.max(0, ...matrix.map(row => row.length))
  if (!width) return { refuse: 'nothingToWrite' }
  const isOne = matrix.length === 1 && width === 1
  const isSpread = isOne && (range.minCol !== range.maxCol || range.minRow !== range.maxRow)
  const rows = isSpread
    ? Array.from({ length: Math.min(range.maxRow, records.length - 1) - range.minRow + 1 }, () =>
        Array<string>(Math.min(range.maxCol, fields.length - 1) - range.minCol + 1).fill(matrix[0][0]),
      )
    : matrix
  const columns = createColumns(target)
  const translators = Array.from(
    { length: rows[0] ? Math.max(...rows.map(row => row.length)) : 0 },
    (_, place) => {
      const field = columns.at(place, number => ({
        name: t('memo.database.paste.newField', { number }),
        uidt: 'SINGLE_LINE_TEXT',
      }))
      if (!field || isReadonlyField(field)) return undefined
      const translate: Translate = value => parsePastedValue(field, String(value), minter)
      return { field, translate }
    },
  )
  return plan(rows, translators, target, minter, columns.made)
}

/** Plans a paste of cells that were copied from a grid. Columns follow each other from the first selected cell on. */
export function planOwnClipboardPaste(
  { tableId, fields: copied, header, rows }: GridClipboardPayload,
  targetTableId: string,
  target: Target,
): PasteResult {
  if (!rows.length || !copied.length) return { refuse: 'notOurs' }
  const { newId = generateObjectId } = target
  const minter = createOptionMinter(newId)
  const columns = createColumns(target)
  const translators = copied.map((fieldId, place) => {
    const source = header?.[place]
    const field = columns.at(place, () => {
      const isCreatable = source && specOf(source.uidt).creatable && source.uidt !== 'ATTACHMENT'
      return isCreatable ? newFieldFrom(source, newId) : undefined
    })
    if (!field || isReadonlyField(field)) return undefined
    const isSameTable = tableId === targetTableId
    const isSameField = isSameTable && fieldId === field.fieldId && (!source || source.uidt === field.uidt)
    const translate: Translate = isSameField
      ? value => ({ value })
      : translatorFor(field, source, isSameTable, minter)
    return { field, translate }
  })
  return plan(rows, translators, target, minter, columns.made)
}

type Column = { field: GridField; translate: Translate } | undefined

function plan(
  rows: readonly (readonly CellValue[])[],
  columns: readonly Column[],
  { range, records }: Target,
  minter: OptionMinter,
  newFields: PastePlan['newFields'],
): PasteResult {
  const updates: PastePlan['updates'] = []
  const appends: PastePlan['appends'] = []
  let unparsedCells = 0
  for (const [place, row] of rows.entries()) {
    const values: Record<string, CellValue> = {}
    for (const [index, column] of columns.entries()) {
      if (!column || index >= row.length) continue
      const parsed = column.translate(row[index] ?? null)
      if (parsed) values[column.field.fieldId] = parsed.value
      else unparsedCells++
    }
    if (!Object.keys(values).length) continue
    const record = records[range.minRow + place] as GridRecord | undefined
    if (record) updates.push({ rowId: record.rowId, values })
    else appends.push(values)
  }
  if (!updates.length && !appends.length) return { refuse: 'nothingToWrite' }
  return { updates, appends, newFields, newOptions: minter.collected(), unparsedCells }
}

/** The target's fields from the first selected one on, and new ones behind the last. */
function createColumns({ fields, range, newId = generateObjectId }: Target) {
  const made: PastePlan['newFields'] = []
  return {
    made,
    at(
      place: number,
      describe: (number: number) => Omit<PastePlan['newFields'][number], 'fieldId'> | undefined,
    ): GridField | undefined {
      const known = fields[range.minCol + place]
      if (known) return known
      const number = fields.length + made.length + 1
      const wanted = number <= MAX_FIELDS ? describe(number) : undefined
      if (!wanted) return undefined
      const names = new Set([...fields, ...made].map(field => field.name.trim()))
      let name = wanted.name
      for (let copy = 2; names.has(name); copy++) name = `${wanted.name} ${copy}`
      const field = { ...wanted, name, fieldId: newId() }
      made.push(field)
      return { ...field, tableId: '' }
    },
  }
}

function newFieldFrom({ name, uidt, options }: CopiedField, newId: () => string) {
  const own = options?.map(option => ({ ...option, optionId: newId() }))
  return {
    name: name.trim() || t(specOf(uidt).labelKey),
    uidt,
    ...(own && { colConfig: { options: own } }),
  }
}

function translatorFor(
  field: GridField,
  source: CopiedField | undefined,
  isSameTable: boolean,
  minter: OptionMinter,
): Translate {
  const { input } = specOf(field.uidt)
  const copiedField: GridField | undefined = source && {
    ...source,
    tableId: '',
    colConfig: { options: source.options ?? [] },
  }
  return value => {
    if (value === null || value === '' || (Array.isArray(value) && !value.length)) return { value: null }
    switch (input) {
      case 'text':
      case 'longText':
      case 'url': {
        const text = valueToText(value, copiedField)
        return text ? { value: text } : undefined
      }
      case 'select':
        return translateOptions(value, field, source, minter)
      case 'date':
        return translateDate(value, field, source)
      case 'number': {
        // A date is stored as a number, too.
        const isNumber = typeof value === 'number' && Number.isFinite(value) && !isDateType(source?.uidt)
        return isNumber ? { value } : parsePastedValue(field, valueToText(value, copiedField), minter)
      }
      case 'checkbox':
        return typeof value === 'boolean'
          ? { value }
          : parsePastedValue(field, valueToText(value, copiedField), minter)
      case 'person': {
        if (!source || specOf(source.uidt).input !== 'person') return undefined
        const ids = toTextList(value)
        return { value: isMultiValue(field) ? ids : ids.slice(0, 1) }
      }
      case 'attachment':
        return isSameTable && source?.uidt === 'ATTACHMENT' ? { value } : undefined
      default:
        return undefined
    }
  }
}

function translateOptions(
  value: CellValue,
  field: GridField,
  source: CopiedField | undefined,
  minter: OptionMinter,
): Parsed {
  if (source && specOf(source.uidt).input !== 'select') {
    return parsePastedValue(field, valueToText(value, { ...source, tableId: '' }), minter)
  }
  const ids = (Array.isArray(value) ? value : [value]).map(id => {
    // A copied table has the same options, which may have other names since.
    if (fieldOptions(field).some(option => option.optionId === id)) return id
    const option = source?.options?.find(each => each.optionId === id)
    return option && minter.resolve(field, option.name.trim(), option)
  })
  if (ids.includes(undefined)) return undefined
  if (isMultiValue(field)) return { value: [...new Set(ids)] }
  return ids.length === 1 ? { value: ids[0] } : undefined
}

/** Between a day and a moment, the day that the copied cell shows stays the same. */
function translateDate(value: CellValue, field: GridField, source: CopiedField | undefined): Parsed {
  const epoch = toEpochMs(value)
  if (epoch === null || (source && !isDateType(source.uidt))) return undefined
  const [from, to] = [isMomentType(source?.uidt), isMomentType(field.uidt)]
  if (from === to) return { value: epoch }
  return { value: to ? epochToPickerDate(epoch)!.getTime() : pickerDateToEpoch(new Date(epoch)) }
}
