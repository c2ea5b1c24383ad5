import type { Extensions } from '@tiptap/core'
import { TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { Selection } from '@tiptap/extensions'
import { BlockIds } from '../editing/blockIds.ts'
import { CopyAsJson } from '../editing/content/copyAsJson.ts'
import { HeadingFold } from '../editing/headings/headingFold.ts'
import { EditorKeys } from '../editing/keyboard/editorKeys.ts'
import { KeepTypingLooks } from '../editing/keyboard/keepTypingLooks.ts'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { SearchAndReplace } from '../editing/search/searchAndReplace.ts'
import { KeepSelectedBlocks } from '../editing/selection/keepSelectedBlocks.ts'
import { AnchorFlash } from '../editing/view/anchorFlash.ts'
import { Placeholder } from '../editing/view/placeholder.ts'
import { SteadyBlocks } from '../editing/view/steadyBlocks.ts'
import { UndoSteps } from '../editing/yjs/undoSteps.ts'
import { SharedTable } from '../tables/sharedTable.ts'
import { TEXT_LOOKS, textBlocks } from './textParts.ts'

export interface DocumentKitOptions {
  /** Off where a shared document keeps the history. */
  undoRedo?: boolean
  /** A preview shows the document and never writes to it. */
  isPreview?: boolean
  /** Invites to write in an empty document. */
  placeholder?: () => string
  /** Keeps the selection visible while a menu has the focus. */
  selectionDecoration?: boolean
  /** The memo's local id, under which the device remembers what is folded. */
  docKey?: string | null
}

/**
 * Everything that a memo can hold and do, in order: of two entries that take the same content, the upper one comes
 * first; of two that take the same key, the lower one. A new block or behaviour joins with one line.
 */
export function EditorExtensionKit(options: DocumentKitOptions = {}): Extensions {
  const { undoRedo = true, isPreview = false, placeholder } = options
  const { selectionDecoration = true, docKey = null } = options
  return [
    ...textBlocks(undoRedo ? {} : { undoRedo }),
    ...TEXT_LOOKS,
    Placeholder.configure(placeholder ? { text: placeholder } : {}),
    ...(selectionDecoration ? [Selection] : []),
    DocumentLink,
    SearchAndReplace,
    SharedTable.configure({
      resizable: true,
      allowTableNodeSelection: true,
      handleWidth: 10,
      cellMinWidth: 50,
    }),
    TableRow,
    TableCell,
    TableHeader,
    SteadyBlocks,
    UndoSteps,
    CopyAsJson,
    AnchorFlash,
    KeepSelectedBlocks,
    KeepTypingLooks,
    BlockIds.configure({ types: BLOCKS_WITH_ID, updateDocument: !isPreview }),
    SelectOnlyCode,
    EditorKeys,
    HeadingFold.configure({ docKey }),
  ]
}

/** Every block but the meeting card, which has a key of its own. */
const BLOCKS_WITH_ID = [
  'paragraph',
  'heading',
  'bulletList',
  'orderedList',
  'listItem',
  'blockquote',
  'codeBlock',
  'horizontalRule',
  'taskList',
  'taskItem',
  'table',
  'tableRow',
  'tableCell',
  'tableHeader',
  'image',
  'video',
  'fileCard',
  'audioBlot',
  'customBlot',
  'mailBlot',
  'memoBlot',
  'memoLinkBlot',
  'messageLinkBlot',
  'subpageIndex',
  'sopBlot',
  'flowBlot',
  'surveyBlot',
  'mindMap',
  'gridTable',
  'codeDiagram',
  'columns',
  'column',
]
