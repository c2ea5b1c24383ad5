import { type CommandProps, mergeAttributes, Node } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { ReactNodeViewRenderer } from '@tiptap/react'
import { nodeTypePlainLabel } from '../../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../../editing/commands/insertBehindSelection.ts'
import { largeHtml } from '../../../editing/content/serializeSlice.ts'
import { isInCell, keepOutOfCells } from '../../../editing/keepOutOfCells.ts'
import { keepToBlock } from '../../../editing/view/keepToBlock.ts'
import { holdCaretInSight } from '../../../editing/view/scrollToPlace.ts'
import { isQuickMode } from '../../../shell/config/modes.ts'
import { translate } from '../../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../../shell/services/hostToast.ts'
// Straight from their files: the engine's index would bring all of it into the first load of every memo.
import { getGridCacheKey } from '../../core/identity/accountKey.ts'
import { type GridTableNodeAttrs, tableSummary } from '../../core/identity/exportNodes.ts'
import { resolveRowInitMode } from '../../core/identity/rowInitMode.ts'
import { markGridCreatedHere, newGridLocalId } from '../../core/identity/tableIdentity.ts'
import { configureGrid } from '../../core/runtime.ts'
import { GridTableView } from './GridTableView.tsx'
import { contentOf, gridTableMarkdown } from './gridTableMarkdown.ts'

// A memo's HTML and Markdown tell of its tables also where none has been shown yet.
configureGrid({ t: translate })

interface GridTableOptions {
  /** Shows the table and lets nobody change it. */
  staticView: boolean
}

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    gridTable: {
      /** Inserts a new database, or one that exists, with a line below to write on. */
      insertGridTable(options?: { tableId?: string }): ReturnType
    }
  }
}

const text = (attribute: string) => ({
  default: '',
  parseHTML: (element: HTMLElement) => element.getAttribute(attribute) ?? '',
  renderHTML: () => ({}),
})

const count = (attribute: string) => ({
  default: 0,
  parseHTML: (element: HTMLElement) => Number(element.getAttribute(attribute)) || 0,
  renderHTML: () => ({}),
})

/** A database table in a memo. The document holds only its id and what summaries say of it. */
export const GridTableNode = Node.create<GridTableOptions>({
  name: 'gridTable',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: false,

  addOptions: () => ({ staticView: false }),

  addAttributes: () => ({
    tableId: text('data-grid-table-id'),
    localId: text('data-grid-local-id'),
    tableName: text('data-grid-table-name'),
    rowCount: count('data-grid-row-count'),
    fieldCount: count('data-grid-field-count'),
  }),

  parseHTML: () => [{ tag: 'div[data-type="gridTable"]' }],

  renderHTML({ node, HTMLAttributes }) {
    const attrs = node.attrs as GridTableNodeAttrs
    const own = mergeAttributes(HTMLAttributes, {
      'data-type': 'gridTable',
      'data-grid-table-id': attrs.tableId,
      'data-grid-local-id': attrs.localId,
      'data-grid-table-name': attrs.tableName,
      'data-grid-row-count': attrs.rowCount,
      'data-grid-field-count': attrs.fieldCount,
    })
    if (typeof document === 'undefined') return ['div', own]
    const element = document.createElement('div')
    for (const [name, value] of Object.entries(own)) element.setAttribute(name, String(value))
    const html = contentOf(attrs.tableId, 'html')
    if (html) element.append(largeHtml(html))
    else element.append(Object.assign(document.createElement('p'), { textContent: tableSummary(attrs) }))
    return element
  },

  renderText: () => nodeTypePlainLabel('gridTable'),

  renderMarkdown: node => gridTableMarkdown(node.attrs as unknown as GridTableNodeAttrs),

  addCommands() {
    return {
      insertGridTable:
        ({ tableId = '' } = {}) =>
        props =>
          insertGridTable(props, tableId),
    }
  },

  addNodeView: () => {
    const draw = ReactNodeViewRenderer(GridTableView, { stopEvent: () => true })
    return props => keepToBlock(draw(props), props.node)
  },

  addProseMirrorPlugins() {
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            // Chromium undoes in the memo when the field that has the focus has nothing to undo.
            beforeinput(view, event) {
              const isForeign = /^history(Undo|Redo)$/.test(event.inputType) && !view.hasFocus()
              if (isForeign) event.preventDefault()
              return isForeign
            },
          },
        },
      }),
      // Databases don't fit into them.
      ...keepOutOfCells(this.name, 'gridTableCellGuard'),
    ]
  },
})

function insertGridTable(props: CommandProps, tableId: string): boolean {
  const { editor, tr, dispatch } = props
  const isTrial = !dispatch || tr.getMeta('preventDispatch')
  if (!editor.isEditable || isInCell(tr.selection.$to)) {
    console.warn('[insertGridTable] blocked: 表格单元格内不支持插入多维表格')
    return false
  }
  const account = getGridCacheKey()
  const refusal =
    navigator.onLine === false && !account
      ? 'memo.database.create.offline'
      : isQuickMode() && 'memo.database.create.quickcreate'
  if (!tableId && refusal && !isTrial) {
    showHostToast(translate(refusal), ToastType.ERROR)
    return false
  }
  const localId = tableId || isTrial ? '' : newGridLocalId()
  if (localId) {
    resolveRowInitMode(account, localId)
    markGridCreatedHere(localId)
  }
  // It grows above the caret as soon as it is drawn.
  if (!isTrial) queueMicrotask(() => editor.isDestroyed || holdCaretInSight(editor.view))
  return insertBehindSelection([{ type: 'gridTable', attrs: { tableId, localId } }, { type: 'paragraph' }])(
    props,
  )
}
