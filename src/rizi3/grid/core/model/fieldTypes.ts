import { isRecord } from '../../../../common/isRecord.ts'
import type { FieldConfig, GridField, GridOption } from './field.ts'

/** What a field type is and what can be done with its cells, as hosts know it. */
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

/**
 * One type of column: this record and its texts are all that a type has of its own. Editors, cells, pasting and "Change
 * type" follow from its `input` and `display`.
 */
interface FieldType extends FieldTypeSpec {
  /** Its icon: a path that is drawn in strokes, on a field of 18 by 18. Hosts have icons of their own. */
  icon?: string
  /** What its sort directions are called. */
  sortWords?: 'text' | 'numeric' | 'date' | 'checkbox'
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
export const FIELD_TYPE_SPECS: readonly FieldType[] = [
  defineFieldType('SINGLE_LINE_TEXT', 'memo.database.uidt.singlelinetext', {
    icon: 'M4 5.2V3.8h10v1.4M9 3.8v10.4M7.2 14.2h3.6',
    sortWords: 'text',
    ...sortedAndGrouped(TEXT_OPERATORS),
    creatable: true,
    input: 'text',
  }),
  defineFieldType('NUMBER', 'memo.database.uidt.number', {
    icon: 'M7 3.2 5.6 14.8M12.4 3.2 11 14.8M3.6 6.8h11.2M3.2 11.2h11.2',
    sortWords: 'numeric',
    ...sortedAndGrouped(ORDERED_OPERATORS),
    creatable: true,
    input: 'number',
  }),
  defineFieldType('SINGLE_SELECT', 'memo.database.uidt.singleselect', {
    icon: 'M9 2.8a6.2 6.2 0 1 0 0 12.4A6.2 6.2 0 0 0 9 2.8M6.4 7.9 9 10.5l2.6-2.6',
    ...sortedAndGrouped(EQUALITY_OPERATORS),
    creatable: true,
    config: [OPTIONS_CONFIG],
    input: 'select',
    display: 'selectTag',
  }),
  defineFieldType('MULTI_SELECT', 'memo.database.uidt.multiselect', {
    icon: 'M8.4 5h6.6M8.4 9.4H15M8.4 13.8H15M2.8 4.9l1.1 1.2 2-2.4M2.8 9.3l1.1 1.2 2-2.4M2.8 13.7l1.1 1.2 2-2.4',
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    sort: null,
    creatable: true,
    config: [OPTIONS_CONFIG],
    input: 'select',
    display: 'selectTag',
  }),
  defineFieldType('DATE', 'common.date.label', {
    icon: 'M3.2 4.4h11.6v10.4H3.2zM3.2 7.8h11.6M6.2 2.6v3.2M11.8 2.6v3.2',
    sortWords: 'date',
    ...sortedAndGrouped(ORDERED_OPERATORS),
    creatable: true,
    input: 'date',
    codec: 'date',
  }),
  defineFieldType('CHECKBOX', 'memo.database.uidt.checkbox', {
    icon: 'M3.4 3.4h11.2v11.2H3.4zM6 9.1l2.1 2.1L12.1 7',
    sortWords: 'checkbox',
    ...sortedAndGrouped(CHECKBOX_OPERATORS),
    creatable: true,
    input: 'checkbox',
  }),
  defineFieldType('USER', 'memo.database.uidt.user', {
    icon: 'M9 8.8a3 3 0 1 0 0-6 3 3 0 0 0 0 6M3.4 15.2c.4-2.7 2.6-4 5.6-4s5.2 1.3 5.6 4',
    ...sortedAndGrouped(MEMBERSHIP_OPERATORS),
    creatable: true,
    config: [MULTIPLE_CONFIG],
    input: 'person',
    display: 'person',
  }),
  defineFieldType('URL', 'memo.database.uidt.url', {
    icon: 'M7.5 10.5a2.9 2.9 0 0 0 4.1 0l2.6-2.6a2.9 2.9 0 0 0-4.1-4.1l-1 1M10.5 7.5a2.9 2.9 0 0 0-4.1 0l-2.6 2.6a2.9 2.9 0 0 0 4.1 4.1l1-1',
    sortWords: 'text',
    ...sortedAndGrouped(TEXT_OPERATORS),
    creatable: true,
    input: 'url',
    display: 'link',
  }),
  defineFieldType('ATTACHMENT', 'memo.database.uidt.filesmedia', {
    icon: 'm14.8 8.4-5.5 5.5a3.3 3.3 0 0 1-4.7-4.7l5.7-5.7a2.2 2.2 0 0 1 3.1 3.1l-5.6 5.6a1.1 1.1 0 0 1-1.6-1.6l5-5',
    creatable: true,
    filter: { operators: PRESENCE_OPERATORS },
    input: 'attachment',
    display: 'attachment',
  }),
  defineFieldType('LONG_TEXT', 'memo.database.uidt.longtext', {
    sortWords: 'text',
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
  defineFieldType('LINK', 'memo.database.uidt.link', {
    icon: 'M3 3.4h5v4.2H3zM10 10.4h5v4.2h-5zM10.6 5.5h1.9v2.3M7.4 12.5H5.5v-2.3',
    readonly: true,
  }),
  defineFieldType('LOOKUP', 'memo.database.uidt.lookup', {
    icon: 'M3 4h12M3 8h4M3 12h3M11.2 7.6a3 3 0 1 0 0 6 3 3 0 0 0 0-6M13.4 12.8l2 2',
    readonly: true,
  }),
  defineFieldType('ROLLUP', 'memo.database.uidt.rollup', {
    icon: 'M13.4 5.2V3.4H4.8L9 9l-4.2 5.6h8.6v-1.8',
    readonly: true,
  }),
  defineFieldType('FORMULA', 'memo.database.uidt.formula', {
    icon: 'M9.2 3.4c-1.9-.7-2.9.2-3.2 2L4.9 12.8c-.3 1.7-1.1 2.4-2.5 1.9M3.9 7.4h4.4M9.9 9l4.6 5.4M14.5 9l-4.6 5.4',
    readonly: true,
    codec: 'formulaError',
  }),
]

/** The filter operators of every type that can be filtered. */
export const OPERATORS_BY_UIDT: Readonly<Record<string, readonly string[]>> = Object.fromEntries(
  FIELD_TYPE_SPECS.flatMap(({ uidt, filter }) => (filter ? [[uidt, [...filter.operators]]] : [])),
)

/** Only tables of the standalone demo hold it; it is no type that hosts or menus know. */
const PERCENT = defineFieldType('PERCENT', 'memo.database.uidt.number', {
  sortWords: 'numeric',
  ...sortedAndGrouped(ORDERED_OPERATORS),
  iconKey: 'NUMBER',
  input: 'number',
  display: 'percent',
})

const specs = new Map(FIELD_TYPE_SPECS.map(spec => [spec.uidt, spec]))

/** What is known of a type. A type that a newer server invented can be read, not edited. */
export function specOf(uidt: string): FieldType {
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
  const fieldTypes = FIELD_TYPE_SPECS.map(({ icon: _icon, sortWords: _words, ...spec }) => spec)
  return { version: SCHEMA_VERSION, fieldTypes: structuredClone(fieldTypes) }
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
export function defineFieldType(uidt: string, labelKey: string, abilities: Partial<FieldType>): FieldType {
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
