import { migrateValue } from '../actions/migrateValue.ts'
import { defaultFieldName } from '../defaultFieldName.ts'
import { sortTextOf } from '../displayText.ts'
import { frozenRequests } from '../flush/dispatchLedger.ts'
import { createGridFlushApi, createGridSyncApi, createViewManagementApi } from '../flush/gridApi.ts'
import { subscribeTableIds } from '../identity/tableIds.ts'
import { createSnapshotBaseline } from '../reconcile/snapshotBaseline.ts'
import { getRuntime, reportError, t } from '../runtime.ts'
import { createIdbPersistence, createMemoryPersistence } from '../storage/persistence.ts'
import { gridTrace } from '../trace.ts'
import { createGridSession, type GridSession } from './gridSession.ts'
import type { RealtimeOptions } from './liveConnection.ts'
import type {} from './runtimeHooks.ts'
import { createSessionRegistry } from './sessionRegistry.ts'

/** Every table that is open on this page. */
export const gridSessions = createSessionRegistry<GridSession>()

interface TableRequest extends Pick<RealtimeOptions, 'presenceOnSelection' | 'onAuthChanged'> {
  tableId: string
  clientId: string
  /** A private session in memory, shared with nobody. */
  isolated?: boolean
  /** The server's id of the table once it is known. Absent where `tableId` is that id. */
  wireTableId?(): string | undefined
  initialName?: string
}

export interface HeldTable {
  session: GridSession
  key: string
  /** Whoever shows the table calls it when they are done with it. */
  release(): void
}

const accountNow = () => getRuntime().cacheKey ?? ''
const isOnline = () => typeof navigator === 'undefined' || navigator.onLine !== false

/** Another account's rows are another table, and a page that changed its offline scope opens its tables anew. */
const keyOf = (account: string, tableId: string) =>
  JSON.stringify([account, tableId, getRuntime().recoverySessionKey ?? ''])

/** Gives the session of a table, which all who show it share. It lives on while it has something to send. */
export function acquireGridSession(request: TableRequest): HeldTable {
  const { tableId, clientId, isolated } = request
  const account = accountNow()
  const key = isolated ? `isolated:${tableId}:${clientId}` : keyOf(account, tableId)
  let isNew = false
  const held = gridSessions.acquire(key, () => {
    isNew = true
    return openSession(request, account, key)
  })
  gridTrace('session:acquire', { 表: tableId, 会话: isNew ? '新建' : '复用' })
  if (account && !isolated) void moveToAccount(request)
  return { ...held, key }
}

