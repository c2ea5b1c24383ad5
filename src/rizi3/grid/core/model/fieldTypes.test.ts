/*
 * Guards the table of field types and the readers built on it: what menus and hosts are offered,
 * how unknown types fall back, and how a field's own configuration is combined with the defaults
 * of its type.
 */
import { expect, test } from 'vitest'
import {
  creatableFieldTypes,
  describeGridSchema,
  FIELD_TYPE_SPECS,
  fieldOptions,
  hasSpec,
  isMultiValue,
  readFieldConfig,
  specOf,
} from './fieldTypes.ts'

test('people can fill every type that the menus offer', () => {
  // Comparing the offenders with an empty list makes a failure show which types broke the rule.
  expect(creatableFieldTypes().filter(({ input, readonly }) => !input || readonly)).toEqual([])
  expect(creatableFieldTypes()[0].uidt).toBe('SINGLE_LINE_TEXT')
})

test.each([
  ['MULTI_SELECT', false, true],
  ['CREATED_BY', false, true],
  ['LONG_TEXT', true, false],
  ['ATTACHMENT', false, false],
  ['CREATED_TIME', true, true],
  ['FORMULA', false, false],
])('%s can be sorted: %s, grouped: %s', (uidt, sorts, groups) => {
  // Null is what marks an ability as missing. MULTI_SELECT gets `sort: null` after the spread that
  // sets both abilities; in the other order it would become sortable.
  expect([specOf(uidt).sort !== null, specOf(uidt).group !== null]).toEqual([sorts, groups])
})

test('hosts hear what can be done with a type, not how the page shows it', () => {
  const { fieldTypes } = describeGridSchema()
  expect(fieldTypes.map(type => type.uidt)).toEqual(FIELD_TYPE_SPECS.map(type => type.uidt))
  // The first type sets no `iconKey`, `display` or `codec`, so only these nine keys remain once
  // `icon` and `sortWords` are removed.
  expect(Object.keys(fieldTypes[0]).sort()).toEqual([
    'config',
    'creatable',
    'filter',
    'group',
    'input',
    'labelKey',
    'readonly',
    'sort',
    'uidt',
  ])
})

test('a type of a newer server can be read, not edited', () => {
  expect(hasSpec('HOLOGRAM')).toBe(false)
  expect(specOf('HOLOGRAM')).toMatchObject({ uidt: 'HOLOGRAM', readonly: true, creatable: false, config: [] })
})

test('a field starts with what its type says', () => {
  const field = { fieldId: 'f', tableId: 't', name: 'When', uidt: 'DATETIME' }
  // Nothing is configured here, so the default of the type's `config` answers; an option list
  // starts as an empty array instead.
  expect(readFieldConfig(field, 'timeFormat')).toBe('24h')
  expect(readFieldConfig({ ...field, colConfig: { timeFormat: '12h' } }, 'timeFormat')).toBe('12h')
  expect(readFieldConfig({ ...field, uidt: 'SINGLE_SELECT' }, 'options')).toEqual([])
  expect(isMultiValue({ ...field, uidt: 'USER', colConfig: { multiple: true } })).toBe(true)
})

test('options of the wrong kind are left out', () => {
  const option = { optionId: 'a', name: 'Done', color: 'green' }
  const options = [null, option, [null], { name: 'No id' }, { ...option, name: {} }]
  const field = { fieldId: 'f', tableId: 't', name: 'Status', uidt: 'SINGLE_SELECT' }
  // The cast lets malformed options past the compiler, as data from other clients would arrive.
  expect(fieldOptions({ ...field, colConfig: { options: options as never } })).toEqual([option])
})
