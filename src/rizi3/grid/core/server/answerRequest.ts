import type { ApiEnvelope } from '../model/answer.ts'
import { CODE, GRID_API, type GridOperation } from '../model/contract.ts'
import { fieldOperations } from './fieldOperations.ts'
import {
  type Call,
  isRefusal,
  notFound,
  type Operations,
  type Outcome,
  refuse,
  type Success,
  textOf,
} from './operation.ts'
import { readOperations } from './readOperations.ts'
import { rowOperations } from './rowOperations.ts'
import type { LogEntry, ServerState } from './serverState.ts'
import { createTable, getTable } from './tableOperations.ts'
import { viewOperations } from './viewOperations.ts'

const operations: Operations = {
  ...fieldOperations,
  ...readOperations,
  ...rowOperations,
  ...viewOperations,
}
const operationsByPath = new Map(
  Object.entries(GRID_API).map(([operation, path]) => [path as string, operation as GridOperation]),
)

export interface ServerRequest {
  url: string
  body: Readonly<Record<string, unknown>>
}

/** What stands around a request: who asks, when, and how the server behaves. */
export type Circumstances = Pick<Call, 'actor' | 'now' | 'newId' | 'manners'>

/** The answer to a request, and the line that it adds to the log of its table. */
export interface Answered {
  answer: ApiEnvelope
  entry?: LogEntry
}

/**
 * Works out what the grid's server answers and what happens to a table. The state stays as it is: `applyEntry` takes the
 * entry into it once that is stored.
 */
export function answerRequest(state: ServerState, request: ServerRequest, around: Circumstances): Answered {
  if (!isGridRoute(request.url)) {
    return { answer: failure(CODE.failed, `mock has no route for ${pathOf(request)}`) }
  }
  const repeated = repeatedAnswer(state, request, around)
  if (repeated) return { answer: repeated }

  const { body } = request
  const { outcome, tableId } = run(state, request, around)
  if (isRefusal(outcome)) return { answer: failure(outcome.code, outcome.msg) }
  const opId = textOf(body.opId)
  const entry = logEntry(tableId, outcome, body, around)
  // Reading leaves no trace, unless somebody gave it an id that may come again.
  return {
    answer: success(outcome.data),
    ...((opId || entry.created || entry.events.length > 0) && { entry }),
  }
}

/** The answer to a write that has succeeded before; nothing when it has to run. */
export function repeatedAnswer(
  { answers }: ServerState,
  request: ServerRequest,
  { manners }: Pick<Circumstances, 'manners'>,
): ApiEnvelope | null {
  const opId = textOf(request.body.opId)
  if (!opId || !answers.has(opId)) return null
  const isBare = manners.bareReplays && !pathOf(request).includes('/view/')
  return success(isBare ? null : structuredClone(answers.get(opId)))
}

export function isGridRoute(url: string): boolean {
  return operationsByPath.has(pathOf({ url }))
}

/** The table that a request is about, and whether it changes something there. An unknown one may be about to be made. */
export function targetOf(
  state: ServerState,
  { url, body }: ServerRequest,
): { tableId: string; writes: boolean } {
  const operation = operations[operationsByPath.get(pathOf({ url }))!]
  const id = textOf(body[operation?.by ?? 'tableId']) ?? ''
  const tableId = operation && operation.by !== 'tableId' ? (state.owners.get(id) ?? '') : id
  return { tableId, writes: operation?.writes ?? false }
}

function run(
  state: ServerState,
  request: ServerRequest,
  around: Circumstances,
): { outcome: Outcome; tableId: string } {
  const name = operationsByPath.get(pathOf(request))!
  const call = { state, body: request.body, ...around }
  if (name === 'table/create') {
    const outcome = createTable({ ...call, table: undefined })
    return { outcome, tableId: outcome.created!.table.tableId }
  }
  const operation = operations[name]
  const { tableId, writes } = targetOf(state, request)
  const table = state.tables.get(tableId)
  const right = around.actor.rightTo(tableId)
  if (right === 'none' || (writes && right !== 'edit')) {
    return { outcome: refuse(CODE.forbidden, 'no permission'), tableId }
  }
  if (!operation) return { outcome: getTable({ ...call, table }), tableId }
  if (!table) return { outcome: notFound(operation.by.replace('Id', '')), tableId }
  return { outcome: operation.run({ ...call, table }), tableId }
}

function logEntry(
  tableId: string,
  { data, events = [], created }: Success,
  body: ServerRequest['body'],
  { actor, now, newId }: Circumstances,
): LogEntry {
  const opId = textOf(body.opId)
  const clientId = textOf(body.clientId)
  return {
    tableId,
    ...(created && { created }),
    ...(opId && { opId, answer: data }),
    events: events.map((event, place) => {
      const cause = opId ?? newId('op')
      return {
        ...event,
        tableId,
        actorId: actor.userId,
        ...(clientId && { clientId }),
        ts: now,
        // Each event has an id of its own; a write that causes several has them numbered.
        opId: events.length > 1 ? `${cause}#${place + 1}` : cause,
      }
    }),
  }
}

function pathOf({ url }: Pick<ServerRequest, 'url'>): string {
  return url.split('?')[0]
}

function success(data: unknown): ApiEnvelope {
  return { code: CODE.ok, msg: 'ok', debugMsg: null, data, extend: null }
}

function failure(code: number, msg: string): ApiEnvelope {
  return { code, msg, debugMsg: `[mock] ${msg}`, data: null, extend: null }
}
