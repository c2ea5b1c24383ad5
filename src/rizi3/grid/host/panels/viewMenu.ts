import {
  defaultViewId,
  type GridSession,
  getGridCacheKey,
  t,
  ViewDraftError,
  type ViewEntry,
  type ViewIntent,
  type ViewTarget,
} from '../../core/index.ts'
import type { ClosePanel, ViewMenuRequest } from '../../ui/runtimeHooks.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from '../gridCommands.ts'
import { emitGridEvent, type GridPayload } from '../gridEvents.ts'
import { describeFieldForHost } from '../hostFields.ts'
import { openPanelSession } from './panelSessions.ts'
import { isViewMenuAction, toConfigChanges, toHostViewState, type ViewMenuAction } from './viewMenuActions.ts'

/** The name by which the host knows a view. One that was made here keeps it when the server has named it too. */
const addressOf = ({ draftId, viewId }: ViewTarget) => draftId ?? viewId

const menus = new WeakMap<GridSession, ClosePanel>()

/** Lets the host show a table's views and manage them. The table then shows the view that the host ended on. */
export function openHostViewMenu({
  session,
  active,
  canWrite,
  select,
  onClosed,
}: ViewMenuRequest): ClosePanel {
  menus.get(session)?.()
  const { tableId, drafts, views, store } = session
  const account = getGridCacheKey()
  let isOpen = true
  let hasChanged = false
  const isCurrent = () => isOpen && session.isActive() && getGridCacheKey() === account
  const panel = openPanelSession({
    kind: 'table',
    tableId,
    inEvent: GRID_IN_EVENTS.tableAction,
    additionalInEvents: [GRID_IN_EVENTS.tableClose],
    onResult(payload, name) {
      if (!isCurrent()) return
      if (name === GRID_IN_EVENTS.tableClose) void leave(payload)
      else void answer(payload)
    },
  })
  const { sessionId } = panel

  function close() {
    if (!isOpen) return
    const wasCurrent = isCurrent()
    isOpen = false
    panel.close()
    if (menus.get(session) === close) menus.delete(session)
    if (wasCurrent) onClosed?.()
  }

  async function list() {
    const entries = await drafts.list()
    return entries.map(({ target, name, syncState, canDuplicate, canDeleteOffline }) => ({
      ...{ viewId: addressOf(target), name, syncState, canDuplicate, canDeleteOffline },
    }))
  }

  async function find(viewId: string): Promise<ViewTarget> {
    const entry = (await drafts.list()).find(({ target }) => addressOf(target) === viewId)
    return entry?.target ?? drafts.resolve({ viewId })
  }

  async function start() {
    const meta = await session.getMeta()
    const selected = meta?.views.length ? await drafts.selection(active) : undefined
    if (!meta || !selected) return close()
    const described = store.snapshot().fields.map(field => describeFieldForHost(field, true))
    const snapshot = {
      sessionId,
      tableId,
      active: { viewId: addressOf(selected) },
      stateVersion: drafts.snapshot()?.stateVersion ?? 0,
      defaultViewId: defaultViewId(meta.views, meta.defaultViewId) ?? meta.views[0].viewId,
      views: await list(),
      fields: described.map(({ readonly: _, isPrimary: __, attachmentConfig: ___, ...field }) => field),
    }
    if (isCurrent()) emitGridEvent(GRID_OUT_EVENTS.tablePanel, snapshot)
  }

  async function run(action: ViewMenuAction): Promise<GridPayload> {
    if (action.action === 'getView') {
      const view: ViewEntry = await drafts.get(await find(action.viewId), true)
      const { fields } = store.snapshot()
      return { view: { viewId: action.viewId, name: view.name, ...toHostViewState(view, fields) } }
    }
    const intent = await toIntent(action, drafts, find)
    const { operation } = await drafts.admit(action.operationId, intent, () => isCurrent() && canWrite())
    hasChanged = true
    return { viewId: addressOf(operation.target), views: await list() }
  }

  async function answer(payload: GridPayload) {
    const { operationId, action } = payload
    if (typeof operationId !== 'string' || typeof action !== 'string') return
    const failed = (code: string, retryable: boolean) => ({
      status: 'failed',
      error: { code, message: t('common.operation.failed.label'), retryable },
    })
    const result = isViewMenuAction(payload)
      ? await run(payload).then(
          content => ({ status: 'accepted', ...content }),
          error => {
            const code = error instanceof ViewDraftError ? error.code : 'FAILED'
            return failed(code, code === 'OFFLINE' || code === 'DEPENDENCY_PENDING')
          },
        )
      : failed('INVALID_PAYLOAD', false)
    if (isCurrent()) {
      emitGridEvent(GRID_OUT_EVENTS.tableResult, { sessionId, tableId, operationId, action, ...result })
    }
  }

  async function leave({ active: ended }: GridPayload) {
    const { viewId } = Object(ended)
    try {
      const selected = typeof viewId === 'string' && (await drafts.selection(await find(viewId)))
      if (!selected || !isCurrent()) return
      const before = await drafts.resolve(active)
      const after = await drafts.resolve(selected)
      if (hasChanged || addressOf(before) !== addressOf(after)) await select(selected)
      if (isCurrent()) views.refreshMetadata().then(drafts.read, () => {})
    } catch (error) {
      console.warn('[grid] draft panel close projection unavailable', error)
    } finally {
      close()
    }
  }

  menus.set(session, close)
  start().catch(error => {
    console.warn('[grid] draft panel snapshot unavailable', error)
    close()
  })
  return close
}

async function toIntent(
  action: Exclude<ViewMenuAction, { action: 'getView' }>,
  drafts: GridSession['drafts'],
  find: (viewId: string) => Promise<ViewTarget>,
): Promise<ViewIntent> {
  if (action.action === 'create') return { kind: 'create', name: action.name }
  const target = await find(action.viewId)
  switch (action.action) {
    case 'rename':
      return { kind: 'rename', target, name: action.name }
    case 'duplicate':
      return { kind: 'duplicate', source: target, name: action.name ?? (await drafts.get(target)).name }
    case 'saveConfig':
      return { kind: 'saveConfig', target, changes: toConfigChanges(action.changes) }
    default:
      return { kind: 'delete', target }
  }
}
