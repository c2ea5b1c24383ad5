import { isRecord } from '../../../common/isRecord.ts'
import {
  ATTACHMENT_MAX_FILE_SIZE,
  ATTACHMENT_MAX_FILES,
  attachments,
  type Cells,
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  isMultiValue,
  isReadonlyField,
  OPERATORS_BY_UIDT,
  specOf,
  toStoredValue,
} from '../core/index.ts'

/** A column as a host learns of it. */
export interface HostFieldDescriptor {
  fieldId: string
  name: string
  uidt: string
  readonly?: true
  isPrimary?: true
  multiple?: boolean
  options?: readonly GridOption[]
  attachmentConfig?: { maxFiles: number; maxFileSize: number }
  dateFormat?: string
  operators?: readonly string[]
  sort: { directions: readonly string[] } | null
  group: { directions: readonly string[] } | null
}

export function describeFieldForHost(field: GridField, withOperators = false): HostFieldDescriptor {
  const { fieldId, name, uidt, isPrimary, colConfig } = field
  const { input, sort, group } = specOf(uidt)
  return {
    fieldId,
    name,
    uidt,
    ...(isReadonlyField(field) && { readonly: true }),
    ...(isPrimary && { isPrimary }),
    ...((input === 'select' || input === 'person') && { multiple: isMultiValue(field) }),
    ...(input === 'select' && { options: fieldOptions(field) }),
    ...(input === 'attachment' && {
      attachmentConfig: { maxFiles: ATTACHMENT_MAX_FILES, maxFileSize: ATTACHMENT_MAX_FILE_SIZE },
    }),
    ...(input === 'date' && colConfig?.dateFormat && { dateFormat: colConfig.dateFormat }),
    ...(withOperators && { operators: [...(OPERATORS_BY_UIDT[uidt] ?? [])] }),
    sort: sort && { directions: [...sort.directions] },
    group: group && { directions: [...group.directions] },
  }
}

/** A row's cells as a host reads them: every column has one. */
export function hostRowValues(fields: readonly GridField[], values: Cells): Cells {
  return Object.fromEntries(fields.map(field => [field.fieldId, hostValue(field, values[field.fieldId])]))
}

export function hostValue({ uidt }: GridField, value: CellValue): CellValue {
  return specOf(uidt).input === 'attachment' ? attachments(value) : (value ?? null)
}

/** The value that a cell gets from what a host sent; undefined where the cell can't hold it. */
export function readHostValue(field: GridField, value: unknown): CellValue {
  if (value === null || value === '') return null
  const isPlain = (each: unknown) =>
    typeof each === 'string' ||
    typeof each === 'boolean' ||
    (typeof each === 'number' && Number.isFinite(each))
  const { input } = specOf(field.uidt)
  // Hosts may describe options, also new ones, in place of naming them.
  const isId = (each: unknown) => typeof each === 'string' || (input === 'select' && isRecord(each))
  const takesIds = input === 'select' || input === 'person'
  if (!isPlain(value) && !(takesIds && [value].flat().every(isId))) return undefined
  const stored = toStoredValue(field, value)
  const isCounted = input === 'number' || input === 'date'
  return isCounted && typeof stored !== 'number' ? undefined : stored
}
