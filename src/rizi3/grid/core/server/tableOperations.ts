import type { TableAnswer } from '../model/answer.ts'
import type { GridRow } from '../model/row.ts'
import { rankAt } from '../model/sortKeys.ts'
import { type Call, notFound, type Outcome, type Success, type TableSeed, textOf } from './operation.ts'
import type { ServerTable, ServerView } from './serverState.ts'

const EMPTY: TableSeed = { fields: [{ name: 'Name', uidt: 'SINGLE_LINE_TEXT' }], rows: [] }

export function createTable(call: Call<undefined>): Success {
  const created = newTable(call, call.newId('tbl'))
  return { data: created.table, created }
}

/** Opens a table. One that nobody has opened before is made under the very id. */
export function getTable(call: Call<ServerTable | undefined>): Outcome {
  const tableId = textOf(call.body.tableId)
  if (!tableId) return notFound('table')
  const created = call.table ? undefined : newTable(call, tableId)
  const { table, fields, views } = call.table ?? created!
  const data: TableAnswer = { table, fields, views: views.map(({ view }) => view) }
  return { data, ...(created && { created }) }
}

function newTable(call: Omit<Call, 'table'>, tableId: string): NonNullable<Success['created']> {
  const { body, newId, manners } = call
  const view: ServerView = {
    view: { viewId: newId('vw'), tableId, name: 'Grid view', type: 'GRID', isDefault: true },
    config: {},
    columns: [],
  }
  const { fields: seeds, rows }: TableSeed = manners.seed ?? EMPTY
  const ids = seeds.map(() => newId('fld'))
  const fields = seeds.map(({ colConfig, ...seed }, place) => {
    const formula = colConfig?.formula?.replace(/\{@(\d+)\}/g, (_whole, index) => `{${ids[index]}}`)
    return {
      fieldId: ids[place],
      tableId,
      ...seed,
      ...(place === 0 && { isPrimary: true }),
      ...(colConfig && { colConfig: { ...colConfig, ...(formula && { formula }) } }),
    }
  })
  return {
    table: {
      tableId,
      name: textOf(body.name) ?? 'Untitled',
      icon: textOf(body.icon) ?? null,
      workspaceId: textOf(body.workspaceId) ?? null,
      notebookId: textOf(body.notebookId) ?? null,
      defaultViewId: view.view.viewId,
      primaryFieldId: ids[0],
    },
    fields,
    views: [view],
    rows: seedRows(call, ids, rows),
  }
}

/** The first rows, as if somebody had written one an hour. */
function seedRows(
  { newId, now, actor }: Omit<Call, 'table'>,
  fieldIds: readonly string[],
  rows: TableSeed['rows'],
): GridRow[] {
  const hour = 3_600_000
  return rows.map((cells, place) => {
    const age = rows.length - place
    const data = cells.flatMap((value, field) =>
      value === '' || value == null ? [] : [[fieldIds[field], value]],
    )
    return {
      rowId: newId('row'),
      rev: 1,
      sortKey: rankAt(place, rows.length),
      data: Object.fromEntries(data),
      createBy: actor.userId,
      createTime: now - age * hour,
      updateBy: actor.userId,
      updateTime: now - (age * hour) / 2,
    }
  })
}
