import { CODE } from '../model/contract.ts'
import { defaultViewId } from '../model/defaultView.ts'
import type { GridView, ServerView as ViewAnswer, ViewQuery } from '../model/view.ts'
import { decodeServerFilters, encodeFilterRows } from '../query/filterForms.ts'
import { applyViewPatch, type ViewConfigPatch, wireGrouping, wireSorts } from '../query/viewWrites.ts'
import {
  type Call,
  listOf,
  notFound,
  type Operations,
  type Outcome,
  refuse,
  type Success,
  textOf,
} from './operation.ts'
import type { ServerView } from './serverState.ts'

export const viewOperations: Operations = {
  'view/create': { by: 'tableId', writes: true, run: createView },
  'view/get': { by: 'viewId', run: getView },
  'view/update': { by: 'viewId', writes: true, run: updateView },
  'view/delete': { by: 'viewId', writes: true, run: deleteView },
  'view/duplicate': { by: 'viewId', writes: true, run: duplicateView },
  'view/reorder': { by: 'tableId', writes: true, run: reorderViews },
  'view/config': { by: 'viewId', writes: true, run: configureView },
}

function createView(call: Call): Outcome {
  const { table, body, newId } = call
  const view: GridView = {
    viewId: newId('vw'),
    tableId: table.table.tableId,
    name: textOf(body.name) ?? 'View',
    type: textOf(body.type) ?? 'GRID',
  }
  return changed([...table.views, { view, config: {}, columns: [] }], view.viewId, 'create', view)
}

function getView(call: Call): Outcome {
  const found = viewOf(call)
  if (!found) return notFound('view')
  const { view, config, columns } = found
  const answer: ViewAnswer = {
    view: { ...view, grouping: wireGrouping(config.groups?.[0]) },
    columns,
    sorts: wireSorts(config.sorts),
    groups: config.groups ?? [],
    filters: encodeFilterRows(config.filter),
  }
  return { data: answer }
}

function updateView(call: Call): Outcome {
  const { body } = call
  const found = viewOf(call)
  if (!found) return notFound('view')
  const view: GridView = {
    ...found.view,
    name: textOf(body.name) ?? found.view.name,
    ...(body.meta !== undefined && { meta: body.meta }),
  }
  return changed(replace(call, { ...found, view }), view.viewId, 'update', view)
}

function deleteView(call: Call): Outcome {
  const { table } = call
  const found = viewOf(call)
  if (!found) return notFound('view')
  const { viewId } = found.view
  if (viewId === defaultViewId(listViews(call), table.table.defaultViewId)) {
    return refuse(CODE.badRequest, 'default view cannot be deleted')
  }
  return changed(
    table.views.filter(each => each !== found),
    viewId,
    'delete',
    null,
  )
}

function duplicateView(call: Call): Outcome {
  const { table, body, newId } = call
  const found = viewOf(call)
  if (!found) return notFound('view')
  const { isDefault: _isDefault, ...source } = found.view
  const view: GridView = { ...source, viewId: newId('vw'), name: textOf(body.name) ?? source.name }
  return changed([...table.views, { ...found, view }], view.viewId, 'create', view)
}

/** Puts the views in the order of the named ones; a view that somebody else has added meanwhile goes last. */
function reorderViews({ table, body }: Call): Outcome {
  const order = listOf(body.viewIds)
  const placeOf = ({ view }: ServerView) => {
    const place = order.indexOf(view.viewId)
    return place < 0 ? order.length : place
  }
  const views = [...table.views].sort((a, b) => placeOf(a) - placeOf(b))
  return changed(views, '', 'reorder', null)
}

function configureView(call: Call): Outcome {
  const { body } = call
  const found = viewOf(call)
  if (!found) return notFound('view')
  const next = Array.isArray(body.updateMask)
    ? applyViewPatch(found, body as unknown as ViewConfigPatch)
    : { ...found, ...fullConfig(body) }
  return changed(replace(call, next), found.view.viewId, 'config', null)
}

/** The form of a configuration write that replaces everything. */
function fullConfig(body: Call['body']): Pick<ServerView, 'config' | 'columns'> {
  const { filters } = body
  const config = {
    filter: Array.isArray(filters) ? decodeServerFilters(filters) : (filters ?? null),
    sorts: listOf(body.sorts),
    groups: listOf(body.groups),
  }
  return { config: config as ViewQuery, columns: listOf(body.columns) as ServerView['columns'] }
}

function changed(views: readonly ServerView[], viewId: string, action: string, data: unknown): Success {
  return {
    data,
    events: [{ type: 'VIEW_CHANGE', changes: { viewId, action }, change: { kind: 'views', views } }],
  }
}

function viewOf({ table, body }: Call): ServerView | undefined {
  return table.views.find(({ view }) => view.viewId === body.viewId)
}

function replace({ table }: Call, next: ServerView): ServerView[] {
  return table.views.map(each => (each.view.viewId === next.view.viewId ? next : each))
}

function listViews({ table }: Call): GridView[] {
  return table.views.map(({ view }) => view)
}
