/*
 * Takes over a page's unfinished writes, keeps them in memory as an ordered list of tasks and
 * offers them for upload one at a time. A handoff fills the list, `next` offers its head, and the
 * callback handed out with it removes that task, notes the outcome and renames ids in the tasks
 * behind it. What `hear` answers follows from the ack and the list: without an ack the page owns
 * the writes, with one the host does until the list is empty. Another handoff is accepted only
 * after a release has cleared the ack.
 */
import type { DispatchRecord } from '../flush/dispatchLedger.ts'
import { outboundRequest } from '../flush/gridApi.ts'
import { changesLeft, isCellWrite } from '../journal/cellWrites.ts'
import { remapRequestFieldId, remapRequestRowId } from '../journal/remapRequest.ts'
import type { ApiEnvelope } from '../model/answer.ts'
import { GRID_API, isTerminalCode } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { Confirmation } from '../recovery/hostSettlement.ts'
import type {
  HandoffAck,
  HostAnswer,
  RecoveryQuestions,
  RecoveryRequest,
} from '../recovery/recoverySource.ts'
import type { RecoveryState } from '../recovery/recoveryState.ts'

interface Task {
  opIds: readonly string[]
  request: GridRequest
}

/**
 * The host of one device, which takes over a table's writes when a page closes. It brings them to the server one by one,
 * reports them to the next page that asks, and gives the table back.
 */
export function createRecoveryOwner() {
  // Rises by one with each accepted handoff and each release: a handoff accepted at 0 makes it 1,
  // its release 2. A request that still carries an older number therefore fails the comparisons in
  // `hear`.
  let leaseEpoch = 0
  let ack: HandoffAck | undefined
  let tasks: Task[] = []
  let wireTableId = ''
  let confirmations: Confirmation[] = []

  function answer(taskKey: string | undefined): HostAnswer {
    const known = { taskKey, leaseEpoch }
    if (!ack) return { ...known, state: 'source-owned' }
    return tasks.length
      ? { ...known, state: 'host-owned', ack }
      : { ...known, state: 'settled', ack, confirmations }
  }

  function take(state: RecoveryState, handoffId: string) {
    leaseEpoch++
    confirmations = []
    tasks = tasksOf(state)
    const acceptedOpIds = state.wal.map(entry => entry.opId)
    ack = { owner: 'host', handoffId, snapshotId: handoffId, leaseEpoch, acceptedOpIds, durableRevision: 1 }
    // Blocked entries outside every planned request get no task. They are reported as cancelled at
    // once, so that each accepted op has an outcome by the time the list is empty.
    const planned = new Set(tasks.flatMap(task => task.opIds))
    const others = acceptedOpIds.filter(opId => !planned.has(opId))
    if (others.length) confirmations.push({ opIds: others, outcome: 'cancelled' })
  }

  return {
    hear(
      kind: RecoveryRequest,
      payload: Partial<RecoveryQuestions['handoff']> & { action?: string },
    ): HostAnswer {
      const { taskKey, handoffId, expectedLeaseEpoch, recoveryState } = payload
      if (typeof payload.tableId === 'string') wireTableId = payload.tableId
      // A repeated handoff with the same id skips this block and just hears the current state, so
      // its writes aren't queued twice.
      if (kind === 'handoff' && ack?.handoffId !== handoffId) {
        if (ack || expectedLeaseEpoch !== leaseEpoch) return { state: 'rejected', taskKey, leaseEpoch }
        take(recoveryState!, handoffId!)
      }
      // A release that comes too early or with another epoch changes nothing; the answer then
      // shows the state as it still is.
      const isReleased = payload.action === 'release' && ack?.handoffId === handoffId && !tasks.length
      if (isReleased && expectedLeaseEpoch === leaseEpoch) {
        ack = undefined
        leaseEpoch++
      }
      return answer(taskKey)
    },

    /** The next write to upload, which it stays until its answer is known. A table without a server id has to wait. */
    next() {
      const task = tasks[0]
      if (!task || !wireTableId) return undefined
      const { kind, body } = outboundRequest(task.request, wireTableId)
      return {
        url: GRID_API[kind as keyof typeof GRID_API],
        body,
        answered(answer: Pick<ApiEnvelope, 'code' | 'data'>) {
          // The task leaves the list before `confirm` runs, so ids are renamed only in requests
          // that are still to be sent.
          tasks = tasks.filter(each => each !== task)
          confirm(task, answer)
        },
      }
    },
    /** How many writes are left. */
    size: () => tasks.length,
  }

  function confirm({ opIds, request }: Task, { code, data }: Pick<ApiEnvelope, 'code' | 'data'>) {
    // An empty list as the answer to a cell update means that no row took the change. `null` isn't
    // an empty list and counts as success.
    const isRefused = isTerminalCode(code) || (isEmpty(data) && request.kind === 'row/update-cells')
    const { mapping } = mappingIn(request, data)
    confirmations.push({ opIds, outcome: isRefused ? 'cancelled' : 'success', ...(mapping && { mapping }) })
    if (!mapping) return
    const remap = mapping.kind === 'row' ? remapRequestRowId : remapRequestFieldId
    // Later requests may still name the id that the page gave. If a create sent as `a` is answered
    // with `b`, a queued update of `a` has to name `b` before `next` offers it.
    for (const each of tasks) each.request = remap(each.request, mapping.from, mapping.to)
  }
}

const isEmpty = (data: unknown) => Array.isArray(data) && !data.length

function mappingIn({ kind, body }: GridRequest, data: unknown): Pick<Confirmation, 'mapping'> {
  const made = (data ?? {}) as { rowId?: string; fieldId?: string }
  if (kind === 'row/create' && made.rowId)
    return { mapping: { kind: 'row', from: body.rowId, to: made.rowId } }
  if (kind === 'field/create' && made.fieldId)
    return { mapping: { kind: 'field', from: body.fieldId, to: made.fieldId } }
  return {}
}

/** What may have left is repeated exactly; the rest goes entry by entry, in the order of the queue. */
function tasksOf({ wal, dispatches }: RecoveryState): Task[] {
  const frozen = new Map<string, DispatchRecord & { lane: 'data' }>()
  for (const record of dispatches) {
    if (record.lane === 'data') for (const opId of record.covers) frozen.set(opId, record)
  }
  const done = new Set<unknown>()
  // A dispatched request stands where its first unblocked entry stood. With the queue a, b, c and
  // a record that covers a and c, the tasks are [a, c] and [b]; c adds nothing, because its record
  // is already done.
  return wal.flatMap((entry): Task | [] => {
    const record = frozen.get(entry.opId)
    if (entry.status === 'blocked' || (record && done.has(record))) return []
    done.add(record)
    return record
      ? {
          opIds: wal.filter(each => record.covers.includes(each.opId)).map(each => each.opId),
          request: record.unit.request,
        }
      : { opIds: [entry.opId], request: requestOf(entry) }
  })
}

function requestOf(entry: JournalEntry): GridRequest {
  // An attempt that wasn't rolled back is repeated as it was; otherwise a cell write sends only
  // the changes it has left.
  if (entry.cellAttempt && !entry.cellRolledBack) return entry.cellAttempt
  if (!isCellWrite(entry)) return entry.request
  return { ...entry.request, body: { ...entry.request.body, changes: changesLeft(entry) } }
}
