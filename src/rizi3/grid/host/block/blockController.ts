import type { CommandProps, Editor } from '@tiptap/core'
import { redo as plainRedo, undo as plainUndo } from '@tiptap/pm/history'
import type { Node, Slice } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import type { UndoManager } from 'yjs'
import { GRID_GUARD_BYPASS_META } from '../../../blocks/actions/gridBlocks.ts'
import { undoWaitingCut } from '../../../blocks/actions/waitingCut.ts'
import { asOneUndoStep } from '../../../editing/yjs/asOneUndoStep.ts'
import { translate } from '../../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../../shell/services/hostToast.ts'
import type { DatabaseLifecycle } from './databaseLifecycle.ts'
import { keepRange } from './keepRange.ts'
import { replacementBetween, tableIdsIn } from './removedTables.ts'
import {
  isRemoval,
  runGridClipboardAction,
  sendUnsentEdits,
  type TableAction,
  type TableVerb,
  takeBackTables,
} from './tableServer.ts'

type HistoryDirection = 'undo' | 'redo'

/** The key of a table action in the metadata of its undo step. */
const TABLE_ACTION = 'gridTableAction'

export type GridBlockController = ReturnType<typeof createGridBlockController>

/**
 * Keeps the databases of a memo in step with their tables: whole tables are deleted, cut and brought back at the server
 * first, and the document follows, also in undo and redo. One such action runs at a time.
 */
