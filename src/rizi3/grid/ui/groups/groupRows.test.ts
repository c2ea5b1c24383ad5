import { expect, test } from 'vitest'
import type { GridField, GridRecord, ViewGroup } from '../../core/index.ts'
import { groupRows } from './groupRows.ts'

const OPTIONS = ['late', 'done', 'new'].map(name => ({ optionId: `o-${name}`, name, color: 'blue' }))
const field = (uidt: string) =>
  ({ fieldId: 'f', tableId: 't', uidt, name: 'f', colConfig: { options: OPTIONS } }) as GridField
const shape = (uidt: string, values: unknown[], group: Partial<ViewGroup> = {}) => {
  const records = values.map((f, place): GridRecord => ({ rowId: String(place), rev: 1, f }))
  return groupRows(records, field(uidt), { fieldId: 'f', direction: 'asc', ...group }).map(each => [
    each.key,
    each.records.map(record => record.rowId).join(''),
    each.value,
  ])
}
const DAY = 86_400_000

test.each<[string, ReturnType<typeof shape>, unknown[]]>([
  [
    'options by name, those that are gone count as empty',
    shape('SINGLE_SELECT', ['o-new', 'gone', 'o-done', null, 'o-new']),
    [
      ['o-done', '2', 'o-done'],
      ['o-new', '04', 'o-new'],
      ['', '13', null],
    ],
  ],
  [
    'a row in the group of each of its options, in the order of a person',
    shape('MULTI_SELECT', [['o-new', 'o-late'], ['o-late'], []], { manualOrder: ['o-new'] }),
    [
      ['o-new', '0', ['o-new']],
      ['o-late', '01', ['o-late']],
      ['', '2', null],
    ],
  ],
  [
    'days, latest first',
    shape('DATE', [0, DAY, DAY + 5], { direction: 'desc' }),
    [
      ['1970-01-02', '12', DAY],
      ['1970-01-01', '0', 0],
    ],
  ],
  [
    'numbers by size',
    shape('NUMBER', [10, 9, 10]),
    [
      ['9', '1', 9],
      ['10', '02', 10],
    ],
  ],
  [
    'never ticked is not ticked',
    shape('CHECKBOX', [true, null, false]),
    [
      ['false', '12', false],
      ['true', '0', true],
    ],
  ],
])('groups %s', (_name, groups, expected) => expect(groups).toEqual(expected))
