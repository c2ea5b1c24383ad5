import { UNKNOWN_KIND } from '../journal/blocked.ts'
import { isAttemptBound } from '../journal/cellWrites.ts'
import type { OpJournal } from '../journal/opJournal.ts'
import { OpenRequests, sendableEntries } from '../journal/order.ts'
import { generateObjectId } from '../model/ids.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { TableContents } from '../storage/persistence.ts'
import { compactForFlush, type DispatchUnit, describeUnit, separateUnits } from './compactForFlush.ts'
import type { DispatchLedger, DispatchOf } from './dispatchLedger.ts'
import { canSend, type FlushApi } from './gridApi.ts'
import { outcomeOf, type UnitOutcome } from './unitOutcome.ts'

export interface FlusherOptions {
  journal: OpJournal
  api: FlushApi
  dispatchLedger: DispatchLedger
  now?(): number
  newOpId?(): string
  /** True when the session settled the journal itself. */
  beforeUnitSettled?(outcome: UnitOutcome): Promise<boolean> | boolean
  onUnitSettled?(outcome: UnitOutcome): Promise<void> | void
  isViewDeleted?(viewId: string): boolean
  /** False once another page or the host sends for the table. */
  mayFlush?(): boolean
  /** Runs the next view operation; false when there is none to run now. */
  viewQueue?: { runNext(): Promise<boolean> }
}

export interface FlushResult {
  units: UnitOutcome[]
  /** Writes that needed no request. */
  cancelled: string[]
  /** The server has writes whose effect only a resync brings. */
  needsResync: boolean
}

/** A unit with the entries that it covers, as they were when it was planned. */
interface Planned {
  unit: DispatchUnit
  entries: readonly JournalEntry[]
  /** An earlier attempt froze it. */
  isFrozen: boolean
}

const MOST_AT_ONCE = 6
/** So many failures in a row say that the server has a problem of its own. */
const MOST_FAILURES = 6
/** How far behind the first waiting request others may be looked for. */
const LOOKAHEAD = 100

export type Flusher = ReturnType<typeof createFlusher>

/**
 * Sends what the journal holds. Requests that have nothing to do with each other travel side by side; everything else
 * keeps its order. Whatever fails without a final refusal stays in the journal and is sent again later, unchanged.
 */
