import { block, heading, paragraph, type Sample } from '../../editing/content/sample.ts'

export const columns: Sample = {
  content: [
    heading(2, 'Columns'),
    block('columns', [
      block('column', [paragraph('The canal side is quiet.')], { width: 40 }),
      block('columnTool'),
      block('column', [paragraph('The long table is for guests and for lunch.')], { width: 60 }),
      block('columnTool'),
    ]),
  ],
  nodes: {
    columns: { markdown: 'The canal side is quiet.' },
    column: { markdown: 'The long table is for guests' },
    columnTool: { markdown: 'The canal side is quiet.' },
  },
}
