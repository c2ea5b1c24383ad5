import { block, heading, paragraph, type Sample } from '../editing/content/sample.ts'

const row = (type: string, ...cells: string[]) =>
  block(
    'tableRow',
    cells.map(cell => block(type, [paragraph(cell)])),
  )

export const tables: Sample = {
  content: [
    heading(2, 'Tables'),
    block('table', [
      row('tableHeader', 'Task', 'Who', 'When'),
      row('tableCell', 'Write the plan', 'Mei', 'Monday'),
      row('tableCell', 'Read it', 'Haruto', 'Tuesday'),
    ]),
  ],
  nodes: {
    table: { markdown: '| Task' },
    tableRow: { markdown: '| Read it' },
    tableHeader: { markdown: '| Who' },
    tableCell: { markdown: '| Haruto' },
  },
}
