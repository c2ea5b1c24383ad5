import { expect, test } from 'vitest'
import { configureGrid } from '../runtime.ts'
import { gridTableToExportNodes } from './exportNodes.ts'

const HTML = `<p>before</p><table><tr><th>Task</th><th>Owner</th></tr><tr></tr><tr><td> Ship <b>it</b> </td></tr></table>`

const paragraph = (text?: string, marks?: object) => ({
  type: 'paragraph',
  ...(text && { content: [{ type: 'text', text, ...marks }] }),
})

test('a table leaves a memo as its name and its cells, or in one line when it is not on the page', () => {
  configureGrid({
    t: (key, values) => `${key} ${JSON.stringify(values ?? '')}`,
    mountedTableContent: tableId => (tableId === 'open' ? { contentAs: () => HTML } : null),
  })
  const attrs = { tableId: 'open', tableName: 'Plans', rowCount: 1, fieldCount: 2 }
  const row = (type: string, ...texts: (string | undefined)[]) => ({
    type: 'tableRow',
    content: texts.map(text => ({ type, content: [paragraph(text)] })),
  })
  expect(gridTableToExportNodes({ attrs })).toEqual([
    paragraph('📊 Plans', { marks: [{ type: 'bold' }] }),
    {
      type: 'table',
      content: [row('tableHeader', 'Task', 'Owner'), row('tableCell', 'Ship it', undefined)],
    },
  ])
  expect(gridTableToExportNodes({ attrs: { ...attrs, tableId: 'closed' } })).toEqual([
    paragraph('Plans · memo.database.block.stats {"rows":1,"fields":2}'),
  ])
})
