import { Table as TableIcon } from 'lucide-react'
import { runAction } from '../editing/actions.ts'
import { leaveSelection } from '../editing/commands/leaveSelection.ts'
import type { Feature, MemoAction } from '../editing/features.ts'
import { isInCell } from '../editing/keepOutOfCells.ts'
import { mergeCellsAction, splitCellAction } from './commands/mergeActions.ts'
import { TableUiLayer } from './controls/TableUiLayer.tsx'
import { listenToHostTableMenu } from './hostMenu/listenToHostTableMenu.ts'
import { TableNodeHighlight } from './selection/tableNodeHighlight.ts'
import { TableExtensionKit } from './tableExtensionKit.ts'

declare module '../editing/features.ts' {
  interface FeatureActions {
    table: MemoAction<{ rows?: number; cols?: number; withHeaderRow?: boolean }>
    mergeCells: MemoAction
    splitCell: MemoAction
  }
}

const displayed = { cellMinWidth: 50, handleWidth: 0 }

export const tables: Feature = {
  extensions: {
    document: () => [
      TableExtensionKit.configure({
        table: {
          resizable: true,
          lastColumnResizable: true,
          allowTableNodeSelection: true,
          handleWidth: 10,
          cellMinWidth: 50,
        },
      }),
      TableNodeHighlight,
    ],
    display: () => [
      TableExtensionKit.configure({ table: { ...displayed, renderWrapper: true } }),
      TableNodeHighlight,
    ],
    comment: ({ previewTableScroll }) => [
      TableExtensionKit.configure({ table: { ...displayed, renderWrapper: previewTableScroll } }),
    ],
  },
  blocks: {
    table: { hasId: true, kind: 'component', insertedBy: 'table' },
    tableRow: { hasId: true, kind: 'part' },
    tableCell: { hasId: true, kind: 'part' },
    tableHeader: { hasId: true, kind: 'part' },
  },
  readHtml: { attributes: ['colwidth'] },
  actions: {
    table: {
      text: 'editor.table.label',
      icon: TableIcon,
      isAllowed: ({ schema, state }, { $to } = state.selection) => 'table' in schema.nodes && !isInCell($to),
      run: (chain, size) =>
        chain.command(leaveSelection).insertTable({ rows: 3, cols: 3, withHeaderRow: true, ...size }),
      slash: { value: { withHeaderRow: false }, keywords: 'table 表格' },
    },
    mergeCells: mergeCellsAction,
    splitCell: splitCellAction,
  },
  frame: { besideText: TableUiLayer },
  companions: { hostTableMenu: ({ editor }) => listenToHostTableMenu(editor) },
  hostCommands: { 'editor.insert.table': editor => void runAction(editor, 'table') },
}
