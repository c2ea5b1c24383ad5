import { expect, test } from 'vitest'
import { sortTextOf, toStoredValue, valueToText } from './displayText.ts'
import { ensureFieldRefs } from './fieldRefs.ts'
import type { GridField } from './model/field.ts'
import { configureGrid } from './runtime.ts'

function field(uidt: string, colConfig?: GridField['colConfig']): GridField {
  return { fieldId: 'f', tableId: 't', name: 'Field', uidt, colConfig }
}

const colours = field('MULTI_SELECT', {
  options: [
    { optionId: 'r', name: 'Red', color: 'red' },
    { optionId: 'g', name: 'Green', color: 'green' },
    { optionId: 'n', name: '', color: 'gray' },
  ],
})
const checked = 'memo.database.value.checked'
const unchecked = 'memo.database.value.unchecked'

test.each<[string, unknown, GridField | undefined, string]>([
  ['zero', 0, field('NUMBER'), '0'],
  ['an empty cell', null, field('NUMBER'), 'none'],
  ['an unchecked box', false, field('CHECKBOX'), unchecked],
  ['a box checked by text', 'true', field('CHECKBOX'), checked],
  ['options, one of them nameless', ['r', 'n', 'g'], colours, 'Red, Green'],
  ['an option that is gone', 'x', field('SINGLE_SELECT'), 'none'],
  ['a list without a field', [1, '', 'b'], undefined, '1, b'],
  ['a percentage', 1.5, field('PERCENT'), '150%'],
  ['a text among percentages', 'abc', field('PERCENT'), 'abc'],
  ['a day', Date.UTC(2024, 0, 31), field('DATE'), '2024-01-31'],
  ['a text among days', 'soon', field('DATE'), 'soon'],
  ['a failed formula', { error: 'CYCLE' }, field('FORMULA'), '#CYCLE'],
  ['files', [{ fileId: 'a', fileName: 'a.pdf', type: 'File' }], field('ATTACHMENT'), 'a.pdf'],
  ['no files', [], field('ATTACHMENT'), 'none'],
])('%s reads as people expect', (_name, value, owner, text) =>
  expect(valueToText(value, owner, 'none')).toBe(text),
)

test('the host names persons once they are loaded', async () => {
  const person = field('USER')
  configureGrid({
    fields: {
      USER: {
        refs: { load: async () => [{ id: 'u1', name: 'Ada' }] },
        toText: (value, _field, refs) =>
          (refs as { id: string; name: string }[]).find(ref => ref.id === value)?.name ?? '?',
      },
    },
  })
  expect(valueToText('u1', person)).toBe('?')
  await ensureFieldRefs('USER')
  expect(valueToText('u1', person)).toBe('Ada')
  expect(sortTextOf(person, 'u1')).toBe('Ada')
  expect(sortTextOf(field('NUMBER'), 10)).toBeUndefined()
})

test.each<[GridField, unknown, unknown]>([
  [field('NUMBER'), ' 1.5 ', 1.5],
  [field('NUMBER'), '', null],
  [field('CHECKBOX'), 'true', true],
  [field('DATE'), '2024-01-31', Date.UTC(2024, 0, 31)],
  [field('DATE'), 'soon', 'soon'],
  [field('SINGLE_SELECT'), ['a'], 'a'],
  [colours, 'a', ['a']],
  [field('USER'), ['u1'], ['u1']],
  [field('USER'), [], null],
  [field('SINGLE_LINE_TEXT'), 42, '42'],
  [field('LONG_TEXT'), 'a\r\n', 'a\r\n'],
  [field('LONG_TEXT'), 5, '5'],
  [field('USER'), ['u1'], ['u1']],
])('%j stores %j as %j', (owner, edited, stored) => expect(toStoredValue(owner, edited)).toEqual(stored))
