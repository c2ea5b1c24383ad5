import { type ChangedRange, getChangedRanges, type Range } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Mapping, type Transform } from '@tiptap/pm/transform'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Doc } from 'yjs'
import { awarenessStatesOf } from './sharedDocument.ts'

/** The ranges that a local change touched: a repair need not look further. */
export interface LocalChange {
  before: Node
  ranges: ChangedRange[]
  /** Only letters were typed or deleted. */
  isText: boolean
  /** It is itself a repair after a remote change. */
  isRepair: boolean
}

/**
 * Returns the transaction that repairs the document, or null. Without `change` it checks the whole document, and may leave
 * a repair to another client: after 'later' it is asked again.
 */
export type Repair = (state: EditorState, change?: LocalChange) => Transaction | 'later' | null | undefined

/** How long each client present waits for those with lower client ids to make a repair, in ms. */
const TURN = 1000

interface Progress {
  /** Counts the transactions that came from the Y.Doc. */
  foreign: number
  /** The latest of them was this user's own undo or redo. */
  isOwn: boolean
}

/**
 * A plugin that repairs the document. After a local change the repair is appended to it, and one undo reverts both. After
 * a remote change it must not be appended: y-tiptap writes nothing back for a transaction of its own, so the repair would
 * stay out of the Y.Doc until the next local edit, and then every client would write a copy of it. There it is dispatched
 * later, on its own, and by one client; at once only if it `isUrgent`, as what this client alone can answer. The user's own
 * undo is repaired at once, unless it `waitsAfterUndo` for what other clients answer. Letters that the user types or deletes
 * are no reason to repair anything but what `looksAtText`.
 */
export function repairDocument(
  name: string,
  repair: Repair,
  { waitsAfterUndo = false, looksAtText = false, isUrgent = false } = {},
): Plugin<Progress> {
  const key = new PluginKey<Progress>(name)
  return new Plugin<Progress>({
    key,
    state: {
      init: () => ({ foreign: 0, isOwn: false }),
      apply(transaction, progress) {
        const sync = transaction.getMeta(ySyncPluginKey)
        if (!sync?.isChangeOrigin || !transaction.docChanged) return progress
        return { foreign: progress.foreign + 1, isOwn: sync.isUndoRedoOperation === true }
      },
    },
    appendTransaction(transactions, before, state) {
      const changes = transactions.filter(transaction => transaction.docChanged)
      if (!changes.length || changes.some(comesFromSharedDocument)) return null
      const change = lookOnce(before.doc, changes)
      if (change.isText && !looksAtText) return null
      const repaired = repair(state, {
        before: before.doc,
        ranges: change.ranges,
        isText: change.isText,
        isRepair: rootOf(changes[0]).getMeta('repairs') === true,
      })
      return isChange(repaired) ? inHistoryWith(changes[0], repaired) : null
    },
    view(view) {
      let timer: ReturnType<typeof setTimeout> | undefined
      let looksWhenEditable = false

      function lookLater(isOwn: boolean) {
        if (isOwn) clearTimeout(timer)
        else if (timer) return
        timer = setTimeout(look, isOwn ? 0 : TURN * (1 + rankAmongPresent(view.state)))
      }

      function look() {
        timer = undefined
        if (view.composing) return lookLater(false)
        looksWhenEditable = !view.editable
        if (!view.editable || isWaitingForContent(view.state)) return
        const repaired = repair(view.state)
        if (isChange(repaired))
          view.dispatch(repaired.setMeta('addToHistory', false).setMeta('repairs', true))
        if (repaired === 'later' || isChange(repaired)) lookLater(false)
      }

      lookLater(isUrgent)
      return {
        update(_view, before) {
          const progress = key.getState(view.state)!
          if (progress.foreign !== key.getState(before)?.foreign)
            lookLater(isUrgent || (progress.isOwn && !waitsAfterUndo))
          else if (looksWhenEditable && view.editable) lookLater(false)
        },
        destroy: () => clearTimeout(timer),
      }
    },
  })
}

