import { Link2, MessageSquare } from 'lucide-react'
import { isAnchorLinkEnabled, isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { BubbleToolbar } from './BubbleToolbar.tsx'
import { commentOnSelection } from './commentOnSelection.ts'
import { copyLink } from './copyLink.ts'
import { copySelectionAs } from './copySelection.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    copyText: MemoAction
    copyMarkdown: MemoAction
    copyAnchorLink: MemoAction
    comment: MemoAction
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
    comment: {
      text: 'memo.comment.inline.label',
      icon: MessageSquare,
      forReaders: true,
      isAllowed: isCommentAvailable,
      request: commentOnSelection,
    },
  },
  frame: { besideText: BubbleToolbar },
}
