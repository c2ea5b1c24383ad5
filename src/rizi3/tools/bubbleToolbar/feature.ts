import type { Feature, MemoAction } from '../../editing/features.ts'
import { BubbleToolbar } from './BubbleToolbar.tsx'
import { copySelectionAs } from './copySelection.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    copyText: MemoAction
    copyMarkdown: MemoAction
  }
}

export const bubbleToolbar: Feature = {
  actions: {
    copyText: copySelectionAs('text', 'mcp.copy.text.label', 'common.copied.label'),
    copyMarkdown: copySelectionAs('markdown', 'copy.markdown.label', 'common.copied.markdown.label'),
  },
  frame: { besideText: BubbleToolbar },
}
