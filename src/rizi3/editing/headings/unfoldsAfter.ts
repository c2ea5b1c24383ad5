import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { comesFromSharedDocument } from '../yjs/repairDocument.ts'
import {
  computeHiddenRanges,
  type FoldAction,
  type Folds,
  foldActionsOf,
  getFoldState,
  type HiddenRanges,
  hiddenIndices,
  idsHiding,
  reduceFoldState,
} from './foldState.ts'

/** What has to be unfolded, in whole or in part, after a change. */
export function unfoldsAfter(
  transactions: readonly Transaction[],
  before: EditorState,
  state: EditorState,
): FoldAction[] {
  const fold = getFoldState(state)!
  const foldBefore = getFoldState(before)!
  const isUndo = transactions.some(each => each.getMeta(ySyncPluginKey)?.isUndoRedoOperation)
  const isOwnChange = isUndo || !transactions.some(comesFromSharedDocument)
  const actions: FoldAction[] = []
  if (fold.hidden !== foldBefore.hidden) {
    // Folding itself may hide. A fold also gets another id without it, where that was made of a position.
    const isFolding = transactions.some(each => foldActionsOf(each).length)
    const hidden = new Map([...fold.hidden].filter(([id]) => !isFolding || foldBefore.folded.has(id)))
    const after = { doc: state.doc, hidden }
    actions.push(...keepShown({ doc: before.doc, hidden: foldBefore.hidden }, after, isOwnChange))
  }
  if (isUndo) {
    // A person must see what undo does.
    const unchanged = new Set(before.doc.children)
    const hidesChange = ([first, last]: readonly [number, number]) =>
      state.doc.children.slice(first, last + 1).some(block => !unchanged.has(block))
    const ids = [...fold.hidden].filter(([, range]) => hidesChange(range)).map(([id]) => id)
    if (ids.length) actions.push({ type: 'unfold', ids })
  } else if (isOwnChange && fold.hidden !== foldBefore.hidden && isCaretInChangedBlock(before, state)) {
    // A new list or quote joins the one above it, which may be hidden: writing goes on there.
    const hidden = computeHiddenRanges(state.doc, actions.reduce<Folds>(reduceFoldState, fold))
    const ids = idsHiding(state.doc, hidden, state.selection.head, state.selection.head)
    if (ids.length) actions.push({ type: 'unfold', ids })
  }
  return actions
}

function isCaretInChangedBlock(before: EditorState, { selection: { $head } }: EditorState): boolean {
  return $head.depth > 0 && !before.doc.children.includes($head.node(1))
}

interface FoldedMemo {
  doc: Node
  hidden: HiddenRanges
}

/**
 * What keeps a change from hiding words that could be seen before it. A folded section grows when the heading after it
 * goes, when its own heading moves or gains rank, or when text is moved into it: it then ends with what it hid already,
 * or opens when that is gone. New blocks can be seen by whoever makes them; those of others inside the section can't.
 */
function keepShown(before: FoldedMemo, after: FoldedMemo, isOwnChange: boolean): FoldAction[] {
  const actions: FoldAction[] = []
  let mayHide: ((block: Node) => boolean) | undefined
  for (const [id, [first, last]] of after.hidden) {
    mayHide ??= rememberWhatWasHidden(before, after.doc, isOwnChange)
    let end = first
    while (end <= last && mayHide(after.doc.child(end))) end++
    if (end > last) continue
    const anchorId = end > first && after.doc.child(end - 1).attrs.id
    actions.push(anchorId ? { type: 'setBoundary', id, anchorId } : { type: 'unfold', ids: [id] })
  }
  return actions
}

function rememberWhatWasHidden(before: FoldedMemo, docAfter: Node, isOwnChange: boolean) {
  const later = new Map(docAfter.children.map(block => [keyOf(block), block]))
  const earlier = new Map<unknown, { block: Node; isHidden: boolean }>()
  const changedTexts: string[] = []
  const indices = hiddenIndices(before.hidden)
  before.doc.forEach((block, _position, index) => {
    const isHidden = indices.has(index)
    earlier.set(keyOf(block), { block, isHidden })
    const now = later.get(keyOf(block))
    if (isHidden || now === block) return
    // What left the block may have been added to on its way.
    const lost = gainedText(now?.textContent ?? '', block.textContent)
    changedTexts.push(...[block.textContent, lost].filter(Boolean))
  })

  return (block: Node): boolean => {
    const known = earlier.get(keyOf(block))
    if (known?.block === block || known?.isHidden === false) return known.isHidden
    if (!known && isOwnChange) return false
    const gained = gainedText(known?.block.textContent ?? '', block.textContent)
    return !gained || !changedTexts.some(text => text.includes(gained) || gained.includes(text))
  }
}

/** A block is known by its id. One without an id is the same only while nobody edits it. */
function keyOf(block: Node): unknown {
  return block.attrs.id || block
}

/** What stands in a text between the beginning and the end that it had before. */
function gainedText(before: string, after: string): string {
  let start = 0
  while (start < before.length && before[start] === after[start]) start++
  let end = 0
  const most = Math.min(before.length, after.length) - start
  while (end < most && before[before.length - 1 - end] === after[after.length - 1 - end]) end++
  return after.slice(start, after.length - end)
}
