import type { GridField } from '../model/field.ts'
import type { ViewColumn, ViewQuery } from '../model/view.ts'
import type {
  DraftSetting,
  DraftView,
  ViewConfigChanges,
  ViewIntent,
  ViewTarget,
  ViewWorkState,
} from '../model/viewIntent.ts'
import { mergeColumns, orderFieldsByColumns, reorderColumns } from '../query/columns.ts'
import { type ViewDraftCode, ViewDraftError } from './viewErrors.ts'
import { findDraft, resolveTarget, type ViewWork, viewKey } from './viewWork.ts'

/** The table's views as the server has them, as far as this device knows. */
export interface ViewBase {
  defaultViewId: string
  /** False when no view is known to be the default one and the first stands in. */
  defaultViewConfirmed: boolean
  views: readonly {
    viewId: string
    name: string
    isDefault?: boolean
    config: ViewQuery
    columns: readonly ViewColumn[]
  }[]
  /** What a new view begins with. */
  defaultColumns: readonly ViewColumn[]
  offline?: boolean
}

const QUERY_PARTS = ['filter', 'sorts', 'groups'] as const

/** The entry of a view that somebody works on, brought up to date with the server in everything not changed here. */
export function ensureDraft(work: ViewWork, target: ViewTarget, base: ViewBase): DraftView {
  const draft = findDraft(work, target) ?? addServerView(work, target, base)
  if (!draft || draft.hidden) throw new ViewDraftError('VIEW_NOT_FOUND')
  const { viewId } = resolveTarget(work, draft.target)
  const known = base.views.find(view => view.viewId === viewId)
  if (known) takeOver(draft, known)
  draft.columns = fitColumns(draft.columns, base.defaultColumns)
  return draft
}

function addServerView(work: ViewWork, target: ViewTarget, base: ViewBase): DraftView | undefined {
  const known = target.viewId && base.views.find(view => view.viewId === target.viewId)
  if (!known) return undefined
  const { name, config, columns } = structuredClone(known)
  const draft: DraftView = { target: { ...target }, name, config, columns, touched: {}, hidden: false }
  work.views.push(draft)
  return draft
}

function takeOver(draft: DraftView, known: Pick<DraftView, 'name' | 'config' | 'columns'>): void {
  const { name, config, columns } = structuredClone(known)
  const { touched } = draft
  if (touched.name === undefined) draft.name = name
  const parts = QUERY_PARTS.flatMap(part => {
    const source = touched[part] === undefined ? config : draft.config
    return part in source ? [[part, source[part]]] : []
  })
  draft.config = Object.fromEntries(parts)
  if (touched.columns === undefined && touched.columnOrder === undefined) draft.columns = columns
}

/**
 * Makes one entry of two: when an answer is lost, people may find the view that they made in the server's list, and work on
 * it there, before it is known to be the same.
 */
export function joinDrafts(work: ViewWork, made: ViewTarget, listed: ViewTarget): void {
  const draft = findDraft(work, made)
  const found = findDraft(work, listed)
  if (!draft || !found) return
  takeOver(found, draft)
  found.touched = { ...draft.touched, ...found.touched }
  found.hidden ||= draft.hidden
  work.views = work.views.filter(view => view !== found)
  Object.assign(draft, found, { target: draft.target })
}

/** The columns of the fields that the table has now; new fields come last. */
function fitColumns(columns: readonly ViewColumn[], wanted: readonly ViewColumn[]): ViewColumn[] {
  const fields = new Set(wanted.map(column => column.fieldId))
  const kept = columns.filter(column => fields.has(column.fieldId))
  const known = new Set(kept.map(column => column.fieldId))
  const added = wanted.filter(column => !known.has(column.fieldId))
  return [...kept, ...added.map((column, place) => ({ ...column, order: kept.length + place }))]
}

