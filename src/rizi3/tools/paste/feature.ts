import type { Feature } from '../../editing/features.ts'
import { EmptyPaste } from './emptyPaste.ts'
import { FilePaste } from './filePaste.ts'
import { JsonPaste } from './jsonPaste.ts'
import { MarkdownPaste } from './markdownPaste.ts'
import { RestOfLine } from './restOfLine.ts'

export const paste: Feature = {
  extensions: {
    document: ({ isPreview }) => [
      MarkdownPaste,
      JsonPaste,
      EmptyPaste,
      RestOfLine,
      ...(isPreview ? [] : [FilePaste]),
    ],
    meetingNote: () => [MarkdownPaste, EmptyPaste],
    comment: () => [MarkdownPaste, EmptyPaste],
  },
}
