import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { Table as TableIcon } from 'lucide-react'
import { runAction } from '../editing/actions.ts'
import { leaveSelection } from '../editing/commands/leaveSelection.ts'
import type { Feature, MemoAction } from '../editing/features.ts'
import { SharedTable } from './sharedTable.ts'

declare module '../editing/features.ts' {
  interface FeatureActions {
    table: MemoAction<{ rows?: number; cols?: number; withHeaderRow?: boolean }>
  }
}

const cells = [TableRow, TableCell, TableHeader]

export const tables: Feature = {
  extensions: {
    document: () => [
      SharedTable.configure({
        resizable: true,
        allowTableNodeSelection: true,
        handleWidth: 10,
        cellMinWidth: 50,
      }),
      ...cells,
    ],
    display: () => [Table.configure({ cellMinWidth: 50, handleWidth: 0, renderWrapper: true }), ...cells],
    comment: ({ previewTableScroll }) => [
      Table.configure({ cellMinWidth: 50, handleWidth: 0, renderWrapper: previewTableScroll }),
      ...cells,
    ],
  },
  blocksWithId: ['table', 'tableRow', 'tableCell', 'tableHeader'],
  readHtml: { attributes: ['colwidth', 'data-colwidth'] },
  actions: {
    table: {
      text: 'editor.table.label',
      icon: TableIcon,
      isAllowed: editor => 'table' in editor.schema.nodes && !editor.isActive('table'),
      run: (chain, size) =>
        chain.command(leaveSelection).insertTable({ rows: 3, cols: 3, withHeaderRow: true, ...size }),
    },
  },
  hostCommands: { 'editor.insert.table': editor => void runAction(editor, 'table') },
}
