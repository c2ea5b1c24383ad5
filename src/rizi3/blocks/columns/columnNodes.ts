import { type Editor, Extension, Node } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { columnDrops } from './columnDrops.ts'
import { columnKeys } from './columnKeys.ts'
import { columnCaretGuard, columnsAutoClean, columnsNestingGuard, repairColumns } from './columnRepairs.ts'
import { addColumn, MAX_COLUMN_COUNT, MIN_COLUMN_COUNT } from './columnSteps.ts'
import { drawColumnTool } from './columnTool.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    columns: {
      insertColumns(count?: number): ReturnType
      /** Adds a column after the one at this position. */
      addColumn(position: number): ReturnType
    }
  }
}

/** Whether columns may be inserted at the selection. They stand in the memo itself: not in lists, quotes, cells or other columns. */
export function canInsertMultiColumn(
  { state, schema, isEditable }: Editor,
  { $to }: Selection = state.selection,
): boolean {
  const depth = $to.parent.inlineContent ? $to.depth - 1 : $to.depth
  return isEditable && 'columns' in schema.nodes && depth === 0
}

/** Blocks side by side. A strict order of columns and dividers would have the Yjs binding delete what breaks it. */
export const Columns = Node.create({
  name: 'columns',
  group: 'block',
  content: '(column | columnTool)+',
  isolating: true,
  selectable: true,
  allowGapCursor: false,

  parseHTML: () => [{ tag: 'div[data-type="columns"]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { ...HTMLAttributes, 'data-type': 'columns' }, 0],
  renderMarkdown: (node, helpers) => helpers.renderChildren(node.content ?? [], '\n\n'),

  addCommands: () => ({
    insertColumns:
      (count = MIN_COLUMN_COUNT) =>
      ({ chain, state }) => {
        const { column, columnTool, paragraph } = state.schema.nodes
        const wanted = Math.min(Math.max(count, MIN_COLUMN_COUNT), MAX_COLUMN_COUNT)
        const empty = { type: column.name, content: [{ type: paragraph.name }] }
        const content = Array.from({ length: wanted }, () => [empty, { type: columnTool.name }]).flat()
        return chain()
          .command(insertBehindSelection([{ type: 'columns', content }, { type: paragraph.name }]))
          .command(({ tr, dispatch }) => {
            // Tiptap's can() has inserted nothing.
            if (!dispatch) return true
            // Writing begins in the first column.
            let position = tr.selection.from
            while (position > 0 && tr.doc.nodeAt(position)?.type.name !== 'columns') position--
            tr.setSelection(Selection.near(tr.doc.resolve(position + 2), 1))
            return true
          })
          .run()
      },
    addColumn:
      position =>
      ({ tr, dispatch }) => {
        const contentStart = addColumn(tr, position)
        if (contentStart === null) return false
        if (dispatch) tr.setSelection(Selection.near(tr.doc.resolve(contentStart), 1))
        return true
      },
  }),
})

export const Column = Node.create({
  name: 'column',
  content: 'block+',
  isolating: true,
  selectable: false,

  addAttributes: () => ({
    width: {
      default: null,
      validate: 'number|null',
      parseHTML: element => Number(element.getAttribute('data-width')) || null,
      renderHTML: ({ width }) => (width ? { 'data-width': width, style: `flex: ${width} 1 0%` } : {}),
    },
  }),

  parseHTML: () => [{ tag: 'div[data-type="column"]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { ...HTMLAttributes, 'data-type': 'column' }, 0],
  renderMarkdown: (node, helpers) => helpers.renderChildren(node.content ?? [], '\n\n'),

  addNodeView: () => {
    return ({ node: first }) => {
      let node = first
      const dom = document.createElement('div')
      dom.dataset.type = 'column'
      const render = () => {
        const { id, width } = node.attrs
        if (id) dom.dataset.id = id
        dom.style.flex = width ? `${width} 1 0%` : ''
      }
      render()
      return {
        dom,
        contentDOM: dom,
        update(next) {
          if (next.type !== node.type) return false
          const isSame = next.sameMarkup(node)
          node = next
          if (!isSame) render()
          return true
        },
        // A divider that is dragged shows the widths to come.
        ignoreMutation: ({ type, target }) => type === 'attributes' && target === dom,
      }
    }
  },
})

/** The divider behind each column. */
export const ColumnTool = Node.create({
  name: 'columnTool',
  // Old memos may hold something in it, which is never shown.
  content: 'block*',
  selectable: false,
  allowGapCursor: false,

  parseHTML: () => [{ tag: 'div[data-type="columnTool"]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { ...HTMLAttributes, 'data-type': 'columnTool' }, 0],
  renderMarkdown: () => '',
  addNodeView: () => drawColumnTool,
})

/** Keys, repairs and drops of columns, where the memo can be written in. */
export const ColumnEditing = Extension.create({
  name: 'columnEditing',
  priority: 200,

  addKeyboardShortcuts: () => columnKeys,
  addProseMirrorPlugins() {
    return [
      columnsAutoClean(),
      repairColumns(),
      columnCaretGuard(),
      columnsNestingGuard(),
      columnDrops(this.editor),
    ]
  },
})
