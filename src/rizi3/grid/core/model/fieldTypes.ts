import { isRecord } from '../../../../common/isRecord.ts'
import type { FieldConfig, GridField, GridOption } from './field.ts'

/** What a field type is and what can be done with its cells. */
export interface FieldTypeSpec {
  uidt: string
  /** The text key of its name. */
  labelKey: string
  /** The type whose icon it shows; its own when absent. */
  iconKey?: string
  /** Offered when a person adds a field or changes its type. */
  creatable: boolean
  /** The server computes the cells. */
  readonly: boolean
  /** In menu order; the first is the operator of a new condition. Null: can't be filtered. */
  filter: { operators: readonly string[] } | null
  sort: Directions | null
  group: Directions | null
  config: readonly FieldConfigSpec[]
  /** Selects the cell editor, the paste parser and the row panel's editor. */
  input?: 'text' | 'number' | 'select' | 'date' | 'checkbox' | 'person' | 'url' | 'attachment' | 'longText'
  /** Selects a cell layout of its own. */
  display?: 'selectTag' | 'person' | 'link' | 'attachment' | 'percent'
  codec?: 'date' | 'formulaError'
}

interface Directions {
  directions: readonly ['asc', 'desc']
}

/** One member of `colConfig` and how the field form edits it. */
export interface FieldConfigSpec {
  key: string
  kind: 'optionList' | 'boolean' | 'enum'
  labelKey: string
  default?: unknown
  options?: readonly { value: string; labelKey: string }[]
}

const TEXT_OPERATORS = ['contains', 'notContains', 'eq', 'neq', 'empty', 'notEmpty']
const LONG_TEXT_OPERATORS = ['contains', 'notContains', 'empty', 'notEmpty']
const ORDERED_OPERATORS = ['eq', 'neq', 'gt', 'gte', 'lt', 'lte', 'empty', 'notEmpty']
const MEMBERSHIP_OPERATORS = ['in', 'notIn', 'empty', 'notEmpty']
const EQUALITY_OPERATORS = ['eq', 'neq', 'empty', 'notEmpty']
const CHECKBOX_OPERATORS = ['checked', 'unchecked']
const PRESENCE_OPERATORS = ['empty', 'notEmpty']

/** Whether a condition with the operator compares cells with a value. */
export function OPERATOR_NEEDS_VALUE(operator: string): boolean {
  return !CHECKBOX_OPERATORS.includes(operator) && !PRESENCE_OPERATORS.includes(operator)
}

const BOTH_DIRECTIONS: Directions = { directions: ['asc', 'desc'] }

const OPTIONS_CONFIG: FieldConfigSpec = {
  key: 'options',
  kind: 'optionList',
  labelKey: 'memo.database.fieldconfig.options',
}
const MULTIPLE_CONFIG: FieldConfigSpec = {
  key: 'multiple',
  kind: 'boolean',
  labelKey: 'memo.database.fieldconfig.multiple',
  default: false,
}
const TIME_FORMAT_CONFIG: FieldConfigSpec = {
  key: 'timeFormat',
  kind: 'enum',
  labelKey: 'memo.database.fieldconfig.timeformat',
  default: '24h',
  options: [
    { value: '24h', labelKey: 'memo.database.timeformat.h24' },
    { value: '12h', labelKey: 'memo.database.timeformat.h12' },
  ],
}

/** Every field type, in the order in which menus offer them. */
export const FIELD_TYPE_SPECS: readonly FieldTypeSpec[] = [
  defineFieldType('SINGLE_LINE_TEXT', 'memo.database.uidt.singlelinetext', {
    ...sortedAndGrouped(TEXT_OPERATORS),
    creatable: true,
    input: 'text',
  }),
  defineFieldType('NUMBER', 'memo.database.uidt.number', {
    ...sortedAndGrouped(ORDERED_OPERATORS),
    creatable: true,
    input: 'number',
  }),
  defineFieldType('SINGLE_SELECT', 'memo.database.uidt.singleselect', {
    ...sortedAndGrouped(EQUALITY_OPERATORS),
    creatable: true,
    config: [OPTIONS_CONFIG],
    input: 'select',
    display: 'selectTag',
  }),
  defineFieldType('MULTI_SELECT', 'memo.database.uidt.multiselect', {
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    sort: null,
    creatable: true,
    config: [OPTIONS_CONFIG],
    input: 'select',
    display: 'selectTag',
  }),
  defineFieldType('DATE', 'common.date.label', {
    ...sortedAndGrouped(ORDERED_OPERATORS),
    creatable: true,
    input: 'date',
    codec: 'date',
  }),
  defineFieldType('CHECKBOX', 'memo.database.uidt.checkbox', {
    ...sortedAndGrouped(CHECKBOX_OPERATORS),
    creatable: true,
    input: 'checkbox',
  }),
  defineFieldType('USER', 'memo.database.uidt.user', {
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    creatable: true,
    config: [MULTIPLE_CONFIG],
    input: 'person',
    display: 'person',
  }),
  defineFieldType('URL', 'memo.database.uidt.url', {
    ...sortedAndGrouped(TEXT_OPERATORS),
    creatable: true,
    input: 'url',
    display: 'link',
  }),
  defineFieldType('ATTACHMENT', 'memo.database.uidt.filesmedia', {
    creatable: true,
    filter: { operators: PRESENCE_OPERATORS },
    input: 'attachment',
    display: 'attachment',
  }),
  defineFieldType('LONG_TEXT', 'memo.database.uidt.longtext', {
    iconKey: 'SINGLE_LINE_TEXT',
    filter: { operators: LONG_TEXT_OPERATORS },
    sort: BOTH_DIRECTIONS,
    input: 'longText',
  }),
  defineFieldType('DATETIME', 'memo.database.uidt.datetime', {
    ...sortedAndGrouped(ORDERED_OPERATORS),
    iconKey: 'DATE',
    config: [TIME_FORMAT_CONFIG],
    input: 'date',
    codec: 'date',
  }),
  defineFieldType('CREATED_TIME', 'memo.database.uidt.createdtime', {
    ...sortedAndGrouped(ORDERED_OPERATORS),
    iconKey: 'DATE',
    readonly: true,
  }),
  defineFieldType('LAST_MODIFIED_TIME', 'memo.database.uidt.lastmodifiedtime', {
    ...sortedAndGrouped(ORDERED_OPERATORS),
    iconKey: 'DATE',
    readonly: true,
  }),
  defineFieldType('CREATED_BY', 'memo.database.uidt.createdby', {
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    sort: null,
    iconKey: 'USER',
    readonly: true,
  }),
  defineFieldType('LAST_MODIFIED_BY', 'memo.database.uidt.lastmodifiedby', {
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    sort: null,
    iconKey: 'USER',
    readonly: true,
  }),
  defineFieldType('LINK', 'memo.database.uidt.link', { readonly: true }),
  defineFieldType('LOOKUP', 'memo.database.uidt.lookup', { readonly: true }),
  defineFieldType('ROLLUP', 'memo.database.uidt.rollup', { readonly: true }),
  defineFieldType('FORMULA', 'memo.database.uidt.formula', { readonly: true, codec: 'formulaError' }),
]

