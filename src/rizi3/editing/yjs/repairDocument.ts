import { type ChangedRange, combineTransactionSteps, getChangedRanges } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Doc } from 'yjs'
import { awarenessStatesOf } from './sharedDocument.ts'

/** What a local change touched, for repairs that need not look further. */
export interface LocalChange {
  before: Node
  ranges: ChangedRange[]
}

/** Answers with the transaction that puts the document right, or null. Without `change` it looks everywhere. */
export type Repair = (state: EditorState, change?: LocalChange) => Transaction | null | undefined

/** How long each person present waits for those before them to make a repair, in ms. */
const TURN = 1000

interface Progress {
  /** Counts the changes that came from outside this editor. */
  foreign: number
  /** The latest of them was this person's own undo or redo. */
  isOwn: boolean
}

/**
 * A plugin that mends the document. After a local change the repair is part of that change, and one undo takes both
 * back. After a change of somebody else it must not be: it would stay out of the shared document until the next local
 * edit, and then everybody present would write a copy of it. So it follows later, on its own, and one person does it.
 */
export function repairDocument(name: string, repair: Repair): Plugin<Progress> {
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
      const repaired = repair(state, { before: before.doc, ranges: changedRanges(before.doc, changes) })
      return repaired?.docChanged ? inHistoryWith(changes[0], repaired) : null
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
        if (repaired?.docChanged) view.dispatch(repaired.setMeta('addToHistory', false))
      }

      lookLater(false)
      return {
        update(_view, before) {
          const progress = key.getState(view.state)!
          if (progress.foreign !== key.getState(before)?.foreign) lookLater(progress.isOwn)
          else if (looksWhenEditable && view.editable) lookLater(false)
        },
        destroy: () => clearTimeout(timer),
      }
    },
  })
}

/** Keeps an edit out of the history, or in it, when something is appended: the sync plugin goes by the last transaction. */
export function inHistoryWith(edit: Transaction, appended: Transaction): Transaction {
  const addToHistory = rootOf(edit).getMeta('addToHistory')
  return addToHistory === undefined ? appended : appended.setMeta('addToHistory', addToHistory)
}

function changedRanges(before: Node, changes: Transaction[]): ChangedRange[] {
  if (!hasManySteps(changes)) return getChangedRanges(combineTransactionSteps(before, changes))
  const after = changes.at(-1)!.doc
  const from = before.content.findDiffStart(after.content)
  if (from === null) return []
  const { a, b } = before.content.findDiffEnd(after.content)!
  const overlap = Math.max(0, from - Math.min(a, b))
  return [{ oldRange: { from, to: a + overlap }, newRange: { from, to: b + overlap } }]
}

/** Whether to tell the steps of a change apart takes longer than to look through all that lies between them. */
export function hasManySteps(changes: readonly Transaction[]): boolean {
  return changes.reduce((sum, { steps }) => sum + steps.length, 0) > 50
}

/**
 * Whether a transaction of the editor, or the one that another plugin appended it to, shows what changed in the shared
 * document: an edit of somebody else, or an undo.
 */
export function comesFromSharedDocument(transaction: Transaction): boolean {
  return rootOf(transaction).getMeta(ySyncPluginKey)?.isChangeOrigin === true
}

function rootOf(transaction: Transaction): Transaction {
  return transaction.getMeta('appendedTransaction') ?? transaction
}

/** The editor shows an empty paragraph of its own until the shared document has content. It must not be written there. */
export function isWaitingForContent(state: EditorState): boolean {
  return ySyncPluginKey.getState(state)?.type.length === 0
}

/** This person's place in the order in which those present make repairs, 0 when alone. */
function rankAmongPresent(state: EditorState): number {
  const shared: Doc | undefined = ySyncPluginKey.getState(state)?.doc
  return shared ? [...awarenessStatesOf(shared).keys()].filter(client => client < shared.clientID).length : 0
}
