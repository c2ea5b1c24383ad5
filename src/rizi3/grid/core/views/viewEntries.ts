import { defaultViewId } from '../model/defaultView.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { GridView, ViewColumn, ViewQuery } from '../model/view.ts'
import type { DraftView, ViewOperation, ViewTarget, ViewWorkState } from '../model/viewIntent.ts'
import { mergeColumns, reorderColumns } from '../query/columns.ts'
import { foldViewQuery } from '../query/foldViewQuery.ts'
import { liveOperations } from './admitOperation.ts'
import { columnsOfTable, type DraftContext } from './draftContext.ts'
import { offlineDeleteRefusal, type ViewBase } from './draftViews.ts'
import { ViewDraftError } from './viewErrors.ts'
import { findDraft, isLive, isRefused, makesView, resolveTarget, viewKey } from './viewWork.ts'

/** One view as people see it, with what they changed here. */
export interface ViewEntry {
  target: ViewTarget
  name: string
  config: ViewQuery
  columns: readonly ViewColumn[]
  /** A configuration of the view is known here. */
  configLoaded: boolean
  syncState: 'synced' | 'pending' | 'failed'
  /** The server has refused the view, or a change of it, for good. */
  isRefused: boolean
  /** Every table keeps its default view. */
  isDefault: boolean
  canDeleteOffline: boolean
  canDuplicate: boolean
}

/** The table's views as the server has them, as far as this device knows. */
export async function readViewBase(context: DraftContext): Promise<ViewBase> {
  const { session } = context
  const meta = await session.persistence.meta.get(session.tableId)
  if (!meta?.views.length) throw new ViewDraftError('VIEW_NOT_FOUND')
  const opened = await Promise.all(meta.views.map(({ viewId }) => session.views.open(viewId, true, false)))
  // Only now: a colleague may have added a column while the views were read.
  const columns = columnsOfTable(context)
  const views = meta.views.map(({ viewId, name, isDefault }, place) => {
    const known = opened[place]
    return {
      viewId,
      name,
      isDefault,
      config: known?.config ?? {},
      columns: known?.columns.length ? known.columns : columns,
    }
  })
  const standard = defaultViewId(meta.views, meta.defaultViewId)
  return {
    defaultViewId: standard ?? meta.views[0].viewId,
    defaultViewConfirmed: standard !== undefined,
    views,
    defaultColumns: columns,
  }
}

/** What all entries of a table are worked out from. */
interface Facts {
  state: ViewWorkState
  meta: GridTableMeta | undefined
  queue: readonly JournalEntry[]
}

async function readFacts(context: DraftContext): Promise<Facts> {
  const { persistence, tableId, journal } = context.session
  const [state, meta, queue] = await Promise.all([
    context.refresh(),
    persistence.meta.get(tableId),
    journal.listAll(),
  ])
  return { state, meta, queue }
}

export async function readViewEntry(
  context: DraftContext,
  target: ViewTarget,
  { preferRemote = false, facts }: { preferRemote?: boolean; facts?: Facts } = {},
): Promise<ViewEntry> {
  const { persistence, tableId, views } = context.session
  const { state, meta, queue } = facts ?? (await readFacts(context))
  const draft = findDraft(state, target)
  const { viewId } = resolveTarget(state, target)
  const listed = meta?.views.find(view => view.viewId === viewId)
  const isGone = (viewId !== undefined && views.isDeleted(viewId)) || draft?.hidden
  if (isGone || (!draft && !listed)) throw new ViewDraftError('VIEW_NOT_FOUND')

  const isAsked = preferRemote && context.isOnline()
  const known =
    viewId === undefined
      ? undefined
      : await (isAsked ? views.prepare(viewId, true) : views.open(viewId, true, false))
  const stored = viewId === undefined ? undefined : await persistence.viewConfig.get(tableId, viewId)
  const live = liveOperations(state, target)
  const isConfigQueued = queue.some(
    ({ request }) => request.kind === 'view/config' && viewId !== undefined && request.body.viewId === viewId,
  )
  const configLoaded = known !== undefined || draft?.createdBy !== undefined
  const isNamedHere = draft && (draft.touched.name !== undefined || !listed)
  return structuredClone({
    target,
    name: isNamedHere ? draft.name : listed!.name,
    config: shownConfig(context, known?.config, draft),
    columns: shownColumns(context, known?.columns.length ? known.columns : draft?.columns, live),
    configLoaded,
    syncState: live.some(operation => operation.state === 'failed')
      ? 'failed'
      : live.length || isConfigQueued
        ? 'pending'
        : 'synced',
    isRefused: live.some(isRefused),
    isDefault:
      listed !== undefined &&
      (listed.isDefault === true || viewId === defaultViewId(meta!.views, meta!.defaultViewId)),
    canDeleteOffline: canDeleteOffline(context, state, draft?.target ?? target, meta),
    canDuplicate:
      viewId !== undefined &&
      configLoaded &&
      !live.length &&
      !isConfigQueued &&
      !stored?.deferredGrouping &&
      !stored?.failedSettings?.length,
  })
}

