import type { ApiEnvelope } from '../model/answer.ts'
import { generateObjectId } from '../model/ids.ts'
import { answerRequest, type Circumstances, type ServerRequest } from './answerRequest.ts'
import { copyTable } from './copyTable.ts'
import type { Actor, ServerManners } from './operation.ts'
import { applyEntry, emptyServer, type GridEvent, type LogEntry, type ServerState } from './serverState.ts'

export interface GridServerOptions {
  /** What the server knows from the start; it goes on in this very state. */
  state?: ServerState
  /** Stores a line of a table's log for good, before anybody hears of it. */
  append?(entry: LogEntry): void
  onChange?(): void
  /** Hears every event in the order of its table's log. */
  onEvent?(event: GridEvent): void
  manners?: Partial<ServerManners>
  now?(): number
  newId?: Circumstances['newId']
}

const PLAIN: ServerManners = {
  mintsIds: false,
  bareReplays: false,
  isTerse: false,
  isStandalone: false,
}

/**
 * The grid's server, without a network. What happens to a table is stored first, then told to everybody, and answered
 * last, so that nobody ever hears of a change that could still be lost.
 */
export function createGridServer(options: GridServerOptions = {}) {
  const state = options.state ?? emptyServer()
  const manners = { ...PLAIN, ...options.manners }
  const newId = options.newId ?? (prefix => `${prefix}_${generateObjectId().slice(-12)}`)

  const now = options.now ?? Date.now

  function take(entry: LogEntry) {
    options.append?.(entry)
    const heard = state.tables.get(entry.tableId)?.feed.length ?? 0
    applyEntry(state, entry)
    options.onChange?.()
    for (const event of state.tables.get(entry.tableId)!.feed.slice(heard)) options.onEvent?.(event)
  }

  return {
    state: state as Readonly<ServerState>,
    /** May be changed while the server runs. */
    manners,
    request(request: ServerRequest, actor: Actor, differently?: Partial<ServerManners>): ApiEnvelope {
      const around = { actor, now: now(), newId, manners: { ...manners, ...differently } }
      const { answer, entry } = answerRequest(state, request, around)
      if (entry) take(entry)
      // The answer must not share objects with the state: whoever gets it may change it.
      return structuredClone(answer)
    },
    /** Makes a new table out of another one. False when there is none. */
    copy(sourceId: string, tableId: string): boolean {
      const source = state.tables.get(sourceId)
      if (source) take(copyTable(source, tableId, newId))
      return source !== undefined
    },
    /** Somebody renames the table where its name is edited, which is not in the grid. */
    rename(tableId: string, name: string, actor: Actor): void {
      const table = state.tables.get(tableId)?.table
      if (!table) return
      const change = { kind: 'table', table: { ...table, name } } as const
      const event = {
        type: 'TABLE_UPDATE',
        opId: newId('op'),
        tableId,
        changes: { title: name },
        actorId: actor.userId,
        ts: now(),
      }
      take({ tableId, events: [{ ...event, change }] })
    },
  }
}

export type GridServer = ReturnType<typeof createGridServer>
