import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { isSameList } from '../../../../common/isSameList.ts'
import { lastPlace, QUEUE_COUNTER, readCounter } from '../journal/queueCounter.ts'
import { renameInView } from '../journal/remapRequest.ts'
import { restoresField } from '../journal/removals.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridView } from '../model/view.ts'
import {
  type StoredViewWork,
  VIEW_WORK_STATE,
  type ViewIntent,
  type ViewOperation,
  type ViewOperationError,
  type ViewOperationResult,
  type ViewTarget,
  type ViewWorkState,
} from '../model/viewIntent.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import { admitOperation, cancel, makeRetriesDue } from './admitOperation.ts'
import { viewDraftIntentKey } from './configChanges.ts'
import { ensureDraft, type ViewBase } from './draftViews.ts'
import { dropField, failOperation, finish, isRecoveredCreate, mapDraft } from './settleOperation.ts'
import { isViewTarget, validateViewIntent } from './validateViewIntent.ts'
import { ViewDraftError } from './viewErrors.ts'
import {
  entryOf,
  findDraft,
  isLive,
  isRefused,
  makesView,
  readViewWork,
  resolveTarget,
  storedViewWork,
  storeViewWork,
  type ViewWork,
  viewKey,
} from './viewWork.ts'

export interface DraftWorkspaceOptions {
  tableId: string
  persistence: GridPersistence
  newId(): string
  clientId?: string
  /** Whether this page may change the table's views now. */
  isAllowed(): boolean
  /** Whether answers still concern this page. */
  isCurrent?(): boolean
  now?(): number
}

export interface AdmissionResult {
  kind: 'accepted' | 'replayed'
  operation: ViewOperation
  state: ViewWorkState
}

export type ViewDraftWorkspace = ReturnType<typeof createViewDraftWorkspace>

/**
 * The durable work on a table's views, also while the server is out of reach: intents become operations, which wait in the
 * table's queue among its other writes. Every member is one step of the storage, so pages of an account can share it.
 */
