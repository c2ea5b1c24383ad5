import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { NodeSelection, Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, TableMap } from '@tiptap/pm/tables'
import { Platform } from '../../shell/platform.ts'
import { beginFocusGuard, dismissEditorFocus } from '../focus/focusGuards.ts'
import { eraseBesideFold } from '../headings/foldKeys.ts'
import { isCaretAtBlockStart, isEmptyBlock, isEmptyParagraph } from './caretPlace.ts'
import { placeGapCursor, placeGapCursorIfValid } from './gapCursor.ts'
import { whatFollows } from './joinLines.ts'

/** Answers null when it is not about the caret's place, else whether it did something. */
type Rule = (editor: Editor, isDeleteKey: boolean) => boolean | null

/** Backspace and Delete where their usual effect would be wrong. The first rule that applies decides. */
export function handleBackspace(editor: Editor, { isDeleteKey = false } = {}): boolean {
  try {
    for (const rule of RULES) {
      const isDone = rule(editor, isDeleteKey)
      if (isDone !== null) return isDone
    }
  } catch (error) {
    console.error('handleBackspace Error', error)
  }
  return false
}

const RULES: readonly Rule[] = [
  outdentLine,
  eraseBesideFold,
  selectTableAbove,
  selectCardBeside,
  selectImageAbove,
  removeLineBelowCard,
  removeCardAboveGap,
  selectBlockAboveGap,
  removeFirstLine,
]

function outdentLine(editor: Editor, isDeleteKey: boolean): boolean | null {
  const { empty, $from } = editor.state.selection
  if (isDeleteKey || !empty || !isCaretAtBlockStart(editor) || !($from.parent.attrs.indent > 0)) return null
  return editor.chain().focus().setIndent(-1, true).run()
}

function selectTableAbove(editor: Editor, isDeleteKey: boolean): boolean | null {
  const { state, view } = editor
  const { empty, $from } = state.selection
  if (isDeleteKey || !empty || $from.parentOffset > 0 || $from.depth === 0) return null
  if ($from.parent.type.name !== 'paragraph' || !isEmptyBlock(editor)) return null
  const below = $from.before()
  const table = state.doc.resolve(below).nodeBefore
  if (table?.type.spec.tableRole !== 'table' || !NodeSelection.isSelectable(table)) return null
  const { map } = TableMap.get(table)
  const start = below - table.nodeSize + 1
  const cells = CellSelection.create(state.doc, start + map[0], start + map[map.length - 1])
  view.dispatch(state.tr.setSelection(cells))
  return true
}

/** Beside words, the usual keys would delete a card at once, with a meeting's notes or a database. */
function selectCardBeside({ state, view }: Editor, isDeleteKey: boolean): boolean | null {
  const { empty, $from } = state.selection
  const { isTextblock, content } = $from.parent
  if (!empty || !isTextblock || !content.size) return null
  if ($from.parentOffset !== (isDeleteKey ? content.size : 0)) return null
  const $edge = isDeleteKey ? whatFollows($from) : state.doc.resolve($from.before())
  const card = isDeleteKey ? $edge?.nodeAfter : $edge?.nodeBefore
  if (!$edge || !card?.isAtom || card.type.name === 'horizontalRule') return null
  const place = isDeleteKey ? $edge.pos : $edge.pos - card.nodeSize
  view.dispatch(state.tr.setSelection(NodeSelection.create(state.doc, place)).scrollIntoView())
  return true
}

/** In the app, the image then shows its own menu. */
function selectImageAbove(editor: Editor): boolean | null {
  if (!Platform.isApp() || !editor.state.selection.empty || !isEmptyParagraph(editor)) return null
  const { transaction, above, place } = withoutLine(editor)
  if (above?.type.name !== 'image') return null
  const image = NodeSelection.create(transaction.doc, place - above.nodeSize)
  editor.view.dispatch(transaction.setSelection(image))
  return true
}

function removeLineBelowCard(editor: Editor, isDeleteKey: boolean): boolean | null {
  if (!editor.state.selection.empty || !isEmptyParagraph(editor)) return null
  const { transaction, above, place } = withoutLine(editor)
  if (above?.type.name !== 'aiMeetingNote') return null
  if (!isDeleteKey) placeGapCursor(transaction, place)
  const isPlaced = !isDeleteKey || placeCaret(transaction, place, 1)
  dispatch(editor, transaction, isPlaced)
  return true
}

function removeCardAboveGap(editor: Editor, isDeleteKey: boolean): boolean | null {
  const { selection, tr: transaction } = editor.state
  const card = selection.$from.nodeBefore
  if (isDeleteKey || !(selection instanceof GapCursor) || card?.type.name !== 'aiMeetingNote') return null
  const place = selection.from - card.nodeSize
  transaction.delete(place, selection.from)
  const { nodeBefore } = transaction.doc.resolve(place)
  if (nodeBefore?.type.name === 'aiMeetingNote') placeGapCursor(transaction, place)
  const isPlaced = nodeBefore?.type.name === 'aiMeetingNote' || placeCaret(transaction, place, -1)
  dispatch(editor, transaction, isPlaced)
  return true
}

/** Tiptap's keys for lists come before ProseMirror's command, and throw behind a card that follows a list. */
function selectBlockAboveGap({ state, commands }: Editor, isDeleteKey: boolean): boolean | null {
  return !isDeleteKey && state.selection instanceof GapCursor ? commands.selectNodeBackward() : null
}

function removeFirstLine(editor: Editor): boolean | null {
  const { from, to, $from } = editor.state.selection
  if (from > 1 || to > 1 || !isEmptyBlock(editor) || $from.parent.attrs.indent > 0) return null
  // A memo keeps one line; the usual Backspace makes it a plain one.
  if (editor.state.doc.childCount === 1) return null
  return editor.chain().focus().deleteNode($from.parent.type).run()
}

/** The change that takes the caret's line away, with what stands above it and where the line began. */
function withoutLine({ state }: Editor) {
  const { $from } = state.selection
  const place = $from.before()
  const transaction = state.tr.delete(place, $from.after())
  return { transaction, above: state.doc.resolve(place).nodeBefore, place }
}

/** Puts the caret into the line next to a place, `bias` first, or between the blocks there. */
function placeCaret(transaction: Transaction, place: number, bias: 1 | -1): boolean {
  const $place = transaction.doc.resolve(Math.min(place, transaction.doc.content.size))
  const sides = bias < 0 ? ([-1, 1] as const) : ([1] as const)
  for (const side of sides) {
    const next = side < 0 ? $place.nodeBefore : $place.nodeAfter
    if (!next?.isTextblock) continue
    transaction.setSelection(Selection.near($place, side))
    return true
  }
  return placeGapCursorIfValid(transaction, $place.pos)
}

/** Where no caret can stand, the memo loses the focus, and the phone's keyboard stays down. */
function dispatch({ view }: Editor, transaction: Transaction, hasCaret: boolean) {
  if (!hasCaret) beginFocusGuard()
  view.dispatch(transaction)
  if (!hasCaret) dismissEditorFocus(view.dom)
}
