import type { Extensions } from '@tiptap/core'
import { featureExtensions } from '../editing/features.ts'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { DrawnSelection } from '../editing/selection/drawnSelection.ts'
import { TEXT_LOOKS, textBlocks } from './textParts.ts'

declare module '../editing/features.ts' {
  interface KitOptions {
    display: DisplayKitOptions
  }
}

interface DisplayKitOptions {
  /** Whether the selection stays visible while a menu has the focus. */
  selectable?: boolean
}

/**
 * Everything that a memo can hold, for showing it: the display editor and the comparison of versions. It must accept
 * every block and mark of the document kit.
 */
export function DisplayExtensionKit(options: DisplayKitOptions = {}): Extensions {
  const { selectable = true } = options
  return [
    ...textBlocks({ undoRedo: false }),
    ...TEXT_LOOKS,
    DocumentLink,
    SelectOnlyCode,
    ...(selectable ? [DrawnSelection] : []),
    ...featureExtensions('display', options),
  ]
}
