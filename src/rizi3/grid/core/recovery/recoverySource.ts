import { randomId } from '../../../../common/randomId.ts'
import type { GridSession } from '../session/gridSession.ts'
import { type HostQueue, toHostQueueOps } from '../session/hostQueue.ts'
import type { Freeze } from '../session/recovery.ts'
import type { AttachedSource } from '../session/runtimeHooks.ts'
import { isUnsent } from '../session/sessionOptions.ts'
import { toWireOp } from '../session/wireOp.ts'
import { applyHostSettlement, type Confirmation } from './hostSettlement.ts'
import { buildRecoveryState, type RecoveryState } from './recoveryState.ts'

/** The memo that the page shows to a host which goes on working when the page is gone. */
export interface OfflineBinding {
  scope: string
  memoId: string
  localId: string
}

/** A table's writes, as the page names them to the host. */
interface AskedTable extends OfflineBinding {
  localTableId: string
  /** The same for these writes on every page of the device. */
  taskKey: string
  /** One page that has the table open. */
  editorSessionId: string
  /** The server's id; null for a table that the server doesn't know yet. */
  tableId: string | null
}

interface HandoffNames {
  handoffId: string
  snapshotId: string
  expectedLeaseEpoch?: number
}

/** What the page asks the host about who brings a table's writes to the server. */
export interface RecoveryQuestions {
  state: AskedTable &
    (
      | { action: 'open' }
      | ({ action: 'status' } & HandoffNames)
      | { action: 'release'; handoffId: string; expectedLeaseEpoch: number }
    )
  /** The writes come as in "editor.grid.queue", and whole in `recoveryState`. */
  handoff: AskedTable & HandoffNames & HostQueue & { recoveryState: RecoveryState }
}

export type RecoveryRequest = keyof RecoveryQuestions

/** What the host says of a table's writes. Anything unusable counts as "unknown". */
export interface HostAnswer {
  state: 'unknown' | 'source-owned' | 'host-owned' | 'settled' | 'rejected'
  taskKey?: string
  leaseEpoch?: number
  ack?: HandoffAck
  confirmations?: readonly Confirmation[]
}

export interface HandoffAck {
  owner: 'host'
  handoffId: string
  snapshotId: string
  leaseEpoch: number
  acceptedOpIds: readonly string[]
  durableRevision: number
}

interface RecoverySourceOptions {
  localTableId: string
  binding: OfflineBinding
  /** Whether the page still has this binding. */
  isBound(): boolean
  /** Asks the host. Never rejects. */
  ask<Request extends RecoveryRequest>(
    request: Request,
    payload: RecoveryQuestions[Request],
  ): Promise<HostAnswer>
  /** Absent on pages served over plain http. Such a page sends for itself, and hands nothing over. */
  locks?: Pick<LockManager, 'request'>
  isOnline(): boolean
  /** Completes what is being typed; false when that isn't possible. */
  finishEdits(session: GridSession): boolean
  onEnd?(): void
}

export type GridRecoverySource = AttachedSource & {
  readonly binding: OfflineBinding
  /** Gives the table's unsent writes to the host. Answers whether they are safe there, or there are none. */
  close(): Promise<boolean>
}

interface HandOver {
  id: string
  state: RecoveryState
  freeze: Freeze
}

const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 60_000
const READY_MS = 1400

/** The host knows a table's writes by this key, however often the page is opened. */
const taskKeyOf = (scope: string, localTableId: string) => JSON.stringify([scope, localTableId])

/**
 * One page's part in the question who brings a table's writes to the server: one of the open pages, or the host. A page
 * owns them while it has the table's lock and the host agrees. While it doesn't, it asks again, each time after a longer
 * pause.
 */
