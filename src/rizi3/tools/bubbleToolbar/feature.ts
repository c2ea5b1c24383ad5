import { Link2 } from 'lucide-react'
import { copyLink } from '../../collab/anchorLinks/copyLink.ts'
import { isAnchorLinkEnabled } from '../../collab/anchorLinks/isAnchorLinkEnabled.ts'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { BubbleToolbar } from './BubbleToolbar.tsx'
import { copySelectionAs } from './copySelection.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    copyText: MemoAction
    copyMarkdown: MemoAction
    copyAnchorLink: MemoAction
  }
}

export const bubbleToolbar: Feature = {
  actions: {
    copyText: copySelectionAs('text', 'mcp.copy.text.label', 'common.copied.label'),
    copyMarkdown: copySelectionAs('markdown', 'copy.markdown.label', 'common.copied.markdown.label'),
    copyAnchorLink: {
      text: 'memo.anchor.link.copy.label',
      icon: Link2,
      forReaders: true,
      isAllowed: isAnchorLinkEnabled,
      request: editor => void copyLink(editor),
    },
  },
  frame: { besideText: BubbleToolbar },
}
