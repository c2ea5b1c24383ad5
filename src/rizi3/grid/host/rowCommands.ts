import type { RowTimeline } from '../core/index.ts'
import type { GridTableHandle } from '../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from './gridCommands.ts'
import { emitGridEvent, type GridPayload } from './gridEvents.ts'
import { describeFieldForHost, hostRowValues } from './hostFields.ts'
import { bindTableCommands } from './mountedTables.ts'
import { noteHeard } from './panels/heardRow.ts'

/** Lets the host add a row to a mounted table, and read one. */
export function bindRowCommands(handle: GridTableHandle): () => void {
  return bindTableCommands(handle, {
    [GRID_IN_EVENTS.rowNew]: () => addRow(handle),
    [GRID_IN_EVENTS.row]: payload => void answerRow(handle, payload),
  })
}

function addRow({ tableId, isReadonly, newRow }: GridTableHandle) {
  const name = GRID_IN_EVENTS.rowNew
  if (isReadonly?.()) return console.warn(`[grid] ${name} 被拒：当前只读`, tableId)
  if (!newRow) return console.warn(`[grid] ${name} 无法处理：渲染层没有提供 newRow`)
  newRow()
}

async function answerRow(handle: GridTableHandle, payload: GridPayload) {
  // Our own answer, on a bus where everybody hears it.
  if ('values' in payload || 'history' in payload || 'missing' in payload) return
  const { rowId, include, pageCursor } = payload
  if (typeof rowId !== 'string' || !rowId) {
    return console.warn(`[grid] ${GRID_IN_EVENTS.row} 缺 rowId，已忽略`, payload)
  }
  const { tableId } = handle
  const answer = (content: GridPayload) => emitGridEvent(GRID_OUT_EVENTS.row, { tableId, rowId, ...content })
  const values = handle.rowValues(rowId)
  if (!values) return answer({ missing: true })

  const asked = Array.isArray(include) && include.length ? include : ['values', 'history']
  const fields = handle.fields()
  const cells = hostRowValues(fields, values)
  const content = asked.includes('values') && {
    fields: fields.map(field => describeFieldForHost(field)),
    values: cells,
  }
  if (content) noteHeard(rowId, cells)
  if (!asked.includes('history')) return answer({ ...content })
  const page = typeof pageCursor === 'string' && pageCursor ? { pageCursor } : {}
  const history = await handle.loadRowHistory(rowId, page).then(toHostHistory, () => null)
  answer({ ...content, history })
}

/** A page of a row's history, as a host reads it. */
export function toHostHistory({ content, hasNext, pageCursor }: RowTimeline) {
  return { entries: content, hasNext, ...(pageCursor && { pageCursor }) }
}
