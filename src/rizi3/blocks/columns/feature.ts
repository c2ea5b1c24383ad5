import { Columns2 } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { Column, ColumnEditing, Columns, ColumnTool, canInsertMultiColumn } from './columnNodes.ts'
import columnStyles from './columns.css?inline'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    column: MemoAction<number>
  }
}

addStyles(columnStyles, 'blocks')

const nodes = [Columns, Column, ColumnTool]

export const columns: Feature = {
  extensions: {
    document: ({ isPreview = false }) => (isPreview ? nodes : [...nodes, ColumnEditing]),
    display: () => nodes,
  },
  blocks: {
    columns: { hasId: true, kind: 'component', insertedBy: 'column' },
    column: { hasId: true, kind: 'part' },
    columnTool: { hasId: false, kind: 'part' },
  },
  actions: {
    column: {
      text: 'memo.columns.label',
      icon: Columns2,
      isAllowed: canInsertMultiColumn,
      run: (chain, count) => chain.insertColumns(count),
      slash: { keywords: 'column columns 分栏 分列' },
    },
  },
  hostCommands: {
    'editor.insert.multiColumn'(editor, { count }) {
      if (canInsertMultiColumn(editor))
        editor
          .chain()
          .focus()
          .insertColumns(Number(count) || undefined)
          .run()
    },
  },
}
