import type { TableSeed } from '../../../src/rizi3/grid/core/server/operation.ts'
import { people } from '../../people.ts'

const option = (name: string, color: string) => ({ optionId: name, name, color })

const picture = (host: string) => ({
  fileId: 'harbour',
  fileName: 'Harbour.svg',
  fileSize: 1200,
  type: 'Image',
  url: `http://${host}/files/picture/900x500/Harbour.svg`,
})

/** What a table whose name begins with "sample" holds at first: a column of each type that people fill in, and a formula. */
export const sampleTable = (host = ''): TableSeed => ({
  fields: [
    { name: 'Task', uidt: 'SINGLE_LINE_TEXT' },
    { name: 'Owner', uidt: 'USER' },
    {
      name: 'Status',
      uidt: 'SINGLE_SELECT',
      colConfig: { options: [option('To do', 'gray'), option('Doing', 'blue'), option('Done', 'green')] },
    },
    {
      name: 'Topics',
      uidt: 'MULTI_SELECT',
      colConfig: { options: [option('Design', 'yellow'), option('Build', 'blue'), option('Risk', 'red')] },
    },
    { name: 'Files', uidt: 'ATTACHMENT' },
    { name: 'Due', uidt: 'DATE' },
    { name: 'Progress', uidt: 'PERCENT' },
    { name: 'Days', uidt: 'NUMBER' },
    { name: 'Accepted', uidt: 'CHECKBOX' },
    { name: 'Link', uidt: 'URL' },
    { name: 'Notes', uidt: 'LONG_TEXT' },
    { name: 'Days left', uidt: 'FORMULA', colConfig: { formula: 'ROUND({@7} * (1 - {@6}), 2)' } },
    { name: 'Meeting', uidt: 'DATETIME' },
  ],
  rows: [
    [
      'Plan the new harbour page',
      people[0].userId,
      'Done',
      ['Design'],
      [picture(host)],
      Date.UTC(2025, 2, 7),
      1,
      2,
      true,
      'https://example.com/brief',
      'Agreed with everybody',
      null,
      Date.UTC(2025, 2, 5, 9, 30),
    ],
    ['Move the sign-in', people[1].userId, 'Doing', ['Build', 'Risk'], null, Date.UTC(2025, 2, 21), 0.6, 5],
    ['Write the release notes', null, 'To do'],
  ],
})
