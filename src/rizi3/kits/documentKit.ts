import type { Extensions } from '@tiptap/core'
import { BlockIds } from '../editing/blockIds.ts'
import { blockTypes } from '../editing/blockTypes.ts'
import { CopyAsJson } from '../editing/content/copyAsJson.ts'
import { BlockDrag } from '../editing/drag/blockDrag.ts'
import { featureExtensions } from '../editing/features.ts'
import { HeadingFold } from '../editing/headings/headingFold.ts'
import { EditorKeys } from '../editing/keyboard/editorKeys.ts'
import { KeepStoredMarks } from '../editing/keyboard/keepStoredMarks.ts'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { SearchAndReplace } from '../editing/search/searchAndReplace.ts'
import { DrawnSelection } from '../editing/selection/drawnSelection.ts'
import { KeepSelectedBlocks } from '../editing/selection/keepSelectedBlocks.ts'
import { RefusedSelection } from '../editing/selection/refusedSelection.ts'
import { SelectPressedBlock } from '../editing/selection/selectPressedBlock.ts'
import { AnchorFlash } from '../editing/view/anchorFlash.ts'
import { Placeholder } from '../editing/view/placeholder.ts'
import { SteadyBlocks } from '../editing/view/steadyBlocks.ts'
import { UndoSteps } from '../editing/yjs/undoSteps.ts'
import { TEXT_LOOKS, textBlocks } from './textParts.ts'

declare module '../editing/features.ts' {
  interface KitOptions {
    document: DocumentKitOptions
  }
}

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
 * first; of two that take the same key, the lower one. Features join through `app/features.ts`.
 */
export function EditorExtensionKit(options: DocumentKitOptions = {}): Extensions {
  const { undoRedo = true, isPreview = false, placeholder } = options
  const { selectionDecoration = true, docKey = null } = options
  return [
    ...textBlocks(undoRedo ? {} : { undoRedo }),
    ...TEXT_LOOKS,
    Placeholder.configure(placeholder ? { text: placeholder } : {}),
    ...(selectionDecoration ? [DrawnSelection] : []),
    DocumentLink,
    SearchAndReplace,
    // Above the features: some blocks refuse to be copied.
    CopyAsJson,
    ...featureExtensions('document', options),
    SteadyBlocks,
    BlockDrag,
    UndoSteps,
    AnchorFlash,
    KeepSelectedBlocks,
    SelectPressedBlock,
    RefusedSelection,
    KeepStoredMarks,
    BlockIds.configure({ types: blocksWithId(), updateDocument: !isPreview }),
    SelectOnlyCode,
    EditorKeys,
    HeadingFold.configure({ docKey }),
  ]
}

function blocksWithId(): string[] {
  return [...blockTypes()].filter(([, { hasId }]) => hasId).map(([name]) => name)
}
