import { type Attributes, Extension, type Extensions } from '@tiptap/core'
import {
  renderTableToMarkdown,
  Table,
  TableCell,
  TableHeader,
  type TableOptions,
  TableRow,
} from '@tiptap/extension-table'
import { type Plugin, Selection } from '@tiptap/pm/state'
import { columnResizingPluginKey, isInTable } from '@tiptap/pm/tables'
import { spreadCells } from '../editing/content/spreadCells.ts'
import { textAcrossParts } from '../editing/selection/textAcrossParts.ts'
import { asOneUndoStep } from '../editing/yjs/asOneUndoStep.ts'
import { withIntegrity } from './integrity/integrityPlugins.ts'
import { CELL_ATTRIBUTES } from './model/cellAttributes.ts'
import { COLUMN_WIDTH, createTableNode } from './model/createTableNode.ts'
import { deleteEmptyLeadingParagraphInCell } from './model/deleteEmptyLeadingParagraph.ts'
import { limitSpans } from './model/limitSpans.ts'
import { pasteIntoTable } from './model/pasteIntoTable.ts'
import { selectAllInTable } from './model/selectAllInTable.ts'
import { setCellAttrs } from './operations/cellAttrs.ts'
import { tableLineCutPlugin } from './operations/cutLines.ts'
import { insertRowAt } from './operations/insertLine.ts'
import { mergeSelectedCells } from './operations/mergeSelectedCells.ts'
import { resolveTable } from './operations/resolveTable.ts'
import { endCellDrag } from './selection/endCellDrag.ts'
import { goToCell } from './selection/goToCell.ts'
import { leaveTable } from './selection/leaveTable.ts'
import { lineKeys } from './selection/lineKeys.ts'
import { lineSelection } from './selection/lineSelection.ts'
import { publishLineSelection } from './selection/publishLineSelection.ts'
import { selectByKeyboard } from './selection/selectByKeyboard.ts'
import { TableWrapperView } from './view/TableWrapperView.ts'

export interface TableKitOptions {
  table: Partial<TableOptions> | false
  tableCell: object | false
  tableHeader: object | false
  tableRow: object | false
}

/** The node types of tables, and what keeps tables sound. A node type whose option is false is left out. */
export const TableExtensionKit = Extension.create<TableKitOptions>({
  name: 'tableExtensionKit',

  addOptions: () => ({ table: {}, tableCell: {}, tableHeader: {}, tableRow: {} }),

  addExtensions() {
    const { table, tableCell, tableHeader, tableRow } = this.options
    const extensions: Extensions = []
    if (table !== false) extensions.push(DocumentTable.configure(table))
    if (tableCell !== false) extensions.push(DocumentCell.configure(tableCell))
    if (tableHeader !== false) extensions.push(DocumentHeaderCell.configure(tableHeader))
    if (tableRow !== false) extensions.push(TableRow.configure(tableRow))
    return extensions
  },
})

const DocumentTable = Table.extend({
  addOptions() {
    return { ...this.parent!(), View: TableWrapperView, cellMinWidth: 50, handleWidth: 0 }
  },

  onBeforeCreate() {
    limitSpans(this.editor.schema.nodes.table)
  },

  renderMarkdown(node, helpers) {
    const rows = spreadCells((node.content ?? []).map(row => row.content ?? []))
    const content = rows.map(cells => ({ content: cells.map(cell => cell ?? {}) }))
    return renderTableToMarkdown(
      { ...node, content },
      {
        ...helpers,
        // By itself, the extension writes only what is in each block of a cell with several: a list loses its signs.
        renderChildren: (nodes, separator) => helpers.renderChildren([nodes].flat(), separator),
      },
    )
  },

  addCommands() {
    return {
      ...this.parent!(),
      setCellAttrs,
      mergeCells:
        () =>
        ({ state, dispatch }) =>
          mergeSelectedCells(state, dispatch),
      insertTable:
        ({ rows = 3, cols = 3, withHeaderRow = true } = {}) =>
        ({ tr, editor }) => {
          const start = tr.selection.from
          tr.replaceSelectionWith(createTableNode(editor.schema, rows, cols, withHeaderRow, COLUMN_WIDTH))
          tr.setSelection(Selection.near(tr.doc.resolve(start + 1))).scrollIntoView()
          return true
        },
    }
  },

  addKeyboardShortcuts() {
    return {
      ...this.parent!(),
      Tab: () => {
        if (!isInTable(this.editor.state)) return false
        if (goToCell(this.editor, 1)) return true
        const table = resolveTable(this.editor)
        if (table) asOneUndoStep(this.editor, () => insertRowAt(this.editor, table.pos, table.map.height))
        return true
      },
      // In the first cell, the key must not take the focus out of the memo.
      'Shift-Tab': () => goToCell(this.editor, -1) || isInTable(this.editor.state),
      Backspace: props => deleteEmptyLeadingParagraphInCell(this.editor) || this.parent!().Backspace(props),
      'Mod-a': () => selectAllInTable(this.editor),
      ArrowUp: () => leaveTable(this.editor, 'up'),
      ArrowDown: () => leaveTable(this.editor, 'down'),
    }
  },

  addProseMirrorPlugins() {
    return [
      lineKeys(this.editor),
      lineSelection(),
      publishLineSelection(),
      textAcrossParts(),
      pasteIntoTable(),
      tableLineCutPlugin(this.editor),
      ...withIntegrity(this.parent!().filter(isNoResizing), COLUMN_WIDTH),
      selectByKeyboard(),
      endCellDrag(),
    ]
  },
})

const DocumentCell = TableCell.extend({
  addAttributes() {
    return { ...omitAlign(this.parent!()), ...CELL_ATTRIBUTES }
  },
})

const DocumentHeaderCell = TableHeader.extend({
  addAttributes() {
    return { ...omitAlign(this.parent!()), ...CELL_ATTRIBUTES }
  },
})

/** Borders are dragged by the controls beside the table. */
const isNoResizing = ({ spec }: Plugin) => spec.key !== columnResizingPluginKey

/** Cells keep their alignment in `nodeTextAlign`. */
function omitAlign({ align: _align, ...attributes }: Attributes): Attributes {
  return attributes
}
