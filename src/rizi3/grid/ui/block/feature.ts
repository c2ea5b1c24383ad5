import { Database } from 'lucide-react'
import type { Feature, MemoAction } from '../../../editing/features.ts'
import { canInsertGridTable } from '../../../editing/keepOutOfCells.ts'
import { translate } from '../../../shell/i18n.ts'
import { addStyles } from '../../../ui/styleRoot.ts'
import { GridBlockGuard } from '../../host/block/gridBlockGuard.ts'
import blockStyles from './GridTableView.css?inline'
import { GridTableNode } from './gridTable.ts'
import { convertDatabaseMarker } from './gridTableMarkdown.ts'

declare module '../../../editing/features.ts' {
  interface FeatureActions {
    gridTable: MemoAction
  }
}

addStyles(blockStyles, 'blocks')

export const databases: Feature = {
  extensions: {
    document: ({ isPreview = false }) => [
      GridTableNode.configure({ staticView: isPreview }),
      GridBlockGuard.configure({ enabled: !isPreview }),
    ],
    display: () => [GridTableNode.configure({ staticView: true })],
  },
  blocks: {
    gridTable: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: () => `[${translate('memo.database.label')}]`,
      insertedBy: 'gridTable',
      cardActions: ['comment', 'trash'],
    },
  },
  readMarkdown: convertDatabaseMarker,
  actions: {
    gridTable: {
      text: 'memo.database.label',
      icon: Database,
      isAllowed: canInsertGridTable,
      run: chain => chain.insertGridTable(),
      slash: { keywords: 'database grid base 多维表格 数据库 数据表' },
    },
  },
  hostCommands: {
    'editor.block.database': editor => void editor.chain().focus().insertGridTable().run(),
  },
}
