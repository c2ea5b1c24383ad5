import type { Extensions } from '@tiptap/core'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { CharacterCount } from '@tiptap/extensions'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { Placeholder } from '../editing/view/placeholder.ts'
import { SubmitShortcut } from './submitShortcut.ts'
import { textBlocks } from './textParts.ts'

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
  const { placeholder = () => 'Add a comment…', previewTableScroll = false, undoRedo = true } = options
  const { charLimit = 5000 } = options
  return [
    // A longer comment of old stays whole: it can only become shorter.
    CharacterCount.configure({ limit: charLimit, autoTrim: false }),
    ...textBlocks(undoRedo ? {} : { undoRedo }),
    DocumentLink.configure({ context: 'COMMENT' }),
    SelectOnlyCode,
    SubmitShortcut,
    Table.configure({ cellMinWidth: 50, handleWidth: 0, renderWrapper: previewTableScroll }),
    TableRow,
    TableCell,
    TableHeader,
    Placeholder.configure({ text: placeholder, namesHeadings: false }),
  ]
}
