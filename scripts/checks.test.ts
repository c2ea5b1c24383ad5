import { expect, test } from 'vitest'
import { importFaults } from './layers.ts'
import { keysAskedFor, textFaults } from './texts.ts'

test.each([
  ['a lower layer', { 'src/rizi3/app/a.ts': ['src/rizi3/shell/b.ts'] }, []],
  [
    'a higher layer, which leads back',
    { 'src/rizi3/shell/a.ts': ['src/rizi3/app/b.ts'], 'src/rizi3/app/b.ts': ['src/rizi3/shell/a.ts'] },
    ['imports upwards'],
  ],
  ['another page', { 'src/memo2/a.ts': ['src/email/b.ts'] }, ['another page']],
  ['the editor, from a small page', { 'src/memo2/a.ts': ['src/rizi3/shell/b.ts'] }, ['another page']],
  [
    "the grid engine's own files",
    {
      'src/rizi3/grid/ui/a.ts': ['src/rizi3/grid/core/index.ts', 'src/rizi3/grid/core/store/b.ts'],
      'src/rizi3/grid/ui/a.test.ts': ['src/rizi3/grid/core/store/b.ts'],
    },
    ['ui/a.ts imports src/rizi3/grid/core/store/b.ts'],
  ],
  [
    'a file that leads back',
    {
      'src/common/a.ts': ['src/common/b.ts'],
      'src/common/b.ts': ['src/common/c.ts'],
      'src/common/c.ts': ['src/common/a.ts'],
    },
    ['circle: src/common/a.ts → src/common/b.ts → src/common/c.ts → src/common/a.ts'],
  ],
  ['a folder outside the plan', { 'src/new/a.ts': [] }, ['is in no layer']],
])('importing %s', (_name, imports, faults) => {
  const found = importFaults(new Map(Object.entries(imports)))
  expect(found).toEqual(faults.map(fault => expect.stringContaining(fault)))
})

test('a text must exist in every language, whether the code or a language names it', () => {
  const asked = new Map(
    keysAskedFor("translate(\n  'other', { count }) + translate(isNew ? 'common.new' : 'common.copy')").map(
      key => [key, 'a.ts'],
    ),
  )
  const texts = {
    en: { 'common.copy': 'Copy', other: 'Other' },
    zh: { 'common.copy': '复制', 'common.old': '旧' },
    ja: { 'common.copy': 'コピー' },
  }
  expect(textFaults(texts, asked)).toEqual([
    'The text common.new is missing in en, zh, ja (asked for in a.ts)',
    'The text common.old is missing in en, ja',
    'The text other is missing in zh, ja (asked for in a.ts)',
  ])
})
