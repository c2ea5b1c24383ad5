import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, Selection, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { cellsOfLines } from '../operations/cellsOfLines.ts'
import {
  captureLineIdentity,
  resolveLineIdentity,
  type TableLineIdentity,
} from '../operations/lineIdentity.ts'
import { type LineOrientation, tableAt } from '../operations/resolveTable.ts'

/** Selected rows or columns of a table, as they are now. */
export interface TableLineSelection {
  tablePos: number
  orientation: LineOrientation
  indices: readonly number[]
}

/** How the selected lines look: chosen, about to be deleted, or being dragged. */
type Look = 'selected' | 'deleting' | 'dragging'

interface State {
  identity: TableLineIdentity | null
  look: Look
  /** Null also while the selected lines are missing, until an undo brings them back. */
  lines: TableLineSelection | null
  decorations: DecorationSet
}

interface Change {
  identity?: TableLineIdentity | null
  look?: Look
}

const key = new PluginKey<State>('tableLineSelection')
/** Marks the transaction that ends every action of the native menu. */
export const tableActionEndMeta = 'tableActionEnd'
const NOTHING: State = { identity: null, look: 'selected', lines: null, decorations: DecorationSet.empty }

const CLASSES: Record<Look, string> = {
  selected: 'table-line-selected',
  deleting: 'table-line-deleting',
  dragging: 'table-cell-dragging-source',
}

/** Keeps whole rows or columns selected by their ids, also while others change the table. */
export function lineSelection(): Plugin {
  return new Plugin<State>({
    key,
    state: {
      init: () => NOTHING,
      apply(transaction, state, _before, { doc }) {
        const change: Change | undefined = transaction.getMeta(key)
        if (change) return show(doc, { ...state, ...change })
        if (!state.identity) return state
        if (transaction.getMeta(tableActionEndMeta)) return NOTHING
        if (transaction.docChanged) return show(doc, state)
        return transaction.selectionSet && !comesFromSharedDocument(transaction) ? NOTHING : state
      },
    },
    props: { decorations: state => key.getState(state)?.decorations },
  })
}

function show(doc: Node, { identity, look }: Pick<State, 'identity' | 'look'>): State {
  if (!identity) return NOTHING
  const found = findBlock(doc, identity.tableId)
  const indices = found && resolveLineIdentity(found.node, identity)
  const table = indices && tableAt(doc, found.position)
  if (!table) return { ...NOTHING, identity, look }
  const { orientation } = identity
  const marked = cellsOfLines(table, orientation, indices).map(cell => {
    const from = table.start + cell
    return Decoration.node(from, from + table.node.nodeAt(cell)!.nodeSize, { class: CLASSES[look] })
  })
  return {
    identity,
    look,
    lines: { tablePos: table.pos, orientation, indices },
    decorations: DecorationSet.create(doc, marked),
  }
}

export function selectedLines(state: EditorState): TableLineSelection | null {
  return key.getState(state)?.lines ?? null
}

export function areLinesDragged(state: EditorState): boolean {
  return key.getState(state)?.look === 'dragging'
}

/** Selects lines, and takes the caret into the first of them. Null clears the selection. */
export function selectLines({ state, view }: Editor, lines: TableLineSelection | null) {
  const table = lines && tableAt(state.doc, lines.tablePos)
  const identity = captureLineIdentity(table?.node, lines?.orientation ?? 'row', lines?.indices ?? [])
  const { tr } = state
  if (table && identity) {
    const [cell] = cellsOfLines(table, lines!.orientation, lines!.indices)
    const caret = Selection.findFrom(tr.doc.resolve(table.start + (cell ?? table.map.map[0]) + 1), 1, true)
    if (caret) tr.setSelection(Selection.near(caret.$from))
  }
  view.dispatch(setMeta(tr, { identity, look: 'selected' }))
}

/** Clears the selection of lines, and lets the user write on where the caret is. */
export function unselectLines(editor: Editor) {
  selectLines(editor, null)
  editor.view.focus()
}

export function showLinesAs({ state, view, isDestroyed }: Editor, look: Look) {
  if (!isDestroyed && key.getState(state)?.identity) view.dispatch(setMeta(state.tr, { look }))
}

function setMeta(transaction: Transaction, change: Change): Transaction {
  return transaction.setMeta(key, change).setMeta('addToHistory', false)
}
