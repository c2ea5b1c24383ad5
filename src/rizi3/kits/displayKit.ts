import type { Extensions } from '@tiptap/core'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { Selection } from '@tiptap/extensions'
import { SelectOnlyCode } from '../editing/keyboard/selectOnlyCode.ts'
import { DocumentLink } from '../editing/links/documentLink.ts'
import { TEXT_LOOKS, textBlocks } from './textParts.ts'

/**
 * Everything that a memo can hold, for showing it: the display editor and the comparison of versions. It must accept
 * every block and mark of the document kit.
 */
export function DisplayExtensionKit({ selectable = true } = {}): Extensions {
  return [
    ...textBlocks({ undoRedo: false }),
    ...TEXT_LOOKS,
    DocumentLink,
    SelectOnlyCode,
    ...(selectable ? [Selection] : []),
    Table.configure({ cellMinWidth: 50, handleWidth: 0, renderWrapper: true }),
    TableRow,
    TableCell,
    TableHeader,
  ]
}