/** The views in the order in which people see them. One that was made here keeps its own target, unless resolved. */
export async function listViewEntries(context: DraftContext, resolveTargets = false): Promise<ViewEntry[]> {
  const { views } = context.session
  const facts = await readFacts(context)
  const { state, meta } = facts
  const unanswered = unansweredViews(context, state, meta?.views ?? [])
  const listed = (meta?.views ?? [])
    .filter(({ viewId }) => !unanswered.has(viewId))
    .map(({ viewId }): ViewTarget => ({ viewId }))
  const keys = new Set(listed.map(target => viewKey(state, target)))
  const drafts = state.views.map(view => view.target).filter(target => !keys.has(viewKey(state, target)))

  const targets = [...listed, ...drafts].flatMap(target => {
    const draft = findDraft(state, target)
    const { viewId } = resolveTarget(state, target)
    if (draft?.hidden || (viewId !== undefined && views.isDeleted(viewId))) return []
    const own = draft?.createdBy ? draft.target : target
    return resolveTargets ? resolveTarget(state, own) : own
  })
  const order = state.operations.findLast(
    operation => isLive(operation) && operation.intent.kind === 'reorder',
  )
  return Promise.all(inOrder(state, targets, order).map(target => readViewEntry(context, target, { facts })))
}

/** New views that the server has made for drafts without having answered yet. The drafts stand for them. */
function unansweredViews(
  { viewsBefore }: DraftContext,
  { operations, mappings }: ViewWorkState,
  views: readonly GridView[],
): Set<string> {
  const found = new Set<string>()
  for (const operation of operations) {
    const { intent, operationId, offlineCreateBaseline } = operation
    const before = viewsBefore.get(operationId) ?? offlineCreateBaseline
    if (!isLive(operation) || !makesView(intent) || !('name' in intent) || !before) continue
    const isOurs = ({ viewId, name }: GridView) =>
      name === intent.name.trim() &&
      !before.includes(viewId) &&
      !found.has(viewId) &&
      !mappings.some(mapping => mapping.viewId === viewId)
    const view = views.find(isOurs)
    if (view) found.add(view.viewId)
  }
  return found
}

/** The target when its view can be shown, else that of the default view. */
export async function selectableTarget(
  context: DraftContext,
  target: ViewTarget,
): Promise<ViewTarget | undefined> {
  const entries = await listViewEntries(context)
  const { state, meta } = await readFacts(context)
  const find = (wanted: ViewTarget) =>
    entries.find(entry => viewKey(state, entry.target) === viewKey(state, wanted))?.target
  if (find(target)) return target
  const standard = meta && (defaultViewId(meta.views, meta.defaultViewId) ?? meta.views[0]?.viewId)
  return standard === undefined ? undefined : find({ viewId: standard })
}

function inOrder(
  state: ViewWorkState,
  targets: readonly ViewTarget[],
  order: ViewOperation | undefined,
): readonly ViewTarget[] {
  if (order?.intent.kind !== 'reorder') return targets
  const keys = order.intent.targets.map(target => viewKey(state, target))
  const placeOf = (target: ViewTarget) => {
    const place = keys.indexOf(viewKey(state, target))
    return place < 0 ? keys.length : place
  }
  return [...targets].sort((a, b) => placeOf(a) - placeOf(b))
}

/** The server's configuration with the settings that were changed here, as far as the table's fields support them. */
function shownConfig(
  { session }: DraftContext,
  known: ViewQuery | undefined,
  draft: DraftView | undefined,
): ViewQuery {
  const config = { ...(known ?? draft?.config) }
  for (const part of ['filter', 'sorts', 'groups'] as const) {
    if (draft?.touched[part] !== undefined) Object.assign(config, { [part]: draft.config[part] })
  }
  const folded = foldViewQuery(config, session.store.snapshot().fields).config
  return {
    ...('filter' in config && { filter: folded.filter ?? null }),
    ...('sorts' in config && { sorts: folded.sorts ?? [] }),
    ...('groups' in config && { groups: folded.groups ?? [] }),
  }
}

/** The columns as they were changed here. Those of deleted fields stay: undo brings a field back to its place. */
function shownColumns(
  context: DraftContext,
  known: readonly ViewColumn[] | undefined,
  live: readonly ViewOperation[],
): ViewColumn[] {
  let columns = known?.length ? known : columnsOfTable(context)
  for (const { intent } of live) {
    if (intent.kind !== 'saveConfig') continue
    columns = mergeColumns(columns, intent.changes.columns ?? [])
    if (intent.changes.columnOrder) columns = reorderColumns(columns, intent.changes.columnOrder)
  }
  return columns.map((column, order) => ({ order, ...column }))
}

function canDeleteOffline(
  context: DraftContext,
  state: ViewWorkState,
  target: ViewTarget,
  meta: GridTableMeta | undefined,
): boolean {
  if (!context.available || !context.canWrite()) return false
  const views = meta?.views ?? []
  const standard = defaultViewId(views, meta?.defaultViewId)
  const base = { defaultViewId: standard ?? '', defaultViewConfirmed: standard !== undefined, views }
  return offlineDeleteRefusal(state, target, base) === null
}
