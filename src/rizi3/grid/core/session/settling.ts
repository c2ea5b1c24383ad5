import type { UnitOutcome } from '../flush/unitOutcome.ts'
import type { WriteEnd } from '../rows/rowCoordinator.ts'
import { isMissingBefore } from '../rows/rowCoordinatorError.ts'
import { refusedWrite } from './refusedWrite.ts'
import type { SessionParts } from './sessionParts.ts'

/** How long an answer may wait for the changes before it, before they are asked for. */
const PATIENCE_MS = 1000

type DataOutcome = Exclude<UnitOutcome, { kind: 'transient' }>

/** Brings what the server answered into the durable table, the store and the history. */
export function createSettling(parts: SessionParts, catchUp: () => void) {
  const { options, store, journal, coordinator, tracked, recorder, views } = parts
  let patience: ReturnType<typeof setTimeout> | undefined
  /** Answers that came before the changes on which they build. */
  let early: DataOutcome[] = []

  /** Changes of rows and columns. */
  async function settleData(outcome: DataOutcome): Promise<void> {
    const { request, covers } = outcome.unit
    if (outcome.kind === 'ok' && request.kind.startsWith('row/')) {
      // Mostly the event was here first, and brought everything that the answer says.
      const queue = await journal.peek()
      if (!queue.some(entry => covers.includes(entry.opId))) return
    }
    const acknowledge = (end: WriteEnd) => coordinator.acknowledge(request, covers, end)
    try {
      await acknowledge(outcome)
    } catch (error) {
      if (!isMissingBefore(error)) throw error
      // Our own event, which may come any moment, settles the write; else reading the server's log does.
      early.push(outcome)
      await acknowledge({ kind: 'ok-needs-resync' })
      patience ??= setTimeout(() => {
        patience = undefined
        catchUp()
      }, PATIENCE_MS)
    }
  }

  async function settleView(outcome: UnitOutcome): Promise<void> {
    const { request, covers } = outcome.unit
    if (request.kind !== 'view/config' || outcome.kind === 'transient') return
    const isRefused = outcome.kind === 'terminal'
    if (isRefused) await views.reject(request.body)
    else if (!('skipped' in outcome && outcome.skipped)) await views.acknowledge(request.body)
    const entries = (await journal.listAll()).filter(entry => covers.includes(entry.opId))
    for (const id of entries.flatMap(entry => entry.receiptIds ?? [])) {
      await options.persistence.commandLog.update(options.tableId, `receipt:${id}`, receipt =>
        (receipt as { status?: string } | undefined)?.status === 'failed'
          ? receipt
          : { status: isRefused ? 'failed' : 'success' },
      )
    }
  }

  /** What these writes showed disappears. */
  function endWrites(opIds: readonly string[]) {
    for (const opId of opIds) {
      const write = tracked.end(opId, null)
      if (write) store.fail(write.seq)
    }
  }

  async function refuse({ unit, error }: Extract<UnitOutcome, { kind: 'terminal' }>) {
    const { request, covers } = unit
    endWrites(covers)
    covers.forEach(recorder.forget)
    if (request.kind === 'field/create') await parts.lost.refuseColumn(request, error)
    else options.onError?.(refusedWrite({ request, lastError: error }))
  }

  /** True when the write is settled in the queue, too. */
  async function settle(outcome: UnitOutcome): Promise<boolean> {
    const { request } = outcome.unit
    if (outcome.kind === 'transient') return false
    if (request.kind.startsWith('view/')) await settleView(outcome)
    else if (request.kind.startsWith('field/') && outcome.kind === 'terminal') await refuse(outcome)
    else {
      await settleData(outcome)
      if (request.kind === 'field/delete') await parts.lost.dropField(request.body.fieldId)
      return true
    }
    return false
  }

  return {
    async beforeUnitSettled(outcome: UnitOutcome): Promise<boolean> {
      try {
        return await settle(outcome)
      } finally {
        // Columns have no revisions: an answer may be older than what others did since, and it may be lost, or not stored.
        if (outcome.unit.request.kind.startsWith('field/')) catchUp()
      }
    },

    onUnitSettled({ unit, kind }: UnitOutcome): void {
      const { request, covers } = unit
      if (kind === 'ok' && request.kind === 'row/update-cells') options.onCellsCommitted?.()
      if (request.kind === 'view/config' && kind !== 'transient') endWrites(covers)
      parts.queueChanged()
    },

    /** The rows have what the server's log says: now they can take the answers that came too early. */
    async settleEarly(): Promise<void> {
      const outcomes = early
      early = []
      for (const outcome of outcomes) {
        const { request, covers } = outcome.unit
        await coordinator.acknowledge(request, covers, outcome).catch(error => {
          if (!isMissingBefore(error)) throw error
        })
      }
    },

    dispose: () => clearTimeout(patience),
  }
}
