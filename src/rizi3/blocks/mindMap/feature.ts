import { isInTable } from '@tiptap/pm/tables'
import { Network } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { MindMapEditor } from './MindMapEditor.tsx'
import mindMapStyles from './mindMap.css?inline'
import { MindMap } from './mindMap.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    mindMap: MemoAction
  }
}

addStyles(mindMapStyles, 'blocks')

export const mindMaps: Feature = {
  extensions: { document: () => [MindMap], display: () => [MindMap] },
  blocks: {
    mindMap: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: () => translate('msg.type.mindmap'),
      insertedBy: 'mindMap',
      cardActions: ['edit', 'caption', 'comment', 'trash'],
      minCellWidth: 360,
    },
  },
  actions: {
    mindMap: {
      text: 'memo.mindmap.label',
      icon: Network,
      run: chain => chain.insertMindMap(),
      slash: { keywords: 'mindmap mind map tree 思维导图 脑图' },
    },
  },
  hostCommands: {
    'editor.block.mindmap'(editor) {
      if (editor.isEditable && !isInTable(editor.state)) editor.chain().focus().insertMindMap().run()
    },
  },
  window: MindMapEditor,
}
