import { ListTree } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { SubpageIndex } from './subpageIndex.ts'
import { isSubpageIndexEnabled, isValidSubpageDepth } from './subpageIndexController.ts'
import subpageStyles from './subpages.css?inline'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    subpageIndex: MemoAction
  }
}

addStyles(subpageStyles, 'blocks')

export const subpageIndex: Feature = {
  extensions: {
    document: ({ isPreview: preview = false }) => [SubpageIndex.configure({ preview })],
    display: () => [SubpageIndex.configure({ preview: true })],
  },
  blocks: {
    subpageIndex: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: () => translate('memo.subpage.index.label'),
      insertedBy: 'subpageIndex',
      cardActions: ['comment', 'trash'],
    },
  },
  readHtml: { elements: ['subpageindex'], attributes: ['maxdepth'] },
  actions: {
    subpageIndex: {
      text: 'memo.subpage.index.label',
      icon: ListTree,
      isAllowed: isSubpageIndexEnabled,
      run: chain => chain.insertSubpageIndex(),
      slash: { keywords: 'subpage index 子文档 目录' },
    },
  },
  hostCommands: {
    'editor.insert.subpageIndex'(editor, { maxDepth = null }) {
      if (isValidSubpageDepth(maxDepth)) editor.chain().focus().insertSubpageIndex({ maxDepth }).run()
    },
  },
}