/** By the last of the transactions. */
const known = new WeakMap<Transaction, { count: number; ranges: ChangedRange[]; isText: boolean }>()

/** Each repair asks the same of a change, and each answer goes through a long memo. */
function lookOnce(before: Node, changes: readonly Transaction[]) {
  const last = changes.at(-1)!
  let change = known.get(last)
  if (change?.count !== changes.length) {
    const ranges = changedRanges(before, changes)
    const isText = ranges.every(
      ({ oldRange, newRange }) => isTextIn(before, oldRange) && isTextIn(last.doc, newRange),
    )
    change = { count: changes.length, ranges, isText }
    known.set(last, change)
  }
  return change
}

function isTextIn(doc: Node, { from, to }: Range): boolean {
  const $from = doc.resolve(from)
  if (!$from.parent.inlineContent || to > $from.end()) return false
  let isText = true
  $from.parent.nodesBetween(from - $from.start(), to - $from.start(), node => {
    isText &&= node.isText
  })
  return isText
}

/** `changedRanges` for plugins that are asked one after the other about the same change. */
export const rangesOnce = (before: Node, changes: readonly Transaction[]) => lookOnce(before, changes).ranges

function isChange(repaired: ReturnType<Repair>): repaired is Transaction {
  return typeof repaired === 'object' && repaired?.docChanged === true
}

/** Gives an appended transaction the "addToHistory" of the edit: y-tiptap goes by the last transaction. */
export function inHistoryWith(edit: Transaction, appended: Transaction): Transaction {
  const addToHistory = rootOf(edit).getMeta('addToHistory')
  return addToHistory === undefined ? appended : appended.setMeta('addToHistory', addToHistory)
}

/** The ranges that transactions changed, in the document before the first and after the last. */
export function changedRanges(before: Node, changes: readonly Transaction[]): ChangedRange[] {
  if (!hasManySteps(changes)) {
    const steps = changes.flatMap(change => change.steps)
    const mapping = new Mapping(changes.flatMap(change => change.mapping.maps))
    // Nothing else of a Transform is read. Making a real one takes all steps once more, each through the whole memo.
    return getChangedRanges({ steps, mapping } as unknown as Transform)
  }
  const after = changes.at(-1)!.doc
  const from = before.content.findDiffStart(after.content)
  if (from === null) return []
  const { a, b } = before.content.findDiffEnd(after.content)!
  const overlap = Math.max(0, from - Math.min(a, b))
  return [{ oldRange: { from, to: a + overlap }, newRange: { from, to: b + overlap } }]
}

/** Whether it takes longer to map the steps one by one than to check everything between the first and the last. */
export function hasManySteps(changes: readonly Transaction[]): boolean {
  return changes.reduce((sum, { steps }) => sum + steps.length, 0) > 50
}

/**
 * Whether a transaction, or the one that it was appended to, applies a change of the Y.Doc: a remote edit, or an undo or
 * redo.
 */
export function comesFromSharedDocument(transaction: Transaction): boolean {
  return rootOf(transaction).getMeta(ySyncPluginKey)?.isChangeOrigin === true
}

function rootOf(transaction: Transaction): Transaction {
  return transaction.getMeta('appendedTransaction') ?? transaction
}

/** Until the Y.Doc has content, the editor shows an empty paragraph of its own, which must not be written there. */
export function isWaitingForContent(state: EditorState): boolean {
  return ySyncPluginKey.getState(state)?.type.length === 0
}

/** How many of the clients present have a lower client id. */
function rankAmongPresent(state: EditorState): number {
  const shared: Doc | undefined = ySyncPluginKey.getState(state)?.doc
  return shared ? [...awarenessStatesOf(shared).keys()].filter(client => client < shared.clientID).length : 0
}
