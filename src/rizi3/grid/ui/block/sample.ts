import { block, heading, type Sample } from '../../../editing/content/sample.ts'

export const databases: Sample = {
  content: [
    heading(2, 'Databases'),
    block('gridTable', [], {
      tableId: 'sample',
      tableName: 'Furniture and light',
      rowCount: 5,
      fieldCount: 12,
    }),
  ],
  nodes: {
    gridTable: {
      markdown: 'database:sample',
      except: { clipboard: 'the server makes a new table for each that is pasted' },
    },
  },
}