/** The filter operators of every type that can be filtered. */
export const OPERATORS_BY_UIDT: Readonly<Record<string, readonly string[]>> = Object.fromEntries(
  FIELD_TYPE_SPECS.flatMap(({ uidt, filter }) => (filter ? [[uidt, [...filter.operators]]] : [])),
)

/** Only tables of the standalone demo hold it; it is no type that hosts or menus know. */
const PERCENT = defineFieldType('PERCENT', 'memo.database.uidt.number', {
  ...sortedAndGrouped(ORDERED_OPERATORS),
  iconKey: 'NUMBER',
  input: 'number',
  display: 'percent',
})

const specs = new Map(FIELD_TYPE_SPECS.map(spec => [spec.uidt, spec]))

/** What is known of a type. A type that a newer server invented can be read, not edited. */
export function specOf(uidt: string): FieldTypeSpec {
  if (uidt === PERCENT.uidt) return PERCENT
  return (
    specs.get(uidt) ??
    defineFieldType(uidt, 'memo.database.uidt.singlelinetext', {
      iconKey: 'SINGLE_LINE_TEXT',
      readonly: true,
    })
  )
}

export function hasSpec(uidt: string): boolean {
  return specs.has(uidt)
}

export function creatableFieldTypes(): FieldTypeSpec[] {
  return FIELD_TYPE_SPECS.filter(spec => spec.creatable)
}

export const SCHEMA_VERSION = 1

/** The field types as plain data, for a host that builds menus and forms of its own. */
export function describeGridSchema(): { version: number; fieldTypes: readonly FieldTypeSpec[] } {
  return { version: SCHEMA_VERSION, fieldTypes: structuredClone(FIELD_TYPE_SPECS) }
}

/** The types whose cells name a day or a moment. */
export function isDateType(uidt: string | undefined): boolean {
  return uidt === 'DATE' || isMomentType(uidt)
}

/** The types whose cells name a moment, shown in the reader's own time zone. A DATE is the same day everywhere. */
export function isMomentType(uidt: string | undefined): boolean {
  return uidt === 'DATETIME' || uidt === 'CREATED_TIME' || uidt === 'LAST_MODIFIED_TIME'
}

export function isReadonlyField(field: GridField): boolean {
  return specOf(field.uidt).readonly
}

/** A member of the field's configuration, or what its type starts with. */
export function readFieldConfig(field: GridField, key: string): unknown {
  return field.colConfig?.[key] ?? initialFieldConfig(specOf(field.uidt).config)[key]
}

/** What a new field of a type starts with. */
export function initialFieldConfig(config: FieldTypeSpec['config']): FieldConfig {
  return Object.fromEntries(config.map(spec => [spec.key, spec.kind === 'optionList' ? [] : spec.default]))
}

/** Other clients have written them: one of the wrong kind would stop the whole table. */
export function fieldOptions(field: GridField): readonly GridOption[] {
  const options: unknown = field.colConfig?.options
  if (!Array.isArray(options)) return []
  return options.every(isOption) ? options : options.filter(isOption)
}

function isOption(value: unknown): value is GridOption {
  return isRecord(value) && typeof value.optionId === 'string' && typeof value.name === 'string'
}

/** Whether a cell of the field holds a list. */
export function isMultiValue(field: GridField): boolean {
  return field.uidt === 'MULTI_SELECT' || (field.uidt === 'USER' && field.colConfig?.multiple === true)
}

/** A type that can do nothing but what `abilities` names. */
export function defineFieldType(
  uidt: string,
  labelKey: string,
  abilities: Partial<FieldTypeSpec>,
): FieldTypeSpec {
  return {
    uidt,
    labelKey,
    creatable: false,
    readonly: false,
    filter: null,
    sort: null,
    group: null,
    config: [],
    ...abilities,
  }
}

function sortedAndGrouped(operators: readonly string[]): Pick<FieldTypeSpec, 'filter' | 'sort' | 'group'> {
  return { filter: { operators }, sort: BOTH_DIRECTIONS, group: BOTH_DIRECTIONS }
}