function openSession(request: TableRequest, account: string, key: string): GridSession {
  const { tableId, clientId, isolated = false, initialName } = request
  const wireTableId = request.wireTableId && (() => request.wireTableId!() || undefined)
  const isDurable = Boolean(account) && !isolated
  const persistence = isDurable ? createIdbPersistence({ cacheKey: account }) : createMemoryPersistence()
  gridTrace('session:persistence', {
    存储: isDurable ? 'idb' : 'memory',
    账号: account ? `…${account.slice(-6)}` : '(无)',
    隔离: isolated,
    库: isDurable ? `orvik_grid_${account.slice(0, 4)}…` : '(不建库)',
  })
  const serverTableId = () => (wireTableId ? wireTableId() : tableId)
  const anyTableId = () => serverTableId() ?? tableId
  const recoverySource = isolated ? undefined : (getRuntime().createRecoverySource?.(tableId) ?? undefined)
  const syncApi = createGridSyncApi(wireTableId)
  const { presenceOnSelection, onAuthChanged } = request

  function isAuthorized(): boolean {
    if (accountNow() === account) return true
    if (account) return false
    // Whoever opened the page before their account was known is that account.
    if (!isolated) void moveToAccount(request)
    return isolated
  }

  const session = createGridSession({
    tableId,
    clientId,
    wireTableId,
    persistence,
    syncApi,
    baseline: createSnapshotBaseline(syncApi),
    flushApi: createGridFlushApi(anyTableId),
    viewManagementApi: createViewManagementApi(),
    consistencyScope: () => account || 'anonymous',
    isAuthorized,
    isOnline,
    isSuspended: () => getRuntime().isTableSuspended?.(anyTableId()) ?? false,
    textOf: sortTextOf,
    migrateValue,
    defaultFieldName,
    recoverySource,
    realtime: isolated
      ? undefined
      : {
          connect: (...parameters) => getRuntime().createRealtime?.(...parameters) ?? null,
          presenceOnSelection,
          onAuthChanged,
          onRevoked: () => gridSessions.revoke(key, session),
        },
    onTrace: gridTrace,
    onError: reportError,
    onDraftError: error =>
      reportError({
        kind: 'saveFailed',
        step: 'view/draft',
        message: t('common.operation.failed.label'),
        detail: error,
      }),
    onUnknownField: fieldId =>
      reportError({
        kind: 'unknown',
        step: 'row/updateCells',
        message: t('memo.database.field.missing.discarded'),
        detail: { fieldId },
      }),
    onFieldRemoved: removed => getRuntime().onFieldRemoved?.(removed),
    onLimitExceeded: exceeded => getRuntime().onLimitExceeded?.(exceeded),
    onCellsCommitted() {
      if (accountNow() === account) getRuntime().onCellsCommitted?.(anyTableId())
    },
    onQueueChange: queue => getRuntime().onQueueChange?.({ tableId, wireTableId: serverTableId(), ...queue }),
    readExternalQueue: () => getRuntime().readExternalQueue?.(tableId, serverTableId()),
    onDispose() {
      recoverySource?.dispose()
      endNaming()
      clearInterval(watch)
    },
  })
  // Nobody may touch the table again before the page is closed.
  const watch =
    account || isolated ? undefined : setInterval(() => accountNow() && void moveToAccount(request), 500)
  let isNamed = Boolean(serverTableId())
  const endNaming = subscribeTableIds(() => {
    if (isNamed || !serverTableId()) return
    isNamed = true
    void session.reconcile()
  })
  recoverySource?.attach(session)
  if (initialName) session.store.setBase({ kind: 'setMeta', name: initialName })
  return session
}

const moving = new Map<string, Promise<void>>()

/** Brings what was typed before the account was known into the account's durable queue. */
function moveToAccount(request: TableRequest): Promise<void> {
  const { tableId } = request
  const early = gridSessions.peek(keyOf('', tableId))
  if (!early) return Promise.resolve()
  const moved =
    moving.get(tableId) ??
    moveQueue(early, request)
      .catch(error => gridTrace('queue:move-failed', { 表: tableId, 原因: error }))
      .finally(() => moving.delete(tableId))
  moving.set(tableId, moved)
  return moved
}

async function moveQueue(early: GridSession, request: TableRequest): Promise<void> {
  const account = accountNow()
  const key = keyOf(account, request.tableId)
  for (;;) {
    const entries = await early.journal.listAll()
    if (!entries.length || accountNow() !== account) return
    const { session, release } = gridSessions.acquire(key, () => openSession(request, account, key))
    try {
      const frozen = await frozenRequests(early.persistence, early.tableId)
      await session.takeOver(entries, frozen, early.store.snapshot().fields)
      await early.journal.settleSuccess(entries.map(entry => entry.opId))
    } finally {
      release()
    }
  }
}

const openSessions = () => gridSessions.active().flatMap(key => gridSessions.peek(key) ?? [])

/** Resolves once nothing of the suspended tables is under way any more. */
export async function drainGridSessions(): Promise<void> {
  const isSuspended = (session: GridSession) =>
    getRuntime().isTableSuspended?.(session.wireTableId() ?? session.tableId)
  await Promise.all(
    openSessions()
      .filter(isSuspended)
      .map(session => session.waitForRecoveryIdle()),
  )
}

/** Lets tables that aren't suspended any more send what has waited. */
export function wakeGridSessions(): void {
  for (const session of openSessions()) session.requestFlush()
}

const SENDING_MS = 10_000

/** Sends what waits in open tables, given by their server ids. False while the server lacks something after a while. */
export async function sendUnsentTables(serverTableIds: readonly string[]): Promise<boolean> {
  const sessions = openSessions().filter(session => serverTableIds.includes(session.wireTableId() ?? ''))
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<false[]>(resolve => {
    timer = setTimeout(() => resolve([false]), SENDING_MS)
  })
  const sending = Promise.all(sessions.map(session => session.sendEverything().catch(() => false)))
  const isSent = await Promise.race([sending, late])
  clearTimeout(timer)
  return isSent.every(Boolean)
}
