import type { Extensions } from '@tiptap/core'
import { featureExtensions } from '../editing/features.ts'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { Placeholder } from '../editing/view/placeholder.ts'
import { CharLimit } from './charLimit.ts'
import { SubmitShortcut } from './submitShortcut.ts'
import { textBlocks } from './textParts.ts'

declare module '../editing/features.ts' {
  interface KitOptions {
    comment: CommentKitOptions
  }
}

interface CommentKitOptions {
  /** Invites to write in an empty comment. */
  placeholder?: () => string
  /** Lets wide tables scroll where no editor draws them. */
  previewTableScroll?: boolean
  undoRedo?: boolean
  /** How many characters a comment may have. */
  charLimit?: number
}

/** Everything that a comment can hold and do, in the order of the document kit. */
export function CommentExtensionKit(options: CommentKitOptions = {}): Extensions {
  const { placeholder = () => 'Add a comment…', undoRedo = true } = options
  const { charLimit = 5000 } = options
  return [
    CharLimit.configure({ limit: charLimit }),
    ...textBlocks(undoRedo ? {} : { undoRedo }),
    DocumentLink.configure({ context: 'COMMENT' }),
    SelectOnlyCode,
    SubmitShortcut,
    ...featureExtensions('comment', options),
    Placeholder.configure({ text: placeholder, namesHeadings: false }),
  ]
}