export function createGridBlockController(editor: Editor, lifecycle: () => DatabaseLifecycle | undefined) {
  /** The action that runs. */
  let running: Promise<void> | undefined
  let isHistoryPending = false
  let isApplying = false

  const undoManager = (): UndoManager | undefined => yUndoPluginKey.getState(editor.state)?.undoManager

  function tell(error?: unknown) {
    if (error) console.warn('[grid] table action', error)
    showHostToast(translate('common.operation.failed.label'), ToastType.ERROR)
  }

  /** Reserves the editor's tables; nothing while another action runs. */
  function begin(): (() => void) | undefined {
    if (running) return undefined
    let end = () => {}
    running = new Promise(resolve => {
      end = resolve
    })
    return () => {
      running = undefined
      end()
    }
  }

  /** As `begin`, once no other action runs. */
  async function beginLater(): Promise<() => void> {
    while (running) await running
    return begin()!
  }

  function applying<Result>(apply: () => Result): Result {
    isApplying = true
    try {
      return apply()
    } finally {
      isApplying = false
    }
  }

  /** Makes a change an undo step of its own, which knows what it did to tables. */
  function applyStep(action: TableAction, apply: () => void) {
    const topStep = () => undoManager()?.undoStack.at(-1)
    const before = topStep()
    asOneUndoStep(editor, apply)
    // Where somebody else has removed the same block meanwhile, there is no step.
    if (topStep() !== before) topStep()?.meta.set(TABLE_ACTION, action)
  }

  const dispatch = (transaction: Transaction) =>
    editor.view.dispatch(transaction.setMeta(GRID_GUARD_BYPASS_META, true))

  /**
   * Does something to tables at the server, then to the document. What can't be applied to the document any more is taken
   * back at the server.
   */
  async function carryOut(
    verb: TableVerb,
    action: TableAction,
    /** False when the document has changed too much. */
    apply: () => boolean,
  ): Promise<boolean> {
    const { tableIds } = action
    const isGone = isRemoval(verb, action)
    // Later writes of a table that is gone are refused, and it would come back without them.
    if (isGone) await sendUnsentEdits(tableIds)
    const protection = await lifecycle()?.prepare(tableIds, isGone ? 'deleted' : 'active')
    try {
      await runGridClipboardAction(verb, action)
    } catch (error) {
      inBackground(protection?.cancel())
      throw error
    }
    const isDone = applying(apply)
    const isStillShown = isGone && tableIds.some(id => tableIdsIn(editor.state.doc).includes(id))
    if (!isDone || isStillShown) {
      inBackground(protection?.cancel())
      await takeBackTables(verb, action).catch(tell)
      return false
    }
    inBackground(protection?.commit())
    return true
  }

  /** Deletes tables, then what a refused transaction would have deleted, wherever that is by then. */
  async function remove(tableIds: readonly string[], refused: Transaction): Promise<void> {
    const end = begin()
    if (!end) return
    const deletion = keepDeletion(refused)
    const action: TableAction = { action: 'DELETE', tableIds }
    try {
      await carryOut('delete', action, () => {
        if (editor.isDestroyed) return false
        applyStep(action, () => dispatch(deletion() ?? withoutTables(tableIds)))
        return true
      })
    } catch (error) {
      tell(error)
    } finally {
      end()
    }
  }

  /** Makes the same change later, as long as what it covered is unchanged. */
  function keepDeletion({ before, doc }: Transaction): () => Transaction | null {
    const change = replacementBetween(before, doc)!
    const rangeNow = keepRange(editor, change)
    return () => {
      const range = rangeNow()
      return range && editor.state.tr.replace(range.from, range.to, change.content).scrollIntoView()
    }
  }

  function withoutTables(tableIds: readonly string[]): Transaction {
    const { tr, doc } = editor.state
    const places: [number, Node][] = []
    doc.descendants((node, position) => {
      if (node.type.name === 'gridTable' && tableIds.includes(node.attrs.tableId))
        places.push([position, node])
    })
    for (const [position, node] of places.reverse()) tr.delete(position, position + node.nodeSize)
    return tr
  }

  /** Cuts the tables of a slice, then the slice with `apply`. Answers whether that was done. */
  async function cut(slice: Slice, isStillValid: () => boolean, apply: () => void): Promise<boolean> {
    const end = begin()
    if (!end) return false
    const cutIds = tableIdsIn(slice.content)
    const shown = tableIdsIn(editor.state.doc)
    const count = (ids: readonly string[], id: string) => ids.filter(each => each === id).length
    const tableIds = [...new Set(cutIds)].filter(id => count(shown, id) <= count(cutIds, id))
    const action: TableAction = { action: 'CUT', tableIds }
    try {
      return await carryOut('cut', action, () => {
        if (editor.isDestroyed || !isStillValid()) return false
        applyStep(action, apply)
        return true
      })
    } catch (error) {
      tell(error)
      return false
    } finally {
      end()
    }
  }

  function travel(manager: UndoManager, direction: HistoryDirection) {
    const [stack] = stacksOf(manager, direction)
    const action: TableAction | undefined = stack.at(-1)!.meta.get(TABLE_ACTION)
    if (action) void travelWithTables(manager, direction, action)
    // Where others have replaced all of a step, nothing happens: the one before may stand out of sight.
    else manager[direction]()
  }

  /** False when nothing was changed. */
  function travelOneStep(manager: UndoManager, direction: HistoryDirection, action: TableAction): boolean {
    const [, opposite] = stacksOf(manager, direction)
    const last = opposite.at(-1)
    manager[direction]()
    const step = opposite.at(-1)
    if (step === last) return false
    step!.meta.set(TABLE_ACTION, action)
    return true
  }

  async function travelWithTables(manager: UndoManager, direction: HistoryDirection, action: TableAction) {
    const end = begin()
    if (!end) return
    isHistoryPending = true
    // The step may be all that is left of the table in this memo, or others may show it, too.
    const shown = tableIdsIn(editor.state.doc)
    const isShownTwice = (id: string) => shown.indexOf(id) !== shown.lastIndexOf(id)
    const isFree = (id: string) => !isRemoval(direction, action) || !isShownTwice(id)
    const tableIds = action.tableIds.filter(isFree)
    try {
      const verb = direction === 'redo' && action.action === 'DELETE' ? 'delete' : direction
      await carryOut(verb, { ...action, tableIds }, () => travelOneStep(manager, direction, action))
    } catch (error) {
      tell(error)
    } finally {
      isHistoryPending = false
      end()
    }
  }

  return {
    begin,
    beginLater,
    remove,
    cut,
    isBusy: () => running !== undefined,
    /** While the server is asked, no edit may come between an undo and what it takes back. */
    isHistoryPending: () => isHistoryPending && !isApplying,
    isApplying: () => isApplying,
    applyStep,
    dispatch,

    /** The editor's undo and redo. */
    history(direction: HistoryDirection, { state, dispatch, tr }: CommandProps): boolean {
      if (direction === 'undo' && dispatch && undoWaitingCut(editor)) return true
      const manager = undoManager()
      if (!manager) return (direction === 'undo' ? plainUndo : plainRedo)(state, dispatch)
      tr.setMeta('preventDispatch', true)
      if (!stacksOf(manager, direction)[0].length || running) return false
      if (dispatch) travel(manager, direction)
      return true
    },
  }
}

/** Tells the host how a change has ended. The document is free meanwhile, even when the host never answers. */
function inBackground(telling: Promise<void> | undefined) {
  telling?.catch(error => console.warn('[databaseLifecycle]', error))
}

/** The stack that a direction takes from, and the one that it fills. */
function stacksOf({ undoStack, redoStack }: UndoManager, direction: HistoryDirection) {
  return direction === 'undo' ? [undoStack, redoStack] : [redoStack, undoStack]
}