export function createRecoverySource(options: RecoverySourceOptions): GridRecoverySource {
  const { localTableId, binding, locks, isOnline } = options
  const taskKey = taskKeyOf(binding.scope, localTableId)
  const identity = { ...binding, localTableId, taskKey, editorSessionId: randomId() }
  const end = new AbortController()
  let session: GridSession | undefined
  let answer: HostAnswer = { state: 'unknown' }
  let hasLock = false
  let isReady = false
  let onReady = () => {}
  const ready = new Promise<void>(resolve => {
    onReady = () => {
      isReady = true
      resolve()
    }
  })
  /** Wakes whoever waits until something changes. */
  let wake = () => {}
  let opening: Promise<void> | undefined
  let closing: Promise<boolean> | undefined
  let handOver: HandOver | undefined
  /** The writes that the host has accepted. */
  let accepted: ReadonlySet<string> | undefined

  const isCurrent = () => !end.signal.aborted && options.isBound()
  const owns = () => isCurrent() && (!locks || (hasLock && answer.state === 'source-owned'))
  const tableId = () => session?.wireTableId() ?? null

  function pause(ms: number): Promise<void> {
    return new Promise(resolve => {
      const timer = setTimeout(resolve, ms)
      wake = () => {
        clearTimeout(timer)
        resolve()
      }
    })
  }

  /** Waits for the lock and asks for ownership, until this source is over. */
  async function compete(table: GridSession, lockManager: Pick<LockManager, 'request'>) {
    let wait = FIRST_PAUSE_MS
    while (isCurrent()) {
      await lockManager.request(`orvik-grid-source:${taskKey}`, { signal: end.signal }, async () => {
        hasLock = true
        do {
          if (!owns()) await open()
          if (owns()) wait = FIRST_PAUSE_MS
          while (owns()) await new Promise<void>(resolve => (wake = resolve))
          if (isCurrent() && answer.state !== 'host-owned') await pause(wait)
          wait = Math.min(wait * 2, LONGEST_PAUSE_MS)
        } while (isCurrent() && answer.state !== 'host-owned')
        hasLock = false
        // Nobody may take the table while something of this page is under way.
        await Promise.allSettled([table.waitForRecoveryIdle(), closing])
      })
      if (isCurrent()) await pause(wait)
    }
  }

  function open(): Promise<void> {
    opening ??= askForOwnership()
      .catch(error => console.warn('[grid] recovery', error))
      .finally(() => {
        opening = undefined
      })
    return opening
  }

  async function askForOwnership(): Promise<void> {
    let reply = await options.ask('state', { ...identity, action: 'open', tableId: tableId() })
    if (isCurrent() && reply.taskKey === taskKey && reply.state === 'settled') {
      const ack = await settle(reply)
      if (!ack) return
      const { handoffId, leaseEpoch } = ack
      const release = { action: 'release', handoffId, expectedLeaseEpoch: leaseEpoch } as const
      reply = await options.ask('state', { ...identity, ...release, tableId: tableId() })
    }
    accept(reply)
  }

  /** Takes over what the host did with an earlier hand-over; gives its acknowledgement. */
  async function settle({ ack, confirmations }: HostAnswer): Promise<HandoffAck | undefined> {
    const { persistence, clientId } = session!
    const canSettle = tableId() !== null && persistence.durable && persistence.readRecovery
    if (!canSettle || !ack || !confirmations || !isSettlement(ack, confirmations)) return undefined
    await applyHostSettlement(persistence, { localTableId, clientId }, confirmations, isCurrent)
    return ack
  }

  function accept(reply: HostAnswer) {
    const isUsable = reply.state !== 'source-owned' || Number.isSafeInteger(reply.leaseEpoch)
    if (!isCurrent() || reply.taskKey !== taskKey || !isUsable) return
    answer = reply
    // Whatever became of a hand-over that nobody answered, this says more.
    const pending = handOver
    handOver = undefined
    if (reply.state === 'source-owned') {
      accepted = undefined
      onReady()
      session!.requestFlush()
      if (isOnline()) session!.reconcile().catch(() => {})
    }
    if (reply.state === 'host-owned') {
      accepted = reply.ack && new Set(reply.ack.acceptedOpIds)
      onReady()
      session!.markRecoveryTransferred()
      wake()
    }
    pending?.freeze.resume()
  }

  /** Whether the host has everything that waits: people go on writing after a hand-over. */
  async function isAllWithHost(): Promise<boolean> {
    const waiting = (await session!.journal.listAll()).filter(isUnsent)
    return accepted
      ? waiting.every(entry => accepted!.has(entry.opId))
      : !waiting.length || session!.canReleaseRecoveryCopy()
  }

  async function closeTable(table: GridSession): Promise<boolean> {
    // What is being typed counts, whoever brings it to the server.
    if (!isCurrent() || !options.finishEdits(table)) return false
    if (hasLock && !owns() && answer.state !== 'host-owned') await open()
    if (answer.state === 'host-owned') return isAllWithHost()
    if (!owns() || !locks) return (await table.unsentCount()) === 0
    const isEmpty = !handOver && (await prepare(table))
    if (isEmpty !== false) return isEmpty === 'empty'
    if (!owns()) return false
    const result = await sendHandOver()
    if (result !== undefined) return result && isAllWithHost()
    // The host may have it. People can go on, and it is asked until it says so.
    handOver!.freeze.thaw()
    void followUp(handOver!)
    return false
  }

  /** Stops the table and reads it; "empty" when nothing has to be handed over, "refused" when it can't be now. */
  async function prepare(table: GridSession): Promise<false | 'empty' | 'refused'> {
    const freeze = table.freezeForRecovery(() => options.finishEdits(table))
    try {
      await freeze.ready
      const isEmpty = (await table.unsentCount()) === 0
      if (isEmpty || !table.persistence.durable || !table.persistence.readRecovery) {
        freeze.resume()
        return isEmpty ? 'empty' : 'refused'
      }
      const { scope } = binding
      const names = { scope, localTableId, serverTableId: tableId(), clientId: table.clientId }
      const state = await buildRecoveryState(table.persistence, names)
      if (state.wal.some(entry => entry.status === 'handedOff')) {
        freeze.resume()
        return 'refused'
      }
      handOver = { id: randomId(), state, freeze }
      return false
    } catch (error) {
      console.warn('[grid] recovery', error)
      freeze.resume()
      return 'refused'
    }
  }

  /** Sends the prepared hand-over; undefined when nobody knows whether the host has it. */
  async function sendHandOver(): Promise<boolean | undefined> {
    const { id, state } = handOver!
    const { wal, serverTableId } = state
    const snapshot = { ...toHostQueueOps(wal.map(toWireOp)), recoveryState: state }
    const names = {
      ...identity,
      tableId: serverTableId,
      handoffId: id,
      snapshotId: id,
      expectedLeaseEpoch: answer.leaseEpoch,
    }
    const reply = await options.ask('handoff', { ...names, ...snapshot })
    return judge(reply.state === 'unknown' ? await askStatus() : reply)
  }

  function askStatus(): Promise<HostAnswer> {
    const { id, state } = handOver!
    const { leaseEpoch } = answer
    const names = { tableId: state.serverTableId, handoffId: id, snapshotId: id }
    return options.ask('state', { ...identity, ...names, expectedLeaseEpoch: leaseEpoch, action: 'status' })
  }

  function judge(reply: HostAnswer): boolean | undefined {
    if (!isCurrent() || reply.taskKey !== taskKey || !handOver) return undefined
    const { id, state, freeze } = handOver
    const isRefused = reply.state === 'rejected' || reply.state === 'source-owned'
    if (isRefused && reply.leaseEpoch === answer.leaseEpoch) {
      handOver = undefined
      freeze.resume()
      return false
    }
    const isTaken = reply.state === 'host-owned' || reply.state === 'settled'
    if (!isTaken || !isAcknowledged(reply.ack, id, answer.leaseEpoch, state)) return undefined
    handOver = undefined
    answer = { ...reply, state: 'host-owned' }
    accepted = new Set(reply.ack!.acceptedOpIds)
    session!.markRecoveryTransferred()
    freeze.resume()
    wake()
    return true
  }

  async function followUp(pending: HandOver) {
    for (let wait = FIRST_PAUSE_MS; isCurrent(); wait = Math.min(wait * 2, LONGEST_PAUSE_MS)) {
      await new Promise(resolve => setTimeout(resolve, wait))
      if (handOver !== pending || !isCurrent()) return
      // Another request to close sends it again.
      if (!closing) judge(await askStatus())
    }
  }

  return {
    binding,
    owns,
    retired: () => !isCurrent(),
    async waitUntilReady() {
      if (isReady || !locks) return
      let timer: ReturnType<typeof setTimeout> | undefined
      const late = new Promise<void>(resolve => {
        timer = setTimeout(resolve, READY_MS)
      })
      await Promise.race([ready, late])
      clearTimeout(timer)
    },
    attach(table) {
      session = table
      if (!locks) return onReady()
      compete(table, locks).catch(error => {
        if (!end.signal.aborted) console.warn('[grid] recovery', error)
      })
    },
    close() {
      if (!session) return Promise.resolve(false)
      closing ??= closeTable(session).finally(() => {
        closing = undefined
      })
      return closing
    },
    dispose() {
      if (end.signal.aborted) return
      end.abort()
      options.onEnd?.()
      onReady()
      handOver?.freeze.resume()
      wake()
    },
  }
}

function isSettlement(ack: HandoffAck, confirmations: readonly Confirmation[]): boolean {
  const confirmed = confirmations.flatMap(each => each.opIds)
  return (
    ack.owner === 'host' &&
    ack.handoffId === ack.snapshotId &&
    Number.isSafeInteger(ack.leaseEpoch) &&
    confirmations.every(({ outcome }) => outcome === 'success' || outcome === 'cancelled') &&
    isSameSet(confirmed, ack.acceptedOpIds)
  )
}

function isAcknowledged(
  ack: HandoffAck | undefined,
  handoffId: string,
  leaseEpoch = -1,
  { wal }: RecoveryState,
): boolean {
  return (
    ack?.owner === 'host' &&
    ack.handoffId === handoffId &&
    ack.snapshotId === handoffId &&
    Number.isSafeInteger(ack.durableRevision) &&
    ack.durableRevision >= 1 &&
    ack.leaseEpoch === leaseEpoch + 1 &&
    isSameSet(
      wal.map(entry => entry.opId),
      ack.acceptedOpIds,
    )
  )
}

function isSameSet(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && new Set(a).size === a.length && a.every(each => b.includes(each))
}