export function createFlusher(options: FlusherOptions) {
  const { journal, api, dispatchLedger: ledger, now = Date.now, newOpId = generateObjectId } = options
  const heldViews = new Map<string, number>()
  const viewsUnderWay = new Map<string, number>()
  const mayFlush = () => !hardPauses && options.mayFlush?.() !== false
  let viewWaiters: { viewId: string; resume(): void }[] = []
  let pauses = 0
  let hardPauses = 0
  let flushing: Promise<FlushResult> | undefined
  let askedAgain = false
  /** The requests that are under way or being settled, and the entries that they cover, by opId. */
  const sending = new Set<string>()
  let managing: Promise<void> | undefined

  /** Passes over the journal until nothing that is due can be sent any more. */
  async function flushJournal(): Promise<FlushResult> {
    const result: FlushResult = { units: [], cancelled: [], needsResync: false }
    let merge = true
    try {
      for (let goesOn = true; goesOn && !pauses && mayFlush(); ) {
        askedAgain = false
        const settledBefore = result.units.length + result.cancelled.length
        const { tried, failures, isDone } = await runPass(result, merge)
        const progressed = result.units.length + result.cancelled.length > settledBefore
        // Merged requests can wait for each other in a circle; single ones can't.
        const isStuck: boolean = merge && tried > 0 && !progressed && !askedAgain
        merge = !isStuck
        goesOn = askedAgain || isStuck || (progressed && !failures && !isDone)
      }
    } finally {
      // At once, so that nobody joins a flush that won't look again.
      flushing = undefined
    }
    result.needsResync = result.units.some(outcome => outcome.kind === 'ok-needs-resync')
    return result
  }

  /** Sends everything that is due now, each request at most once. */
  async function runPass(result: FlushResult, merge: boolean) {
    const time = now()
    const { planned, cancelled, isAll } = await plan(time, merge)
    if (cancelled.length && (await journal.withdraw(cancelled))) result.cancelled.push(...opIdsOf(cancelled))

    const waiting = [...planned]
    const running = new Map<Planned, Promise<void>>()
    let failures = 0
    let settled = 0
    let hasBegun = false
    let fault: { error: unknown } | undefined

    async function runNext(next: Planned) {
      try {
        const outcome = await run(next, time)
        if (outcome) result.units.push(outcome)
        if (outcome && outcome.kind !== 'transient') settled++
        if (outcome?.kind === 'transient') failures += outcome.unreachable ? MOST_FAILURES : 1
      } catch (error) {
        fault ??= { error }
      }
      running.delete(next)
    }

    for (;;) {
      // What is asked for meanwhile may cancel what was planned: the rows of a paste that is undone at once.
      while (running.size < MOST_AT_ONCE && failures < MOST_FAILURES && !fault && mayFlush()) {
        if (askedAgain && hasBegun) break
        const next = takeNext(waiting, [...running.keys()])
        if (!next) break
        hasBegun = true
        running.set(next, runNext(next))
      }
      if (!running.size) break
      await Promise.race(running.values())
    }
    if (fault) throw fault.error
    return { tried: planned.length, failures, isDone: isAll && settled === planned.length }
  }

  async function plan(time: number, merge: boolean) {
    const { records, ops } = await ledger.read()
    const due = sendableEntries(ops, time)
    const unknown = due.filter(entry => !canSend(entry.request))
    // They wait for a build that can send them.
    if (unknown.length) await journal.block(opIdsOf(unknown), UNKNOWN_KIND)

    const frozen = records.filter((record): record is DispatchOf<'data'> => record.lane === 'data')
    const waiting = new Set(ops.map(entry => entry.opId))
    for (const record of frozen) {
      if (!record.covers.some(opId => waiting.has(opId))) await ledger.finish(record)
    }
    const byOpId = new Map(due.map(entry => [entry.opId, entry]))
    const covered = new Set(frozen.flatMap(record => record.covers))
    const fresh = due.filter(entry => canSend(entry.request) && !covered.has(entry.opId))
    const { units, cancelled } = merge
      ? compactForFlush(fresh, { newOpId, waiting: ops.filter(entry => !byOpId.has(entry.opId)) })
      : { units: separateUnits(fresh), cancelled: [] }

    const entriesOf = (opIds: readonly string[]) => opIds.flatMap(opId => byOpId.get(opId) ?? [])
    const planned = (unit: DispatchUnit, isFrozen: boolean): Planned | [] => {
      const entries = entriesOf(unit.covers)
      return entries.length ? { unit, entries, isFrozen } : []
    }
    return {
      planned: [
        ...frozen.flatMap(record => planned(record.unit, true)),
        ...units.flatMap(unit => planned(unit, false)),
      ].sort((a, b) => a.unit.seq - b.unit.seq),
      cancelled: entriesOf(cancelled),
      /** Nothing waits behind these. */
      isAll: due.length === ops.length,
    }
  }

  /** The first request that depends on none before it and none under way. Changes of columns go alone. */
  function takeNext(waiting: Planned[], running: readonly Planned[]): Planned | undefined {
    if (running.some(isStructural)) return undefined
    const open = new OpenRequests()
    for (const { unit } of running) open.add(unit.request)
    for (const [place, next] of waiting.slice(0, LOOKAHEAD).entries()) {
      if (isStructural(next) && (place > 0 || running.length)) return undefined
      if (!open.holdBack(next.unit.request)) return waiting.splice(place, 1)[0]
      open.add(next.unit.request)
    }
    return undefined
  }

  /** Sends one request and settles it. Gives nothing when it has to wait, or when another page has it. */
  async function run({ unit, entries, isFrozen }: Planned, time: number): Promise<UnitOutcome | undefined> {
    const viewId = unit.request.kind === 'view/config' ? unit.request.body.viewId : undefined
    if (viewId === undefined) return runUnit()
    if (heldViews.get(viewId)) return undefined
    viewsUnderWay.set(viewId, (viewsUnderWay.get(viewId) ?? 0) + 1)
    try {
      return await runUnit()
    } finally {
      viewsUnderWay.set(viewId, viewsUnderWay.get(viewId)! - 1)
      if (!viewsUnderWay.get(viewId)) resumeWaiters(viewId)
    }

    async function runUnit() {
      if (viewId !== undefined && options.isViewDeleted?.(viewId)) {
        return settle({ kind: 'ok', unit, data: null, skipped: true })
      }
      const record: DispatchOf<'data'> = {
        lane: 'data',
        id: unit.request.body.opId,
        covers: unit.covers,
        unit: isFrozen ? unit : describeUnit(unit),
      }
      const frozen = isFrozen ? undefined : (contents: TableContents) => ledger.frozen(record, contents)
      const opIds = [...unit.covers, unit.request.body.opId]
      for (const opId of opIds) sending.add(opId)
      try {
        if (!(await journal.claim({ request: unit.request, entries, record: frozen }, time))) return undefined
        const outcome = await send(record, isFrozen)
        try {
          return await settle(outcome)
        } catch (error) {
          // The server may have it, so it counts as an attempt: nobody may put it into another form now.
          await journal.settleTransient(unit.covers, (error as Error).message)
          throw error
        }
      } finally {
        for (const opId of opIds) sending.delete(opId)
      }
    }
  }

  async function send(record: DispatchOf<'data'>, isRepeated: boolean): Promise<UnitOutcome> {
    const { unit } = record
    let isReached = true
    const transmit = async (request: GridRequest) => {
      try {
        return await api.send(request)
      } catch (error) {
        isReached = false
        throw error
      }
    }
    try {
      const answer = await ledger.send(record, frozen => transmit(frozen.unit.request))
      return outcomeOf(unit, answer, isRepeated)
    } catch (error) {
      return { kind: 'transient', unit, error: (error as Error).message, unreachable: !isReached }
    }
  }

  async function settle(outcome: UnitOutcome): Promise<UnitOutcome> {
    const { unit, kind } = outcome
    const isSettled = await options.beforeUnitSettled?.(outcome)
    if (!isSettled) {
      if (kind === 'terminal') await journal.settleTerminal(unit.covers, outcome.error)
      else if (kind === 'transient') {
        await journal.settleTransient(unit.covers, outcome.error, outcome.rolledBack)
      } else await journal.settleSuccess(unit.covers)
    }
    await options.onUnitSettled?.(outcome)
    if (await isOver(outcome)) await ledger.finish({ lane: 'data', id: unit.request.body.opId })
    return outcome
  }

  /** Whether the request needn't be repeated as it was. */
  async function isOver(outcome: UnitOutcome): Promise<boolean> {
    if (outcome.kind !== 'transient') return true
    if (!outcome.rolledBack) return false
    const { covers } = outcome.unit
    return !(await journal.peek()).some(entry => covers.includes(entry.opId) && isAttemptBound(entry))
  }

  function resumeWaiters(viewId: string) {
    const resumed = viewWaiters.filter(waiter => waiter.viewId === viewId)
    viewWaiters = viewWaiters.filter(waiter => waiter.viewId !== viewId)
    for (const waiter of resumed) waiter.resume()
  }

  async function manageViews(): Promise<void> {
    while (mayFlush() && (await options.viewQueue?.runNext())) {}
  }

  /** One loop at a time: a second call joins the running one. */
  function runViewQueue(): Promise<void> {
    managing ??= manageViews().finally(() => {
      managing = undefined
    })
    return managing
  }

  async function flush(): Promise<FlushResult> {
    if (pauses || !mayFlush()) return { units: [], cancelled: [], needsResync: false }
    askedAgain = true
    flushing ??= flushJournal()
    const [result] = await Promise.all([flushing, runViewQueue()])
    await runViewQueue()
    return result
  }

  return {
    isRunning: () => flushing !== undefined || managing !== undefined,
    isSending: (opId: string) => sending.has(opId),

    /** Nothing new is flushed until the returned function is called; a hard pause stops a running flush, too. */
    pause(hard = false): () => void {
      pauses++
      if (hard) hardPauses++
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        pauses--
        if (hard) hardPauses--
      }
    },

    async waitForIdle(): Promise<void> {
      await Promise.allSettled([flushing, managing])
    },

    /** Keeps the view's configuration from being sent until the returned function is called. */
    holdView(viewId: string): () => void {
      heldViews.set(viewId, (heldViews.get(viewId) ?? 0) + 1)
      let isHeld = true
      return () => {
        if (isHeld) heldViews.set(viewId, heldViews.get(viewId)! - 1)
        isHeld = false
      }
    },

    /** Resolves once no configuration of the view is under way. */
    waitForView(viewId: string): Promise<void> {
      if (!viewsUnderWay.get(viewId)) return Promise.resolve()
      return new Promise(resume => viewWaiters.push({ viewId, resume }))
    },

    /** Sends everything that is due. A call during a flush makes that one look again, and shares its result. */
    flush,
  }
}

const opIdsOf = (entries: readonly JournalEntry[]) => entries.map(entry => entry.opId)

function isStructural({ unit }: Planned): boolean {
  return isStructuralRequest(unit.request)
}

function isStructuralRequest({ kind }: GridRequest): boolean {
  return kind.startsWith('field/')
}
