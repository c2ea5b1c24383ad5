import { isFrozenElsewhere } from '../flush/dispatchLedger.ts'
import { RETRY_DELAYS_MS } from '../model/contract.ts'
import { generateObjectId } from '../model/ids.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRequest } from '../model/request.ts'
import { type StoredViewWork, VIEW_WORK_STATE } from '../model/viewIntent.ts'
import { makeRoom } from '../storage/makeRoom.ts'
import type { GridPersistence, TableChange, TableContents } from '../storage/persistence.ts'
import type { CommitOptions } from '../storage/tableStorage.ts'
import { blocked } from './blocked.ts'
import {
  changesLeft,
  isAttemptBound,
  isCellWrite,
  type SupersededEntry,
  supersedeCells,
  writtenCells,
} from './cellWrites.ts'
import { entriesToHandOff } from './handOff.ts'
import { IN_FLIGHT_MS, isSame, maySend, sendableEntries } from './order.ts'
import { lastPlace, QUEUE_COUNTER, readCounter, readGone, rememberGone, tidyGone } from './queueCounter.ts'
import { cellsWithoutColumn, type LateCell, restoresField, withoutField, withoutRow } from './removals.ts'
import {
  followRenames,
  forgottenRenames,
  isMadeAlready,
  rememberRename,
  renameFieldIn,
  renameRowIn,
  renameTableIn,
} from './renames.ts'
import { reviveQueue, upgradeViewWrite } from './reviveQueue.ts'

export interface JournalOptions {
  persistence: GridPersistence
  tableId: string
  clientId: string
  now?(): number
  newOpId?(): string
  /** Keeps every entry as it is, because somebody else will take the queue over. */
  preserveRecovery?: boolean
  /** Told of cell writes that lost cells to later ones. */
  onSuperseded?(changes: readonly SupersededEntry[]): void
  /** Told of cells whose column had gone while they were typed. */
  onLate?(cells: readonly LateCell[]): void
  /** Told of writes that were dropped because they were too old. */
  onExpired?(entries: readonly JournalEntry[]): void
  /** Told when an entry becomes a new write for the server. */
  onRekey?(from: string, to: string): void
}

export interface NewWrite {
  opId: string
  step: string
  patch: StorePatch
  request: GridRequest
  baseRev?: number
}

/** A request that is about to leave, with the entries that it settles as they were when it was made. */
export interface Dispatch {
  request: GridRequest
  entries: readonly JournalEntry[]
  /** A command that is stored in the same step. */
  record?(contents: TableContents): StoredCommand
}

export interface StoredCommand {
  key: string
  value: unknown
}

export type OpJournal = ReturnType<typeof createOpJournal>

/**
 * The durable queue of one table's writes. A write is in it before anything is sent, and leaves it when the server has it
 * or refused it for good. Every change is one step of the storage, so pages of the same account can share the queue.
 */
