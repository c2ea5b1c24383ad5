import type { Feature } from '../../editing/features.ts'
import { EmptyPaste } from './emptyPaste.ts'
import { FilePaste } from './filePaste.ts'
import { JsonPaste } from './jsonPaste.ts'
import { LinesInPlace } from './linesInPlace.ts'
import { MarkdownPaste } from './markdownPaste.ts'
import { RestOfLine } from './restOfLine.ts'

const TEXT_PASTE = [MarkdownPaste, EmptyPaste, LinesInPlace]

export const paste: Feature = {
  extensions: {
    document: ({ isPreview }) => [...TEXT_PASTE, JsonPaste, RestOfLine, ...(isPreview ? [] : [FilePaste])],
    meetingNote: () => TEXT_PASTE,
    comment: () => TEXT_PASTE,
  },
}
