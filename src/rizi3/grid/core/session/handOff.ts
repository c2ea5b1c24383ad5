import { frozenRequests } from '../flush/dispatchLedger.ts'
import { mayHaveLeft } from '../journal/reviveQueue.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { NativeOutcome } from '../views/nativeOperations.ts'
import { type ExternalOp, planExternalMerge } from './externalMerge.ts'
import { isUnsent } from './sessionOptions.ts'
import type { SessionParts } from './sessionParts.ts'
import { toServerWireOp, type WireOp } from './wireOp.ts'

interface HandOffOptions {
  /** The native app keeps the order, so writes may follow the columns that they need. */
  ordered?: boolean
  /** The native app can change views, too. */
  viewManagement?: boolean
}

interface HandedOffQueue {
  ops: WireOp[]
  /** True when writes stay here; "provisional" for a table that the server doesn't know yet. */
  blocked: boolean | 'provisional'
}

/** Gives a table's writes to the upload queue of the native app, and takes back what became of them. */
export function createHandOff(
  parts: SessionParts,
  catchingUp: { isRunning(): boolean; catchUp(): Promise<unknown> },
  promote: () => Promise<boolean>,
) {
  const { options, journal, coordinator, drafts, views } = parts
  const { tableId, persistence } = options

  /** The server has these writes; reading its log shows what they did. */
  async function confirm(entries: readonly JournalEntry[]) {
    for (const { request, opId } of entries) {
      await coordinator.acknowledge(request, [opId], { kind: 'ok-needs-resync' })
    }
  }

  async function confirmViewWrites(entries: readonly JournalEntry[]) {
    for (const { request, receiptIds = [] } of entries) {
      if (request.kind !== 'view/config') continue
      await views.acknowledge(request.body)
      for (const id of receiptIds) {
        await persistence.commandLog.update(tableId, `receipt:${id}`, receipt =>
          (receipt as { status?: string } | undefined)?.status === 'failed' ? receipt : { status: 'success' },
        )
      }
    }
  }

  const markHandedOff = async (opIds: readonly string[]) => {
    for (const opId of opIds) await persistence.ops.update(tableId, opId, { status: 'handedOff' })
  }

  /** A write of the host's queue as the journal keeps it. */
  function adoptable(op: ExternalOp): JournalEntry[] {
    const { request, status, data: _data, ...others } = op
    if (!request) return []
    const unknown = {
      seq: 0,
      tableId,
      step: request.kind,
      patch: { kind: 'noop' as const },
      attempts: 0,
      clientId: options.clientId,
      createdAt: (options.now ?? Date.now)(),
    }
    const entry: JournalEntry = { ...unknown, ...others, request, status: 'pending' }
    if (status === 'blocked') return [{ ...entry, status }]
    if (status === 'handedOff') return [{ ...mayHaveLeft(entry), status }]
    return [status === 'failed' ? mayHaveLeft(entry) : entry]
  }

  return {
    async handOffQueue({
      ordered = false,
      viewManagement = false,
    }: HandOffOptions = {}): Promise<HandedOffQueue> {
      const isBusy = options.isSuspended?.() || catchingUp.isRunning()
      if (!parts.isActive() || options.recoverySource || isBusy) return { ops: [], blocked: true }
      if (options.wireTableId && !options.wireTableId()) return { ops: [], blocked: 'provisional' }
      if (!(await promote())) return { ops: [], blocked: true }
      const writes = (await journal.handOff({ ordered })).ops
      const viewOperations = viewManagement ? await drafts.handOff(ordered) : []
      const isLeft = (entry: JournalEntry) => isUnsent(entry) && entry.status !== 'handedOff'
      const blocked = (await journal.listAll()).some(isLeft)
      const ops = [...writes, ...viewOperations]
        .sort((a, b) => a.seq - b.seq)
        .map(entry => toServerWireOp(entry, options))
      return { ops, blocked }
    },

    /** Applies what the host's upload queue reports. */
    async settleExternal(outcomes: readonly NativeOutcome[]): Promise<void> {
      await drafts.settleExternal(outcomes)
      const succeeded = new Set(outcomes.filter(each => each.outcome === 'success').map(each => each.opId))
      const uploaded = (await journal.listAll()).filter(
        entry => entry.status === 'handedOff' && !entry.view && succeeded.has(entry.opId),
      )
      await confirmViewWrites(uploaded)
      const changes = uploaded.filter(entry => entry.request.kind !== 'view/config')
      await confirm(changes)
      const isConfirmed = new Set(changes.map(entry => entry.opId))
      await journal.settleExternal(outcomes.filter(each => !isConfirmed.has(each.opId)))
      await coordinator.read()
      parts.queueChanged()
      if (succeeded.size && parts.isOnline() && !catchingUp.isRunning()) void catchingUp.catchUp()
      else parts.requestFlush()
    },

    /** Brings the journal and the host's own queue together: either may know writes that the other lacks. */
    async mergeExternalQueue(): Promise<void> {
      const external = options.readExternalQueue?.() ?? []
      if (!external.length) return
      const viewState = external.find(op => op.viewState)?.viewState
      if (viewState && drafts.available) await drafts.restore(viewState)

      const uploadedViews = external.filter(op => op.status === 'uploaded' && op.view)
      if (uploadedViews.length) {
        const adopted = uploadedViews.flatMap(adoptable)
        if (adopted.length) await journal.adopt(adopted)
        await markHandedOff(uploadedViews.map(op => op.opId))
        await drafts.settleExternal(
          uploadedViews.map(({ opId, data }) => ({ opId, outcome: 'success', data })),
        )
      }

      const entries = new Map((await journal.listAll()).map(entry => [entry.opId, entry]))
      const plan = planExternalMerge([...entries.values()], external)
      const dropped = plan.drop.map(opId => entries.get(opId)!)
      const isData = ({ request }: Pick<ExternalOp, 'request'>) =>
        request && !request.kind.startsWith('view/')
      if (external.some(op => op.status === 'uploaded' && isData({ ...entries.get(op.opId), ...op }))) {
        await coordinator.invalidate('native-confirmation')
      }
      await confirm(dropped.filter(isData))
      await journal.settleSuccess(dropped.filter(entry => !isData(entry)).map(entry => entry.opId))

      const known = external.filter(op => entries.has(op.opId) && entries.get(op.opId)!.status !== 'blocked')
      await markHandedOff(known.filter(op => op.status === 'handedOff').map(op => op.opId))
      await journal.settleExternal(
        known.filter(op => op.status === 'failed').map(({ opId }) => ({ opId, outcome: 'failed' })),
      )
      if (plan.adopt.length) await journal.adopt(plan.adopt.flatMap(adoptable))
      options.onTrace?.('queue:external-merge', {
        宿主返回: external.length,
        已上传出队: plan.drop.length,
        接管: plan.adopt.length,
        缺请求体: plan.incomplete.length,
        列操作未接管: plan.structural.length,
      })
    },

    /** Takes over the writes that were made while this table was known by another key. Gives their number. */
    async adoptFrom(oldTableId: string | undefined): Promise<number> {
      if (!parts.isActive() || !oldTableId || oldTableId === tableId) return 0
      const [rows, entries] = await Promise.all([
        persistence.rows.listByTable(oldTableId).catch(() => []),
        persistence.ops.listByTable(oldTableId).catch(() => []),
      ])
      const tombstones = rows.filter(row => row.deleted).map(row => row.rowId)
      if (tombstones.length) {
        const some = tombstones.slice(0, 5).join(',')
        options.onTrace?.('queue:adopt-orphan:墓碑未搬', {
          旧键: oldTableId,
          新键: tableId,
          行: tombstones.length > 5 ? `${some}…(${tombstones.length})` : some,
          说明: '旧键下有已删除标记，新键不知情 —— 服务端快照一盖就会回来',
        })
      }
      if (!entries.length || !parts.isActive()) return 0
      const frozen = await frozenRequests(persistence, oldTableId, tableId)
      const { length } = await journal.adopt(entries, true, frozen)
      for (const { key } of frozen) await persistence.commandLog.remove(oldTableId, key)
      options.onTrace?.('queue:adopt-orphan', { 旧键: oldTableId, 新键: tableId, 数: length })
      return length
    },
  }
}