export function createOpJournal(options: JournalOptions) {
  const { persistence, tableId, clientId } = options
  const { now = Date.now, newOpId = generateObjectId } = options
  const preserveRecovery = options.preserveRecovery ?? false
  const newestOpIds = new Map<string, string>()
  let lastSeq = 0
  let joining: Promise<Map<NewWrite, JournalEntry>> | undefined
  let joined: NewWrite[] = []
  let storing: Promise<Map<NewWrite, JournalEntry>> | undefined

  function change<Result>(
    reducer: (contents: TableContents) => TableChange<Result>,
    options?: CommitOptions,
  ): Promise<Result> {
    return makeRoom(persistence, tableId, () =>
      persistence.tableTransaction(tableId, contents => rememberGone(contents, reducer(contents), now()), {
        strict: true,
        ...options,
      }),
    )
  }

  /** Changes the listed entries, or every entry; null removes one. */
  function changeEntries(
    opIds: readonly string[] | null,
    next: (entry: JournalEntry) => JournalEntry | null,
  ): Promise<JournalEntry[]> {
    const wanted = opIds && new Set(opIds)
    return change(({ ops }) => {
      const removed: JournalEntry[] = []
      const changed = ops.flatMap(entry => {
        if (wanted && !wanted.has(entry.opId)) return entry
        const after = next(entry)
        if (!after) removed.push(entry)
        return after ?? []
      })
      return { ops: changed, result: removed }
    })
  }

  function failed(entry: JournalEntry, error?: string): JournalEntry {
    const attempts = entry.attempts + 1
    const nextRetryAt = now() + RETRY_DELAYS_MS[Math.min(attempts, RETRY_DELAYS_MS.length) - 1]
    return {
      ...entry,
      status: 'pending',
      attempts,
      nextRetryAt,
      ...(error !== undefined && { lastError: error }),
    }
  }

  function noteRekeys(before: readonly JournalEntry[], after: readonly JournalEntry[]) {
    const places = new Map(after.map(entry => [entry.seq, entry.opId]))
    for (const { seq, opId } of before) {
      const newest = places.get(seq)
      if (newest === undefined || newest === opId) continue
      newestOpIds.set(opId, newest)
      options.onRekey?.(opId, newest)
    }
  }

  async function storeWrites(writes: readonly NewWrite[]) {
    const { entries, changes, late } = await change(contents => {
      const counter = readCounter(contents.commands)
      const first = Math.max(lastSeq, lastPlace(contents.ops, counter)) + 1
      const asked = writes.map((write, place) => entryOf(followRenames(write, contents), first + place))
      const late = cellsWithoutColumn(contents, asked)
      const added = asked.map(entry =>
        late.reduce((left, { fieldId }) => withoutField(left, fieldId, newOpId) ?? left, entry),
      )
      const { ops, changes } = supersedeCells(contents.ops, added)
      const value = { ...counter, seq: added.at(-1)!.seq }
      const entries = new Map(writes.map((write, place) => [write, added[place]]))
      return { ops, commands: new Map([[QUEUE_COUNTER, value]]), result: { entries, changes, late } }
    })
    if (late.length) options.onLate?.(late)
    lastSeq = Math.max(lastSeq, ...[...entries.values()].map(entry => entry.seq))
    if (changes.length) options.onSuperseded?.(changes)
    return entries
  }

  function entryOf({ opId, step, patch, request, baseRev }: NewWrite, seq: number): JournalEntry {
    return {
      opId,
      seq,
      tableId,
      step,
      patch,
      request,
      ...(step === 'view/config:native' && { receiptIds: [opId] }),
      status: 'pending',
      attempts: 0,
      clientId,
      createdAt: now(),
      ...(baseRev !== undefined && { baseRev }),
    }
  }

  /** Stores the writes that have come while the ones before them were stored: so none overtakes another. */
  async function storeJoined(before: Promise<unknown> | undefined) {
    await before?.catch(() => {})
    const writes = joined
    joined = []
    joining = undefined
    storing = storeWrites(writes)
    return storing
  }

  return {
    /** Makes the queue usable for a new session and gives it in its order. */
    async load({ readOnly = false } = {}): Promise<JournalEntry[]> {
      if (readOnly) return persistence.ops.listByTable(tableId)
      const { before, after, expired } = await change(({ ops, meta, commands: commandsBefore }) => {
        const revived = reviveQueue(ops, { now: now(), newOpId, preserveRecovery, meta })
        const counter = readCounter(commandsBefore)
        const seq = lastPlace(revived.ops, counter)
        const commands = new Map<string, unknown>([
          ...forgottenRenames(commandsBefore, now()),
          ...tidyGone(commandsBefore, now()),
        ])
        if (seq !== counter.seq) commands.set(QUEUE_COUNTER, { seq })
        return {
          ops: revived.ops,
          commands,
          result: { before: ops, after: revived.ops, expired: revived.expired },
        }
      })
      lastSeq = Math.max(lastSeq, after.at(-1)?.seq ?? 0)
      noteRekeys(before, after)
      if (expired.length) options.onExpired?.(expired)
      return after
    },

    /** Stores a new write; it has lasted once the promise resolves. */
    async append(write: NewWrite): Promise<JournalEntry> {
      joined.push(write)
      joining ??= storeJoined(storing)
      return (await joining).get(write)!
    },

    /** The entries that may be sent now, none of them ahead of an earlier one that it depends on. */
    async listSendable(time = now()): Promise<JournalEntry[]> {
      return sendableEntries(await persistence.ops.listByTable(tableId), time)
    },

    listAll: (): Promise<JournalEntry[]> => persistence.ops.listByTable(tableId),

    /** The entries as this page knows them; another tab may have changed them a moment ago. */
    peek: (): Promise<readonly JournalEntry[]> =>
      persistence.tableTransaction(tableId, ({ ops }) => ({ result: ops }), { mayBeStale: true }),

    /**
     * Takes the entries of a request into flight and fixes what is sent for them. False when another page was faster,
     * when one of them has changed since, or when an earlier write has to be settled first: then nothing may be sent.
     */
    claim({ request, entries, record }: Dispatch, time = now()): Promise<boolean> {
      return change(contents => {
        const { ops, commands } = contents
        const covered = new Set(entries.map(entry => entry.opId))
        const isFree = !isFrozenElsewhere(commands, request.body.opId, covered)
        if (!isFree || !maySend(ops, entries, time)) return { result: false }
        const nextRetryAt = now() + IN_FLIGHT_MS
        const attempt = request.kind === 'row/update-cells' && {
          cellAttempt: entries.length === 1 ? request : undefined,
          mergedAttempt: entries.length > 1 ? request : undefined,
          cellRolledBack: undefined,
        }
        const stored = record?.(contents)
        return {
          ops: ops.map(entry =>
            covered.has(entry.opId)
              ? { ...entry, status: 'inflight', nextRetryAt, ...(!isAttemptBound(entry) && attempt) }
              : entry,
          ),
          ...(stored && { commands: new Map([[stored.key, stored.value]]) }),
          result: true,
        }
      })
    },

    /** Removes entries that cancel each other out. False when another page has taken one of them since. */
    withdraw: (entries: readonly JournalEntry[]): Promise<boolean> =>
      change(({ ops }) => {
        const now = new Map(ops.map(entry => [entry.opId, entry]))
        const isUnchanged = (entry: JournalEntry) => {
          const current = now.get(entry.opId)
          return current !== undefined && isSame(current, entry)
        }
        if (!entries.every(isUnchanged)) return { result: false }
        for (const { opId } of entries) now.delete(opId)
        return { ops: [...now.values()], result: true }
      }),

    async settleSuccess(opIds: readonly string[]): Promise<void> {
      await changeEntries(opIds, () => null)
    },

    /** Schedules a retry. `rolledBack` says that the server did not apply the attempt. */
    async settleTransient(opIds: readonly string[], error?: string, rolledBack = false): Promise<void> {
      const removed = await changeEntries(opIds, entry => {
        // Another tab has had an answer to the same request.
        if (entry.status === 'blocked') return entry
        const next = failed(entry, error)
        if (!isCellWrite(entry)) return next
        const cellRolledBack = rolledBack && (entry.attempts === 0 || entry.cellRolledBack === true)
        return cellRolledBack && !changesLeft(entry).length ? null : { ...next, cellRolledBack }
      })
      if (removed.length) options.onSuperseded?.(removed.map(({ opId }) => ({ opId, next: null })))
    },

    /** The server can be reached again, so nothing waits any longer for its next attempt. */
    async endDelays(): Promise<void> {
      await changeEntries(null, entry => {
        if (entry.status !== 'pending' || entry.view || entry.nextRetryAt === undefined) return entry
        const { nextRetryAt: _, ...due } = entry
        return due
      })
    },

    /** The server refused for good. What people did to rows stays, blocked; the rest goes. */
    async settleTerminal(opIds: readonly string[], error = 'REFUSED'): Promise<void> {
      await changeEntries(opIds, entry => {
        if (entry.view) {
          const view = { ...entry.view, error: { code: error, retryable: false } }
          return { ...blocked(entry, error), view }
        }
        return preserveRecovery || entry.request.kind.startsWith('row/') ? blocked(entry, error) : null
      })
    },

    /** Keeps writes without sending them any more. */
    async block(opIds: readonly string[], reason: string): Promise<void> {
      await changeEntries(opIds, entry => blocked(entry, reason))
    },

    /** The person knows that these writes were refused. */
    async markTold(opIds: readonly string[]): Promise<void> {
      await changeEntries(opIds, entry => ({ ...entry, isTold: true }))
    },

    /**
     * Takes over entries of the host's queue, or, as orphans, those that were written under another key of this table.
     * Those that are known already, or were replaced since, stay out. `frozen` are the requests in which they may have left.
     */
    async adopt(
      entries: readonly JournalEntry[],
      orphans = false,
      frozen: readonly StoredCommand[] = [],
    ): Promise<JournalEntry[]> {
      const takeOpsFrom = orphans ? entries[0]?.tableId : undefined
      const adopted = await change(
        ({ ops, meta, commands, rows }) => {
          const counter = readCounter(commands)
          const work = commands.get(VIEW_WORK_STATE) as StoredViewWork | undefined
          const receipts = work?.receipts ?? []
          const known = new Set([
            ...ops.map(entry => entry.opId),
            ...receipts.map(receipt => receipt.writeId),
            ...(orphans ? [] : readGone(commands)),
          ])
          const contents = { rows, commands }
          const unknown = entries
            .filter(entry => !known.has(entry.opId) && !isMadeAlready(entry, contents))
            .map(entry => followRenames(entry, contents))
          if (!unknown.length) return { result: [] }

          const places = receipts.map(receipt => receipt.sequence)
          const first = Math.max(lastSeq, lastPlace(ops, counter), ...places) + 1
          const added = unknown.map((entry, place) =>
            upgradeViewWrite(ownForm(entry, first + place), { newOpId, meta }),
          )
          const viewState = added.find(entry => entry.viewState)?.viewState
          if (viewState && viewState.tableId !== tableId) {
            throw new Error('View recovery belongs to another table')
          }
          const counted = { ...counter, seq: added.at(-1)!.seq }
          return {
            ops: [...ops, ...added],
            commands: new Map<string, unknown>([
              ...frozen.map(({ key, value }) => [key, value] as const),
              [QUEUE_COUNTER, counted],
              ...(viewState && !work ? [[VIEW_WORK_STATE, viewState] as const] : []),
            ]),
            result: added,
          }
        },
        { takeOpsFrom },
      )
      lastSeq = Math.max(lastSeq, adopted.at(-1)?.seq ?? 0)
      return adopted
    },

    /** Marks the entries that the native app may upload from now on. `blocked` says that others stay behind. */
    handOff: ({ ordered = false } = {}): Promise<{ ops: JournalEntry[]; blocked: boolean }> =>
      change(({ ops, commands }) => {
        const chosen = new Set(entriesToHandOff({ ops, commands }, ordered))
        const handedOff: JournalEntry[] = []
        const next = ops.map(entry => {
          if (!chosen.has(entry)) return entry
          const attempt = isCellWrite(entry) && { cellAttempt: entry.request, cellRolledBack: false }
          const after: JournalEntry = { ...entry, status: 'handedOff', ...attempt }
          handedOff.push(after)
          return after
        })
        return { ops: next, result: { ops: handedOff, blocked: handedOff.length < ops.length } }
      }),

    /** Applies what the native app reports of entries that it was given. */
    settleExternal(
      outcomes: readonly { opId: string; outcome: string }[],
    ): Promise<{ succeeded: string[]; failed: string[] }> {
      const outcomeOf = new Map(outcomes.map(({ opId, outcome }) => [opId, outcome]))
      return change(({ ops }) => {
        const result = { succeeded: [] as string[], failed: [] as string[] }
        const next = ops.flatMap(entry => {
          const outcome = outcomeOf.get(entry.opId)
          if (outcome === undefined || entry.status !== 'handedOff') return entry
          if (outcome !== 'success') {
            result.failed.push(entry.opId)
            return failed(entry)
          }
          result.succeeded.push(entry.opId)
          return []
        })
        return { ops: next, result }
      })
    },

    /** A row got its server id: every entry names it so, also those that still come with the old id. */
    remapRowId: (from: string, to: string): Promise<void> =>
      change(({ ops }) => ({
        ops: ops.map(entry => renameRowIn(entry, from, to)),
        commands: rememberRename('row', from, to, now()),
        result: undefined,
      })),

    /** A field got its server id. */
    async remapFieldId(from: string, to: string): Promise<void> {
      const { before, after } = await change(({ ops }) => {
        const next = ops.map(entry => renameFieldIn(entry, from, to, { newOpId, preserveRecovery }))
        const commands = rememberRename('field', from, to, now())
        return { ops: next, commands, result: { before: ops, after: next } }
      })
      noteRekeys(before, after)
    },

    /** The table got its server id. */
    async remapTableId(from: string, to: string): Promise<void> {
      await changeEntries(null, entry => renameTableIn(entry, from, to))
    },

    /**
     * Takes a removed field out of the writes that wait, up to one that brings it back. Gives those that had a value for it,
     * as they were. What may have been sent stays as it is and is given, too.
     */
    async dropField(fieldId: string): Promise<JournalEntry[]> {
      const { before, after, lost } = await change(({ ops }) => {
        const commands = new Map<string, unknown>()
        const back = ops.findIndex(entry => restoresField(entry, fieldId))
        const waiting = back < 0 ? ops : ops.slice(0, back)
        const lost = waiting.filter(
          entry => entry.status !== 'blocked' && writtenCells(entry).some(cell => cell.fieldId === fieldId),
        )
        const next = waiting.flatMap(entry => {
          const left = withoutField(entry, fieldId, newOpId)
          if (left === entry) return entry
          for (const id of entry.receiptIds ?? []) commands.set(`receipt:${id}`, { status: 'failed' })
          return left ?? []
        })
        const after = [...next, ...ops.slice(waiting.length)]
        return { ops: after, commands, result: { before: ops, after, lost } }
      })
      noteRekeys(before, after)
      return lost
    },

    /** Takes a deleted row out of the writes before its deletion. */
    async dropRow(rowId: string, seq: number): Promise<{ removed: JournalEntry[] }> {
      return {
        removed: await changeEntries(null, entry => (entry.seq < seq ? withoutRow(entry, rowId) : entry)),
      }
    },

    async clear(): Promise<void> {
      await persistence.ops.clearTable(tableId)
      lastSeq = 0
    },

    currentSeq: () => lastSeq,

    /** The newest opId of an entry that became a new write. */
    resolveOpId(opId: string): string {
      let newest = opId
      for (let next = newestOpIds.get(newest); next !== undefined; next = newestOpIds.get(newest))
        newest = next
      return newest
    },
  }

  function ownForm(entry: JournalEntry, seq: number): JournalEntry {
    const { nextRetryAt: _, baseRev: _baseRev, ...others } = entry
    const staysWithApp = entry.status === 'handedOff' && isCellWrite(entry)
    const status = entry.status === 'blocked' || staysWithApp ? entry.status : 'pending'
    const named = renameTableIn(entry, entry.tableId, tableId).request
    const request = { ...named, body: { ...named.body, clientId } } as GridRequest
    return { ...others, seq, tableId, request, status, clientId }
  }
}
