import type { Extensions } from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { Color, TextStyle } from '@tiptap/extension-text-style'
import { Selection } from '@tiptap/extensions'
import { StarterKit } from '@tiptap/starter-kit'
import { Indent } from '../editing/indent.ts'

/**
 * Everything that a memo can hold, for showing it: the display editor and the comparison of versions. It must accept
 * every block and mark of the document kit.
 */
export function DisplayExtensionKit({ selectable = true } = {}): Extensions {
  return [
    StarterKit.configure({ undoRedo: false, trailingNode: false, link: { openOnClick: true } }),
    TextStyle,
    Color,
    Highlight.configure({ multicolor: true }),
    TaskList,
    TaskItem.configure({ nested: true }),
    Indent,
    ...(selectable ? [Selection] : []),
    TextAlign.configure({ types: ['paragraph', 'heading'] }),
    Table.configure({ cellMinWidth: 50, handleWidth: 0, renderWrapper: true }),
    TableRow,
    TableCell,
    TableHeader,
  ]
}
