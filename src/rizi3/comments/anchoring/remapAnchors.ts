import type { Editor, EditorEvents } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey, yUndoPluginKey } from '@tiptap/y-tiptap'
import type * as Y from 'yjs'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { rebuildAnchorFromParts, resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import type { AnchorPart, CommentAnchor, ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { relativePositionAt } from '../../editing/yjs/relativePositions.ts'
import { changedRanges, comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import {
  type AnchorChange,
  type AnchoredThread,
  type AnchorUpdate,
  propagateAnchorRecord,
  recordAnchorChangeInUndoItem,
  renewRestoredAnchor,
  restoreAnchors,
} from './anchorHistory.ts'
import { type ContentCopy, createCopyFinder } from './findCopy.ts'
import { createRangeFollower, findMoves, isWithin } from './followRange.ts'
import { trimToLeaves } from './leavesIn.ts'
import { isAmong, recoverLateThread } from './recoverLateThread.ts'
import { createAnchorPart, refreshAnchorPositions } from './refreshAnchorPositions.ts'

/** What made new anchors necessary, for the log. */
export type ReanchorCause = 'edit' | 'undo' | 'redo' | 'late thread'

interface Options {
  threads(): readonly AnchoredThread[]
  /** Gives threads new anchors, at once here and later on the server. */
  reanchor(updates: AnchorUpdate[], cause: ReanchorCause): void
  /** Told after each change of the memo. */
  onPlaces?(places: ThreadPlaces): void
}

export interface ThreadPlaces {
  /** Where the content of each thread is. */
  ranges: ReadonlyMap<string, readonly ResolvedRange[]>
  /** The threads whose content may have changed. All others have only moved with the text before them. */
  changed: ReadonlySet<string>
  /** Whether a colleague made the change. */
  isRemote: boolean
}

/** Where a thread's content is: the ranges of each part of its anchor. */
interface Place {
  anchor: CommentAnchor
  parts: ResolvedRange[][]
}

/** A document, and where the threads were in it. */
interface Snapshot {
  doc: Node
  places: ReadonlyMap<string, Place>
}

/**
 * Keeps comment threads on their content through the user's own edits, undo and redo. Yjs can't move content: a split,
 * join, drop or change of block type deletes text and inserts it anew, and the relative positions of an anchor stay with
 * the deleted text. Whoever makes such an edit therefore gives the threads new anchors, and everybody else receives them
 * from the server. Call `locate` when the threads have changed.
 */
export function remapAnchors(editor: Editor, { threads, reanchor, onPlaces }: Options) {
  let places = new Map<string, Place>()
  /** The document in which the places are. */
  let placesDoc = editor.state.doc
  /** The threads near the coming change: their places, and their anchors refreshed just before it. */
  let near = new Map<string, Place>()
  /** Threads whose words the user has just deleted, and nothing else: what they write there next takes their place. */
  let emptied: ReadonlySet<string> = new Set()
  /** The user's latest cut, and what was there before it. */
  let cut: (Snapshot & { edit: readonly Transaction[] }) | undefined
  /** What was there before the undo or redo step that is being applied. */
  let beforeStep: Snapshot = { doc: placesDoc, places }
  /** Anchors that were checked for restored content, and lost ones that were looked for in the latest edits. */
  const arrived = new WeakSet<CommentAnchor>()
  const tried = new WeakSet<CommentAnchor>()
  const undoManager: Y.UndoManager | undefined = yUndoPluginKey.getState(editor.state)?.undoManager

  const placeOf = ({ id, anchor }: AnchoredThread): Place => {
    const known = places.get(id)
    return known?.anchor === anchor ? known : { anchor, parts: resolveParts(editor, anchor) }
  }

  function locate(isRemote = false) {
    if (editor.isDestroyed) return
    const { doc } = editor.state
    const shift = shiftUnchanged(placesDoc, doc)
    const changed = new Set<string>()
    const next = threads().map<[string, Place]>(({ id, anchor }) => {
      const known = places.get(id)
      const parts = known?.anchor === anchor ? shiftParts(known.parts, shift) : null
      if (!parts) changed.add(id)
      return [id, { anchor, parts: parts ?? resolveParts(editor, anchor) }]
    })
    places = new Map(next)
    placesDoc = doc
    recoverLateThreads()
    const ranges = new Map([...places].map(([id, { parts }]) => [id, parts.flat()]))
    onPlaces?.({ ranges, changed, isRemote })
  }

  /** A colleague may have commented on words that this user was splitting, moving, or deleting and restoring. */
  function recoverLateThreads() {
    const updates = threads().flatMap(thread => {
      const { id, anchor } = thread
      const isNew = !arrived.has(anchor)
      arrived.add(anchor)
      if (hasContent(places.get(id)!.parts)) return (isNew && renewRestoredAnchor(editor, thread)) || []
      if (tried.has(anchor)) return []
      tried.add(anchor)
      return recoverLateThread(editor, thread, undoManager?.undoStack ?? []) ?? []
    })
    if (updates.length) reanchor(updates, 'late thread')
  }

  function beforeTransaction({ transaction, nextState }: EditorEvents['beforeTransaction']) {
    if (nextState.doc === editor.state.doc) return
    if (comesFromSharedDocument(transaction)) {
      // The Y.Doc has changed already: nothing can be resolved to a place in the old document any more.
      if (isUndoOrRedo(transaction)) beforeStep = { doc: placesDoc, places }
      return
    }
    places = new Map(threads().map(thread => [thread.id, placeOf(thread)]))
    const shift = shiftUnchanged(editor.state.doc, nextState.doc)
    near = new Map()
    for (const { id, anchor } of threads()) {
      const { parts } = places.get(id)!
      const ranges = parts.flat()
      if (ranges.some(range => !shift(range)))
        near.set(id, { anchor: refreshAnchorPositions(editor, anchor), parts })
      else if (!ranges.length && emptied.has(id))
        near.set(id, { anchor, parts: partsOf(anchor).map(part => resolvePart(editor, anchor, part)) })
    }
  }

  function afterTransaction({ transaction, appendedTransactions }: EditorEvents['transaction']) {
    const changes = [transaction, ...appendedTransactions].filter(({ docChanged }) => docChanged)
    if (!changes.length) return
    const isOwn = !changes.some(comesFromSharedDocument)
    if (transaction.getMeta('uiEvent') === 'cut') cut = { doc: placesDoc, places, edit: changes }
    if (isOwn) followOwnChange(changes)
    locate(!isOwn && !isUndoOrRedo(transaction))
  }

  function followOwnChange(transactions: readonly Transaction[]) {
    const follow = createRangeFollower(transactions)
    const isPaste = transactions.some(transaction => transaction.getMeta('paste'))
    const pasted = cut && isPaste ? findMoves(cut.edit, transactions) : []
    const findPasted = (words: ResolvedRange) => pasted.find(({ deleted }) => isWithin(words, deleted))?.copy
    const changes = threads().flatMap<AnchorChange>(({ id, anchor: before }) => {
      const place = near.get(id)
      const isLost = pasted.length > 0 && !hasContent(places.get(id)!.parts)
      const after =
        (isLost && followCopy(editor, id, cut!, findPasted)) ||
        (place && followAnchor(editor, before, place.parts, follow))
      return after ? { threadId: id, before, after, restorable: place?.anchor } : []
    })
    emptied = findEmptied(transactions)
    if (!changes.length) return
    const isInHistory = transactions[0].getMeta('addToHistory') !== false
    if (isInHistory) recordAnchorChangeInUndoItem(editor, changes)
    else if (undoManager)
      for (const { threadId, before, after } of changes)
        propagateAnchorRecord(undoManager, threadId, before, after)
    reanchor(
      changes.map(({ threadId, after: anchor }) => ({
        threadId,
        anchor,
        anchorText: getAnchorQuote(editor, anchor),
      })),
      'edit',
    )
  }

  function findEmptied(transactions: readonly Transaction[]): ReadonlySet<string> {
    const { before } = transactions[0]
    if (editor.state.doc.content.size >= before.content.size) return new Set()
    const deleted = changedRanges(before, [...transactions]).map(({ oldRange }) => oldRange)
    const isEmptied = (ranges: readonly ResolvedRange[]) =>
      ranges.every(({ from, to }) => from === to) ||
      deleted.every(({ from, to }) => ranges[0].from <= from && to <= ranges.at(-1)!.to)
    return new Set([...near].filter(([, { parts }]) => isEmptied(parts.flat())).map(([id]) => id))
  }

  function afterStep(step: { stackItem: Y.UndoManager['undoStack'][number]; type: 'undo' | 'redo' }) {
    if (editor.isDestroyed) return
    emptied = new Set()
    const restored = new Map(restoreAnchors(editor, step, threads()).map(update => [update.threadId, update]))
    const opposite = (step.type === 'undo' ? undoManager!.redoStack : undoManager!.undoStack).at(-1)
    const isInserted = (position: number) =>
      isAmong(opposite?.insertions, relativePositionAt(editor.state, position)?.item)
    const findRestored = createCopyFinder(
      beforeStep.doc,
      editor.state.doc,
      ({ from, to }) => isInserted(from) || isInserted(to - 1),
    )
    const updates = threads().flatMap(thread => {
      const { id: threadId } = thread
      const update = restored.get(threadId) ?? renewRestoredAnchor(editor, thread)
      const old = update?.anchor ?? thread.anchor
      const isLost = !hasContent(resolveParts(editor, old))
      const anchor = isLost && followCopy(editor, threadId, beforeStep, findRestored)
      if (!anchor) return update ?? []
      propagateAnchorRecord(undoManager!, threadId, old, anchor)
      return { threadId, anchor, anchorText: getAnchorQuote(editor, anchor) }
    })
    if (updates.length) reanchor(updates, step.type)
    // What the step brought back resolves again, in a document that looks the same.
    places.clear()
    locate()
  }

  editor.on('beforeTransaction', beforeTransaction)
  editor.on('transaction', afterTransaction)
  undoManager?.on('stack-item-popped', afterStep)
  locate()
  return {
    locate: () => locate(),
    end() {
      editor.off('beforeTransaction', beforeTransaction)
      editor.off('transaction', afterTransaction)
      undoManager?.off('stack-item-popped', afterStep)
    },
  }
}

const isUndoOrRedo = (transaction: Transaction): boolean =>
  transaction.getMeta(ySyncPluginKey)?.isUndoRedoOperation === true

/** The ranges of each part, as far as there is content in them. */
function resolveParts(editor: Editor, anchor: CommentAnchor): ResolvedRange[][] {
  const { doc } = editor.state
  const holdsSome = (range: ResolvedRange) => trimToLeaves(doc, range) !== null
  return partsOf(anchor).map(part => resolvePart(editor, anchor, part).filter(holdsSome))
}

const hasContent = (parts: readonly ResolvedRange[][]): boolean => parts.some(ranges => ranges.length)

function resolvePart(editor: Editor, anchor: CommentAnchor, part: AnchorPart): ResolvedRange[] {
  return resolveAnchorRanges(editor, anchor.parts ? { ...part, parts: [part] } : part)
}

const partsOf = (anchor: CommentAnchor): AnchorPart[] => anchor.parts ?? [anchor]

/**
 * Where a range of one document is in the next. Null when it touches a top-level block that differs between them, or the
 * block before or after: of two equal halves of a split block, y-tiptap may write either anew.
 */
function shiftUnchanged(before: Node, after: Node): Shift {
  let shift: Shift | undefined
  return range => {
    shift ??= findShift(before, after)
    return shift(range)
  }
}

type Shift = (range: ResolvedRange) => ResolvedRange | null

function findShift(before: Node, after: Node): Shift {
  const start = before === after ? null : before.content.findDiffStart(after.content)
  const end = before === after ? null : before.content.findDiffEnd(after.content)
  if (start === null || !end) return range => range
  const first = blockEdge(before, Math.min(start, end.a), -1)
  const last = blockEdge(before, Math.max(start, end.a), 1)
  const distance = after.content.size - before.content.size
  return range => {
    if (range.to < first) return range
    return range.from > last ? { from: range.from + distance, to: range.to + distance } : null
  }
}

/** The outer edge of the block before or after the one at the position. */
function blockEdge(doc: Node, position: number, side: 1 | -1): number {
  const $position = doc.resolve(position)
  const edge = $position.depth ? (side < 0 ? $position.before(1) : $position.after(1)) : position
  const beside = side < 0 ? doc.resolve(edge).nodeBefore : doc.resolve(edge).nodeAfter
  return edge + side * (beside?.nodeSize ?? 0)
}

/** Null when a part has no content, which may come back, or content that has changed. */
function shiftParts(
  parts: readonly ResolvedRange[][],
  shift: (range: ResolvedRange) => ResolvedRange | null,
): ResolvedRange[][] | null {
  const shifted = parts.map(ranges => ranges.map(shift))
  const isKnown = shifted.every(ranges => ranges.length > 0 && ranges.every(Boolean))
  return isKnown ? (shifted as ResolvedRange[][]) : null
}

/** The new anchor after the user's own edit; null while the old one still covers the same content. */
function followAnchor(
  editor: Editor,
  anchor: CommentAnchor,
  places: readonly ResolvedRange[][],
  follow: (range: ResolvedRange) => ResolvedRange[],
): CommentAnchor | null {
  const { doc } = editor.state
  const trim = (ranges: readonly ResolvedRange[]) => ranges.flatMap(range => trimToLeaves(doc, range) ?? [])
  let isChanged = false
  const parts = partsOf(anchor).flatMap((part, index) => {
    const expected = trim(places[index].flatMap(follow))
    if (!expected.length || isEqualJson(expected, trim(resolvePart(editor, anchor, part)))) return part
    isChanged = true
    return expected.map(({ from, to }) => createAnchorPart(editor, from, to, part) ?? part)
  })
  if (!isChanged) return null
  if (anchor.parts || parts.length > 1) return rebuildAnchorFromParts(editor, anchor, parts)
  const [{ from, to }] = parts
  return { ...anchor, from, to }
}

/** The new anchor of a thread on a copy of the words that it had in an older document. Null without a copy. */
function followCopy(
  editor: Editor,
  threadId: string,
  { doc, places }: Snapshot,
  findCopy: (words: ResolvedRange) => ContentCopy | null | undefined,
): CommentAnchor | null {
  const place = places.get(threadId)
  const ranges = place?.parts.flat().flatMap(range => trimToLeaves(doc, range) ?? [])
  if (!ranges?.length) return null
  const from = Math.min(...ranges.map(range => range.from))
  const copy = findCopy({ from, to: Math.max(...ranges.map(range => range.to)) })
  if (!copy) return null
  return followAnchor(editor, place!.anchor, place!.parts, range => {
    const { from, to } = trimToLeaves(doc, range)!
    return [{ from: copy.newPositionOf(from), to: copy.newPositionOf(to - 1) + 1 }]
  })
}
