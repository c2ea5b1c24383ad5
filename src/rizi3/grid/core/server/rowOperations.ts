import { CODE, MAX_TOTAL_ROWS } from '../model/contract.ts'
import { specOf } from '../model/fieldTypes.ts'
import { SORT_KEY_CHANGE } from '../model/realtimeOp.ts'
import type { Cells, GridRow } from '../model/row.ts'
import { append, between, compareRows } from '../model/sortKeys.ts'
import { keepsId } from './ids.ts'
import {
  type Call,
  type EventDraft,
  listOf,
  notFound,
  type Operations,
  type Outcome,
  recordOf,
  refuse,
  textOf,
} from './operation.ts'
import { liveRows, type ServerTable } from './serverState.ts'

/** Keys of other characters could leave no room behind them, for anybody. */
const SORT_KEY = /^[0-9a-z]{1,500}$/

export const rowOperations: Operations = {
  'row/create': { by: 'tableId', writes: true, run: createRow },
  'row/update-cells': { by: 'tableId', writes: true, run: updateCells },
  'row/delete': { by: 'tableId', writes: true, run: deleteRows },
  'row/reorder': { by: 'tableId', writes: true, run: moveRow },
}

function createRow(call: Call): Outcome {
  const { table, body, newId } = call
  // Counting is only worth it when the table could be full.
  const mayBeFull = table.rows.size >= MAX_TOTAL_ROWS
  if (mayBeFull && liveRows(table).length >= MAX_TOTAL_ROWS) return refuse(CODE.badRequest, 'too many rows')
  const deleted = deletedRow(call)
  const asked = textOf(body.rowId)
  const rowId = deleted?.rowId ?? (asked && keepsId(call, asked) ? asked : newId('row'))
  const rev = (deleted?.rev ?? 0) + 1
  // A row that comes back goes to its old place.
  const sortKey = deleted?.sortKey ?? append(table.lastSortKey)!
  return {
    data: { rowId, rev, sortKey },
    events: [
      {
        type: deleted ? 'RESTORE' : 'ROW_CREATE',
        rowId,
        rev,
        sortKey,
        changes: storable(table, recordOf(body.data)),
      },
    ],
  }
}

/** The tombstone that a new row brings back to life. */
function deletedRow({ table, body, manners }: Call): GridRow | undefined {
  const row = manners.mintsIds ? undefined : table.rows.get(String(body.rowId))
  return row?.deleted ? row : undefined
}

function updateCells({ table, body, manners }: Call): Outcome {
  const changes = listOf(body.changes).map(recordOf)
  if (!changes.length) return refuse(CODE.badRequest, 'changes required')
  const cellsByRow = new Map<string, Cells>()
  for (const change of changes) {
    const rowId = String(change.rowId)
    cellsByRow.set(rowId, { ...cellsByRow.get(rowId), ...storable(table, recordOf(change.values)) })
  }
  const events: (EventDraft & { rowId: string; rev: number })[] = []
  for (const [rowId, cells] of cellsByRow) {
    const row = table.rows.get(rowId)
    if (!row || row.deleted) continue
    if (!Object.keys(cells).length && !manners.isStandalone) continue
    events.push({ type: 'ROW_UPDATE', rowId, rev: row.rev + 1, changes: cells })
  }
  return { data: events.map(({ rowId, rev }) => ({ rowId, rev })), events }
}

function deleteRows({ table, body, manners }: Call): Outcome {
  const rowIds = new Set(listOf(body.rowIds).map(String))
  const rows = [...rowIds].flatMap(rowId => {
    const row = table.rows.get(rowId)
    return row && !row.deleted ? { rowId, rev: row.rev + 1 } : []
  })
  const events = rows.map(row => ({ type: 'ROW_DELETE', ...row }))
  return { data: manners.isTerse ? null : rows, events }
}

/**
 * Puts a row directly behind `beforeRowId`, else directly before `afterRowId`, else where the page's own sort key says,
 * else to the end.
 */
function moveRow({ table, body, manners }: Call): Outcome {
  const row = table.rows.get(String(body.rowId))
  if (!row || row.deleted) return notFound('row')
  const others = liveRows(table)
    .filter(each => each !== row)
    .sort(compareRows)
  const keyAt = (place: number) => others[place]?.sortKey ?? null
  const asked = typeof body.sortKey === 'string' && SORT_KEY.test(body.sortKey) ? body.sortKey : undefined
  const place = placeAmong(others, body, asked)
  const [low, high] = [keyAt(place - 1), keyAt(place)]
  const fits = (key: string | undefined) =>
    key !== undefined && (low === null || low < key) && (high === null || key < high)
  // The page's key goes first: undo places other rows by it. A row that already stands there stays as it is.
  const kept = [asked, row.sortKey].find(fits)
  if (kept && kept === row.sortKey) return { data: manners.isTerse ? null : { rev: row.rev, sortKey: kept } }

  // Rows that share a key leave no room between them: those behind the place move on until there is some.
  let end = place
  while (!kept && between(low, keyAt(end)) === null && end < others.length) end++
  const events: EventDraft[] = []
  let last = low
  for (const each of [row, ...others.slice(place, end)]) {
    last = kept ?? between(last, keyAt(end))!
    events.push({
      type: 'ROW_UPDATE',
      rowId: each.rowId,
      rev: each.rev + 1,
      changes: { [SORT_KEY_CHANGE]: last },
    })
  }
  const answer = { rev: row.rev + 1, sortKey: events[0].changes![SORT_KEY_CHANGE] }
  return { data: manners.isTerse ? null : answer, events }
}

function placeAmong(others: readonly GridRow[], body: Call['body'], sortKey: string | undefined): number {
  const before = others.findIndex(row => row.rowId === body.beforeRowId)
  if (before >= 0) return before + 1
  const after = others.findIndex(row => row.rowId === body.afterRowId)
  if (after >= 0) return after
  const behind = sortKey ? others.findIndex(row => row.sortKey! >= sortKey) : -1
  return behind >= 0 ? behind : others.length
}

/** What the table keeps of the cells that a page sends: those of its own fields whose values people give. */
export function storable(table: ServerTable, cells: Cells): Cells {
  const fields = table.fields.filter(field => field.fieldId in cells && !specOf(field.uidt).readonly)
  return Object.fromEntries(fields.map(({ fieldId }) => [fieldId, cells[fieldId]]))
}
