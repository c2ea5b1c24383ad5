import type { OpJournal } from '../journal/opJournal.ts'
import { generateObjectId } from '../model/ids.ts'
import type { PartialViewWrite, ViewColumn } from '../model/view.ts'
import type { ManageView } from '../views/manageView.ts'
import { ViewCommandError } from '../views/viewErrors.ts'
import type { ActionContext } from './actionContext.ts'
import { createFieldActions, type FieldActionOptions } from './fieldActions.ts'
import { NO_HISTORY, type StepRecorder } from './historyRecorder.ts'
import type { HistoryStep, ReplayDirection } from './historyStep.ts'
import { replayStep } from './replayStep.ts'
import { createRowActions } from './rowActions.ts'
import { createWritePath, type WritePath, type WritePathOptions, writeTogether } from './writePath.ts'

interface WriteActionOptions
  extends Omit<ActionContext, 'path' | 'recorder' | 'newOpId'>,
    WritePathOptions,
    FieldActionOptions {
  journal: OpJournal
  newOpId?(): string
  recorder: StepRecorder
  /** False while the view's configuration can't be saved. */
  canSaveView?(viewId: string): boolean
  manageView?: ManageView
}

export interface WriteActions extends ReturnType<typeof singleActions> {
  /**
   * Makes what a function does one step of the history. The actions that it gets don't wait for the storage one by one: all
   * of their writes are stored together, and the batch resolves once they have lasted.
   */
  batch<Result>(label: string, work: (actions: WriteActions) => Promise<Result> | Result): Promise<Result>
  /** The same actions for what nobody did: undo passes over it. */
  readonly unrecorded: WriteActions
}

/** Everything that people can do to a table. Each change shows at once and returns once it has lasted on this device. */
export function createWriteActions(options: WriteActionOptions): WriteActions {
  return actionsOver(options, createWritePath(options))
}

function actionsOver(options: WriteActionOptions, path: WritePath): WriteActions {
  return {
    ...singleActions(options, path),
    async batch(label, work) {
      // The step is in the history as soon as it shows: somebody may undo it before it is stored.
      const { result, stored } = await options.store.together(() =>
        options.recorder.batch(label, recorder =>
          writeTogether(path, together => work(actionsOver({ ...options, recorder }, together))),
        ),
      )
      await stored
      return result
    },
    get unrecorded() {
      return actionsOver({ ...options, recorder: NO_HISTORY }, path)
    },
  }
}

function singleActions(options: WriteActionOptions, path: WritePath) {
  const { journal, clientId, newOpId = generateObjectId } = options
  const context: ActionContext = { ...options, newOpId, path }
  const rows = createRowActions(context)
  const fields = createFieldActions(context, options)

  async function saveView(write: Omit<PartialViewWrite, 'opId' | 'clientId'>, hostOpId?: string) {
    if (options.canSaveView?.(write.viewId) === false) throw new ViewCommandError('busy')
    const opId = hostOpId ?? newOpId()
    await path.write({
      opId,
      step: hostOpId ? 'view/config:native' : 'view/config',
      // The views show it themselves.
      patch: { kind: 'noop' },
      request: { kind: 'view/config', body: { ...write, opId, clientId } },
    })
  }

  return {
    updateCell: rows.updateCell,
    updateCells: rows.updateCells,
    addRow: rows.addRow,
    deleteRow: rows.deleteRow,
    moveRow: rows.moveRow,
    addField: fields.addField,
    updateField: fields.updateField,
    typeChangeBlocked: fields.typeChangeBlocked,
    convertFieldType: fields.convertFieldType,
    deleteField: fields.deleteField,
    restoreField: fields.restoreField,

    /** Saves a part of a view's configuration. The same host opId again is the host's retry and does nothing. */
    async saveViewConfig(
      write: Omit<PartialViewWrite, 'opId' | 'clientId'>,
      hostOpId?: string,
    ): Promise<void> {
      const isKnown = ({ opId, receiptIds }: { opId: string; receiptIds?: readonly string[] }) =>
        opId === hostOpId || receiptIds?.includes(hostOpId!)
      if (hostOpId && (await journal.listAll()).some(isKnown)) return
      await saveView(write, hostOpId)
    },

    async saveColumnOrder(viewId: string, columns: readonly ViewColumn[]): Promise<void> {
      const inOrder = [...columns].sort((a, b) => (a.order ?? 0) - (b.order ?? 0))
      const columnOrder = inOrder.map(column => column.fieldId)
      await saveView({ viewId, updateMask: ['columnOrder'], columnOrder })
    },

    /** Creates, copies, renames, deletes or reorders views at once. */
    manageView: ((...command) =>
      options.manageView?.(...command) ?? Promise.reject(new ViewCommandError('offline'))) as ManageView,

    replay: (step: HistoryStep, direction: ReplayDirection) =>
      replayStep(step, direction, context, rows, fields),
  }
}
