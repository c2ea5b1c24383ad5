import { sortTextOf } from '../displayText.ts'
import type { ChangesAnswer, SnapshotAnswer } from '../model/answer.ts'
import { compareRows } from '../model/sortKeys.ts'
import { executeView } from '../query/executeView.ts'
import { cellOfRow } from '../query/matchFilter.ts'
import { type Call, notFound, type Operations, type Outcome, pageOf, textOf } from './operation.ts'
import { storable } from './rowOperations.ts'
import { type GridEvent, liveRows } from './serverState.ts'
import { tersely } from './tersely.ts'

export const readOperations: Operations = {
  'sync/snapshot': { by: 'tableId', run: readSnapshot },
  'sync/changes': { by: 'tableId', run: readChanges },
  'row/page': { by: 'viewId', run: readPage },
  'history/row-timeline': { by: 'tableId', run: readTimeline },
  'history/revert': { by: 'rowId', writes: true, run: revertRow },
}

function readSnapshot(call: Call): Outcome {
  const { table } = call
  const rows = liveRows(table)
    .sort(compareRows)
    .map(({ rowId, rev, sortKey, data }) => ({ rowId, rev, sortKey, data }))
  const answer: SnapshotAnswer = {
    rows,
    fields: table.fields,
    views: table.views.map(({ view }) => view),
    syncCursor: String(positionOf(call)),
    truncated: false,
    total: rows.length,
  }
  return { data: answer }
}

function readChanges(call: Call): Outcome {
  const { table, body, manners } = call
  const position = positionOf(call)
  const cursor = textOf(body.sinceCursor) === undefined ? Number.NaN : Number(body.sinceCursor)
  const isKnown = Number.isInteger(cursor) && cursor >= 0 && cursor <= position
  const feed: readonly GridEvent[] = isKnown && !manners.isStandalone ? table.feed : []
  const { content: ops, next, hasNext } = pageOf(feed, { ...body, pageCursor: cursor }, 200)
  const answer: ChangesAnswer = {
    ops: manners.isTerse ? ops.map(tersely) : ops,
    nextCursor: String(hasNext ? next : position),
    hasMore: hasNext,
    resync: !isKnown,
  }
  return { data: answer }
}

/** A place in the table's log. The page's own server tells of no changes and counts its answers instead. */
function positionOf({ state, table, manners }: Call): number {
  return manners.isStandalone ? state.answers.size : table.feed.length
}

function readPage({ table, body }: Call): Outcome {
  const found = table.views.find(({ view }) => view.viewId === body.viewId)
  if (!found) return notFound('view')
  const fields = new Map(table.fields.map(field => [field.fieldId, field]))
  const rows = executeView(liveRows(table).sort(compareRows), found.config, cellOfRow, {
    uidtOf: fieldId => fields.get(fieldId)?.uidt,
    textOf: (fieldId, value) => fields.get(fieldId) && sortTextOf(fields.get(fieldId)!, value),
  })
  const { start, next, size, hasNext, content } = pageOf(rows, body, 200)
  const page = { hasNext, size, total: start ? null : rows.length, content }
  return { data: { mode: 'CLIENT_SORT', page: hasNext ? { ...page, pageCursor: String(next) } : page } }
}

function readTimeline({ table, body }: Call): Outcome {
  const entries = table.history.get(String(body.rowId)) ?? []
  const { next, size, hasNext, content } = pageOf(entries, body, 50)
  return { data: { hasNext, pageCursor: String(next), size, total: entries.length, content } }
}

function revertRow({ table, body, actor, now }: Call): Outcome {
  const rowId = String(body.rowId)
  const entry = table.history.get(rowId)?.find(each => each.opId === body.targetOpId)
  if (!entry) return notFound('history entry')
  const row = table.rows.get(rowId)
  if (!row || row.deleted) return notFound('row')
  const wanted = Object.entries(entry.changes).filter(
    ([fieldId]) => !Array.isArray(body.cells) || body.cells.includes(fieldId),
  )
  const cells = storable(table, Object.fromEntries(wanted.map(([id, { oldValue }]) => [id, oldValue])))
  const rev = row.rev + 1
  return {
    data: { ...row, rev, data: { ...row.data, ...cells }, updateBy: actor.userId, updateTime: now },
    events: [{ type: 'ROW_UPDATE', rowId, rev, changes: cells, isRevert: true }],
  }
}