export function createViewDraftWorkspace(options: DraftWorkspaceOptions) {
  const { tableId, persistence, newId, clientId = 'view-client', now = Date.now } = options
  const anyone = () => true
  const writer = options.isAllowed
  const settlement = options.isCurrent ?? options.isAllowed

  async function change<Result>(
    isAllowed: () => boolean,
    apply: (work: ViewWork, queue: readonly JournalEntry[]) => Result,
  ): Promise<Result> {
    if (!persistence.durable) throw new ViewDraftError('STORAGE_UNAVAILABLE')
    return persistence.tableTransaction(
      tableId,
      ({ ops, commands }) => {
        if (!isAllowed()) throw new ViewDraftError('PERMISSION_DENIED')
        const stored = commands.get(VIEW_WORK_STATE)
        const work = readViewWork(tableId, stored, ops)
        const known = new Set(work.operations)
        const counter = readCounter(commands)
        let last = Math.max(lastPlace(ops, counter), ...work.operations.map(each => each.sequence))
        const result = apply(work, ops)
        for (const operation of work.operations) if (!known.has(operation)) operation.sequence = ++last

        const entries = new Map(ops.filter(entry => entry.view).map(entry => [entry.opId, entry]))
        const live = work.operations
          .filter(isLive)
          .map(operation => entryOf(operation, work, entries.get(operation.writeId), clientId))
        const queue = [...ops.filter(entry => !entry.view), ...live].sort((a, b) => a.seq - b.seq)
        const value = storeViewWork(work, now())
        return {
          ...(!isSameList(queue, ops) && { ops: queue }),
          commands: new Map<string, unknown>([
            [VIEW_WORK_STATE, isEqualJson(stored, value) ? stored : value],
            ...(last > counter.seq ? [[QUEUE_COUNTER, { ...counter, seq: last }] as const] : []),
          ]),
          result: structuredClone(result),
        }
      },
      { strict: true },
    )
  }

  function read<Result>(look: (work: ViewWork) => Result): Promise<Result> {
    if (!persistence.durable) return Promise.reject(new ViewDraftError('STORAGE_UNAVAILABLE'))
    return persistence.tableTransaction(tableId, ({ ops, commands }) => ({
      result: look(readViewWork(tableId, commands.get(VIEW_WORK_STATE), ops)),
    }))
  }

  /** Changes one operation, which both of its ids have to name. */
  function changeOperation<Result>(
    isAllowed: () => boolean,
    operationId: string,
    writeId: string,
    apply: (operation: ViewOperation, work: ViewWork) => Result,
  ): Promise<Result> {
    return change(isAllowed, work => {
      const operation = work.operations.find(each => each.operationId === operationId)
      if (operation?.writeId !== writeId) throw new ViewDraftError('OPERATION_CONFLICT')
      return apply(operation, work)
    })
  }

  return {
    read: (): Promise<ViewWorkState> => read(work => work),

    /** The stored form. It travels with operations that the native app takes over. */
    exportState: (): Promise<StoredViewWork> => read(work => storeViewWork(work, now())),

    /** Takes an exported form over, unless the table has a state of its own. */
    async restore(exported: unknown): Promise<void> {
      const value = storedViewWork(tableId, exported)
      await persistence.commandLog.update(tableId, VIEW_WORK_STATE, stored => stored ?? value)
    },

    /** Queues an intent. The same operation id again gives the first admission's operation. */
    async admit(
      { operationId, intent, sourceKey }: { operationId: string; intent: ViewIntent; sourceKey?: string },
      base: ViewBase,
    ): Promise<AdmissionResult> {
      if (typeof operationId !== 'string' || !operationId) throw new ViewDraftError('INVALID_INTENT')
      validateViewIntent(intent)
      const intentKey = sourceKey ?? viewDraftIntentKey(intent)
      const copies = structuredClone({ intent, base })
      return change(writer, work => {
        const { intent, base } = structuredClone(copies)
        const result = admitOperation(work, { operationId, intent, intentKey }, base, { newId, now: now() })
        return { ...result, state: work }
      })
    },

    /** Notes that a send begins. Refused while something else has to happen first; null when a newer change took its place. */
    markDispatched: (operationId: string, writeId: string): Promise<ViewOperation | null> =>
      changeOperation(writer, operationId, writeId, (operation, work) => {
        if (operation.state === 'cancelled') return null
        if (!isLive(operation) || isRefused(operation) || operation.delivery)
          throw new ViewDraftError('OPERATION_STATE')
        if (!hasDependencies(work, operation)) throw new ViewDraftError('DEPENDENCY_PENDING')
        operation.dispatched = true
        operation.attempts++
        operation.state = 'pending'
        delete operation.error
        work.stateVersion++
        return operation
      }),

    /** Marks operations for the native app's queue and names them; none while a page may be running one. */
    handOff: (all = false, writeIds?: readonly string[]): Promise<string[]> =>
      change(writer, work => {
        if (work.lease && work.lease.expiresAt > now()) return []
        const chosen = work.operations.filter(
          operation =>
            operation.state === 'pending' &&
            !operation.delivery &&
            (!writeIds || writeIds.includes(operation.writeId)) &&
            (all || hasDependencies(work, operation)),
        )
        for (const operation of chosen) {
          operation.dispatched = true
          operation.delivery = 'handedOff'
        }
        return chosen.map(operation => operation.writeId)
      }),

    /** Lets operations be sent at once that wait for their next attempt, or that were refused for a view. */
    retry: (refusedOf?: ViewTarget): Promise<ViewWorkState> =>
      change(writer, work => {
        const key = refusedOf && viewKey(work, refusedOf)
        for (const operation of work.operations.filter(isRefused)) {
          if (viewKey(work, operation.target) === key)
            operation.error = { ...operation.error!, retryable: true }
        }
        makeRetriesDue(work)
        return work
      }),

    /** Lets one page run operations until a time; it renews by acquiring again. False while another page does. */
    acquireLease: (owner: string, expiresAt: number): Promise<boolean> =>
      change(writer, work => {
        const { lease } = work
        if (lease && lease.owner !== owner && lease.expiresAt > now()) return false
        work.lease = { owner, expiresAt }
        return true
      }),

    releaseLease: (owner: string): Promise<true> =>
      change(anyone, work => {
        if (work.lease?.owner === owner) delete work.lease
        return true
      }),

    /** Remembers the view that is shown. */
    select: (target: ViewTarget, base: ViewBase): Promise<ViewWorkState> =>
      change(writer, work => {
        assertTarget(target)
        ensureDraft(work, target, base)
        work.active = { ...target }
        work.stateVersion++
        return work
      }),

    async resolve(target: ViewTarget): Promise<ViewTarget> {
      assertTarget(target)
      return read(work => ({ ...resolveTarget(work, target) }))
    },

    /** The server has done it. A new view comes with its id there. */
    confirm: (operationId: string, writeId: string, viewId?: string): Promise<ViewWorkState> =>
      changeOperation(settlement, operationId, writeId, (operation, work) => {
        const { state, dispatched } = operation
        if (state === 'cancelled' || (state !== 'confirmed' && !dispatched))
          throw new ViewDraftError('OPERATION_STATE')
        if (makesView(operation.intent)) mapDraft(work, operation, viewId)
        else if (viewId !== undefined) throw new ViewDraftError('INVALID_INTENT')
        if (state !== 'confirmed') finish(work, operation)
        return work
      }),

    /** Recognises a view that was made offline among those of the server. False when it may be another one. */
    confirmRecoveredCreate: (operationId: string, writeId: string, view: GridView): Promise<boolean> =>
      changeOperation(settlement, operationId, writeId, (operation, work) => {
        if (!isRecoveredCreate(work, operation, view)) return false
        operation.dispatched = true
        operation.result = { view }
        mapDraft(work, operation, view.viewId)
        finish(work, operation)
        return true
      }),

    fail: (operationId: string, writeId: string, error: ViewOperationError): Promise<ViewWorkState> =>
      changeOperation(settlement, operationId, writeId, (operation, work) => {
        if (isLive(operation)) failOperation(work, operation, error)
        return work
      }),

    /** Keeps the server's answer, so that the command isn't sent again when only its consequences failed. */
    recordResult: (
      operationId: string,
      writeId: string,
      result: ViewOperationResult,
    ): Promise<ViewWorkState> =>
      changeOperation(settlement, operationId, writeId, (operation, work) => {
        operation.result = structuredClone(result)
        return work
      }),

    /** Somebody deleted a view: whatever else should have happened to it won't. */
    cancelDeleted: (viewId: string): Promise<ViewWorkState> =>
      change(settlement, work => {
        const key = viewKey(work, { viewId })
        for (const operation of work.operations) {
          const { kind } = operation.intent
          if (
            isLive(operation) &&
            kind !== 'delete' &&
            kind !== 'reorder' &&
            viewKey(work, operation.target) === key
          ) {
            cancel(operation)
          }
        }
        const draft = findDraft(work, { viewId })
        if (draft) draft.hidden = true
        work.stateVersion++
        return work
      }),

    /** Somebody deleted a field: the changes that wait go on without it, unless it is about to come back. */
    rejectField: (fieldId: string): Promise<ViewWorkState> =>
      change(settlement, (work, queue) => {
        if (queue.some(entry => restoresField(entry, fieldId))) return work
        for (const operation of work.operations.filter(isLive)) dropField(work, operation, fieldId)
        work.stateVersion++
        return work
      }),

    /** A field got its server id. */
    remapFieldId: (from: string, to: string): Promise<ViewWorkState> =>
      change(settlement, work => {
        const rename = <Part>(part: Part) => renameInView(part, id => (id === from ? to : id)) as Part
        for (const view of work.views) {
          view.config = rename(view.config)
          view.columns = rename(view.columns)
        }
        for (const operation of work.operations) {
          if (isLive(operation) && operation.intent.kind === 'saveConfig') {
            operation.intent = rename(operation.intent)
          }
        }
        return work
      }),
  }
}

function assertTarget(target: unknown): asserts target is ViewTarget {
  if (!isViewTarget(target)) throw new ViewDraftError('INVALID_INTENT')
}

function hasDependencies(work: ViewWork, { dependencies }: ViewOperation): boolean {
  return dependencies.every(id =>
    work.operations.some(each => each.operationId === id && each.state === 'confirmed'),
  )
}
