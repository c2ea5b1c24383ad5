import type { Feature } from '../../editing/features.ts'
import { JsonPaste } from './jsonPaste.ts'
import { MarkdownPaste } from './markdownPaste.ts'

export const paste: Feature = {
  extensions: {
    document: () => [MarkdownPaste, JsonPaste],
    meetingNote: () => [MarkdownPaste],
    comment: () => [MarkdownPaste],
  },
}