/** Changes a draft's configuration and notes under which version, so that the change wins over the server's copy. */
export function changeDraft(draft: DraftView, changes: ViewConfigChanges, version: number): void {
  const { query = {}, columns, columnOrder } = structuredClone(changes)
  const touched = { ...draft.touched }
  for (const part of QUERY_PARTS) if (part in query) touched[part] = version
  draft.config = { ...draft.config, ...query }
  const known = new Set(draft.columns.map(column => column.fieldId))
  if (columns) {
    if (!columns.every(({ fieldId }) => known.has(fieldId))) throw new ViewDraftError('INVALID_INTENT')
    draft.columns = mergeColumns(draft.columns, columns)
    touched.columns = version
  }
  if (columnOrder) {
    const isComplete = columnOrder.length === known.size && new Set(columnOrder).size === known.size
    if (!isComplete || !columnOrder.every(id => known.has(id))) throw new ViewDraftError('INVALID_INTENT')
    draft.columns = reorderColumns(draft.columns, columnOrder)
    touched.columnOrder = version
  }
  draft.touched = touched
}

/** The server has taken a change: what wasn't changed again since needn't win any more. */
export function releaseSettings(draft: DraftView, settings: readonly string[], version: number): void {
  const left = Object.entries(draft.touched).filter(
    ([setting, changedIn]) => !settings.includes(setting) || changedIn > version,
  )
  draft.touched = Object.fromEntries(left) as Partial<Record<DraftSetting, number>>
}

/** Why a view can't be deleted without the server; null when it can. */
export function offlineDeleteRefusal(
  work: ViewWorkState,
  target: ViewTarget,
  base: Pick<ViewBase, 'defaultViewId' | 'defaultViewConfirmed'> & {
    views: readonly { viewId: string; isDefault?: boolean }[]
  },
): ViewDraftCode | null {
  const { viewId } = resolveTarget(work, target)
  const draft = findDraft(work, target)
  const known = base.views.find(view => view.viewId === viewId)
  const origin = work.operations.find(operation => operation.operationId === draft?.createdBy)
  const exists = known || (origin && origin.state !== 'cancelled')
  if (draft?.hidden || !exists) return 'VIEW_NOT_FOUND'
  const isDefaultKnown = base.views.some(view => view.viewId === base.defaultViewId)
  if (!base.defaultViewConfirmed || !isDefaultKnown) return 'CONFIG_UNSAVED'
  if (viewId === base.defaultViewId || known?.isDefault) return 'DEFAULT_VIEW'
  return findDraft(work, { viewId: base.defaultViewId })?.hidden ? 'CONFIG_UNSAVED' : null
}

/** Every view that people see, each once: the server's, then those made here. */
export function visibleViews(work: ViewWorkState, base: ViewBase): Map<string, ViewTarget> {
  const targets = [...base.views.map(({ viewId }) => ({ viewId })), ...work.views.map(view => view.target)]
  return new Map(
    targets.filter(target => !findDraft(work, target)?.hidden).map(target => [viewKey(work, target), target]),
  )
}

/**
 * The intent with what is there now. Others may have added or removed columns and views since somebody put them in order,
 * and an order names all of them.
 */
export function withCurrentOrder(
  intent: ViewIntent,
  fields: readonly GridField[],
  work: ViewWorkState,
  base: ViewBase,
): ViewIntent {
  if (intent.kind === 'reorder') {
    const visible = visibleViews(work, base)
    const named = intent.targets.map(target => viewKey(work, target)).filter(key => visible.has(key))
    const keys = new Set([...named, ...visible.keys()])
    return { ...intent, targets: [...keys].map(key => visible.get(key)!) }
  }
  if (intent.kind !== 'saveConfig' || !intent.changes.columnOrder) return intent
  const { columns, columnOrder, ...others } = intent.changes
  const inOrder = orderFieldsByColumns(
    fields,
    columnOrder.map((fieldId, order) => ({ fieldId, order })),
  ).map(field => field.fieldId)
  const left = columns?.filter(column => inOrder.includes(column.fieldId))
  const changes = { ...others, ...(left?.length && { columns: left }), columnOrder: inOrder }
  return { ...intent, changes }
}
