import type { Editor } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { deleteLines } from './deleteLines.ts'
import { selectedCells } from './resolveTable.ts'

/**
 * Cutting whole rows or columns removes them, and not only what they hold. Other cells stay selected, as with Delete: what is
 * pasted next stands where they were.
 */
export function tableLineCutPlugin(editor: Editor): Plugin {
  return new Plugin({
    key: new PluginKey('tableLineCut'),
    appendTransaction(transactions, { selection }, { tr }) {
      const cut = transactions.find(change => change.getMeta('uiEvent') === 'cut')
      if (!cut || !(selection instanceof CellSelection) || isWhole(selection)) return null
      return tr.setSelection(selection.map(tr.doc, cut.mapping))
    },
    props: {
      handleDOMEvents: {
        cut(view, event) {
          const { selection } = view.state
          if (!view.editable || !(selection instanceof CellSelection) || !isWhole(selection)) return false
          event.preventDefault()
          if (!event.clipboardData) return true
          const { dom, text } = view.serializeForClipboard(selection.content())
          for (const table of dom.querySelectorAll('table')) table.removeAttribute('data-id')
          event.clipboardData.clearData()
          event.clipboardData.setData('text/html', dom.innerHTML)
          event.clipboardData.setData('text/plain', text)
          const { top, bottom, left, right } = selectedCells(selection)
          const isRows = selection.isRowSelection()
          const [first, end] = isRows ? [top, bottom] : [left, right]
          const lines = Array.from({ length: end - first }, (_, at) => first + at)
          const tablePos = selection.$anchorCell.start(-1) - 1
          deleteLines(editor, tablePos, isRows ? 'row' : 'column', lines, 'cut')
          return true
        },
      },
    },
  })
}

/** Whether the cells are whole rows or columns. */
const isWhole = (cells: CellSelection) => cells.isRowSelection() || cells.isColSelection()
